#include "kernel/errors/status.h"

#include "platform/last_error.h"

std::u16string TrimSystemText(std::u16string text) {
  std::erase(text, u'\r');
  if (text.ends_with(u'\n')) text.pop_back();
  if (text.ends_with(u'.') && text.find(u'\n') == text.npos) text.pop_back();
  return text;
}

std::u16string StatusText(uint32_t status) {
  const uint32_t win32 = HresultToWin32(status);
  const bool is_win32 = Win32ToHresult(static_cast<int32_t>(win32)) == status;
  return is_win32 ? TrimSystemText(platform::FormatMessageW(win32)) : std::u16string();
}

bool TrackSuberrors(const Common::Error& error,
                    Kernel::General::Error::Track::SuberrorProcessor& processor) {
  for (Common::Error link = error; link; link = link.Suberror()) {
    if (!processor.Process(link)) return true;
  }
  return false;
}

bool IsOutOfMemory(const Common::Error& error) {
  for (Common::Error link = error; link; link = link.Suberror()) {
    if (link.Is(file_errors::kNoMemory) || link.Is(resizer_errors::kNoMemory) ||
        link.Code() == Common::Error::kOutOfMemoryCode) {
      return true;
    }
  }
  return false;
}

namespace Kernel::General::Error {

uint32_t StatusSearch::Run(const Common::Error& error) {
  if (!error) return 0;
  StatusSearch search;
  TrackSuberrors(error, search);
  return search.status_;
}

bool StatusSearch::Process(const Common::Error& link) {
  if (link.Code() != Common::Error::kStatusCode) return true;
  status_ = static_cast<uint32_t>(link.IntegerField("code"));
  return false;
}

}  // namespace Kernel::General::Error

uint32_t HostResult(const Common::Error& caught) {
  const uint32_t result = HresultToWin32(Kernel::General::Error::StatusSearch::Run(caught));
  return result != 0 ? result : platform::ERROR_GEN_FAILURE;
}
