#include "mount/named_volume.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "kernel/diagnostics/trace.h"
#include "platform/last_error.h"
#include "startup/process_objects.h"

namespace Kernel::Zar::Dll {

namespace {

constexpr uint32_t kNoProperties = 0xf20014;
constexpr uint32_t kCallFailed = 0xf20065;
constexpr uint32_t kNoSuchVolume = 0xf20067;

constexpr uint32_t kMinSectorSize = 512;
constexpr uint64_t kMaxTransfer = 1 << 30;  // bytes at once

Common::Error Failure(ErrorSiteId site, uint32_t code, std::u16string_view text,
                      std::u16string_view name, uint32_t status) {
  Common::Error error(site, code, std::u16string(text) + std::u16string(name));
  error.AddWin32Status(static_cast<int32_t>(status));
  return error;
}

// 0 when the name is no number.
uint32_t VolumeNumber(std::u16string_view name) {
  constexpr uint64_t kLargest = 0x7fffffff;
  uint64_t number = 0;
  for (const char16_t c : name) {
    if (c < u'0' || c > u'9') return 0;
    number = number * 10 + (c - u'0');
    if (number > kLargest) return 0;
  }
  return static_cast<uint32_t>(number);
}

std::u16string NameOf(const TovrelVolumeInfo& info) {
  const std::u16string_view wide(info.wide_name, std::size(info.wide_name));
  if (wide.front() != 0) return std::u16string(wide.substr(0, wide.find(u'\0')));
  const size_t length = strnlen(info.narrow_name, sizeof(info.narrow_name));
  std::u16string name;
  for (size_t i = 0; i < length; ++i) name += static_cast<unsigned char>(info.narrow_name[i]);
  return name;
}

}  // namespace

struct Volume::Functions {
  decltype(&tvOpenVolume) open_number;
  decltype(&tvOpenVolumeByName) open_name;
  decltype(&tvGetVolumeInfo) get_info;
  decltype(&tvReadVolume) read;
  decltype(&tvWriteVolume) write;
  decltype(&tvClose) close;
};

const Volume::Functions& Volume::Library() {
  static const Functions functions = [] {
    auto& siblings = ProcessObjects::Instance().siblings();
    const std::u16string name = u"libtovrel.so";
    return Functions{siblings.Find<decltype(tvOpenVolume)>(name, "tvOpenVolume"),
                     siblings.Find<decltype(tvOpenVolumeByName)>(name, "tvOpenVolumeByName"),
                     siblings.Find<decltype(tvGetVolumeInfo)>(name, "tvGetVolumeInfo"),
                     siblings.Find<decltype(tvReadVolume)>(name, "tvReadVolume"),
                     siblings.Find<decltype(tvWriteVolume)>(name, "tvWriteVolume"),
                     siblings.Find<decltype(tvClose)>(name, "tvClose")};
  }();
  return functions;
}

void Volume::Close::operator()(TovrelHandle handle) const {
  using UserMode::Diagnostics::TraceRedirector;
  TraceRedirector& trace = TraceRedirector::Instance();
  const uint32_t status = Library().close(handle);
  if (status && trace.IsEnabled(TraceRedirector::kErrorLevel)) {
    trace.Write({"Error:", __FILE__, __func__, __LINE__},
                "tvClose: " + std::to_string(status) + "\n");
  }
}

Volume::Volume(const std::u16string& name) {
  TovrelHandle handle = nullptr;
  const uint32_t number = VolumeNumber(name);
  uint32_t status =
      number ? Library().open_number(number, &handle) : Library().open_name(name.c_str(), &handle);
  if (status == uint32_t{kTovrelNoSuchVolume}) {
    throw Failure(Here(), kNoSuchVolume, u"There is no such a volume ", name, status);
  }
  if (status) throw Failure(Here(), kCallFailed, u"Failed to open volume ", name, status);
  handle_.reset(handle);

  TovrelVolumeInfo info = {};
  info.record_size = sizeof(info);
  status = Library().get_info(handle, &info);
  const bool usable = std::has_single_bit(info.bytes_per_sector) &&
                      info.bytes_per_sector >= kMinSectorSize && info.sector_count > 0 &&
                      info.sector_count <= ~uint64_t{0} / info.bytes_per_sector;
  if (status || !usable) {
    throw Failure(Here(), kNoProperties, u"Failed to get volume properties: ", name,
                  status ? status : platform::ERROR_INVALID_DATA);
  }
  name_ = NameOf(info);
  SetSize(info.bytes_per_sector, info.sector_count);
}

void Volume::Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position,
                void* buffer, uint64_t count) {
  status = {};
  if (operation == Fdisk::IoOperation::kCommit) return;  // nothing is held back
  if (count > SectorCount(*this) || position > SectorCount(*this) - count) {
    status = Failure(Here(), kCallFailed, u"No such sectors on device ", name_,
                     platform::ERROR_SECTOR_NOT_FOUND);
    return;
  }
  const uint64_t at_once = kMaxTransfer / GetSectorSize();
  for (auto* bytes = static_cast<uint8_t*>(buffer); count > 0 && !status;) {
    const auto piece = static_cast<uint32_t>(std::min(count, at_once));
    status = Transfer(operation, position, bytes, piece);
    position += piece;
    count -= piece;
    bytes += uint64_t{piece} * GetSectorSize();
  }
}

Common::Error Volume::Transfer(Fdisk::IoOperation operation, uint64_t position, void* buffer,
                               uint32_t count) {
  const bool writes = operation == Fdisk::IoOperation::kWrite;
  const uint32_t result = writes ? Library().write(handle_.get(), position, count, buffer)
                                 : Library().read(handle_.get(), position, count, buffer);
  if (!result) return {};
  return Failure(Here(), kCallFailed,
                 writes ? u"Failed to write into device " : u"Failed to read from device ", name_,
                 result);
}

}  // namespace Kernel::Zar::Dll
