#include "startup/delay_load_controller.h"

#include "kernel/errors/error.h"
#include "platform/environment.h"
#include "platform/last_error.h"
#include "platform/paths.h"
#include "platform/registry.h"

namespace Windows {
namespace {

// Raised without a text of their own: message 0 is empty.
constexpr CodedMessage kLibraryMissing{0x140fa1, 0};
constexpr CodedMessage kFunctionMissing{0x140fa2, 0};

// The library's own folder lets a sibling find programs and libraries that lie beside it.
void AddFolderToPath(std::u16string_view library_path) {
  std::string folder;
  if (!platform::PathToLinux(library_path, folder)) return;
  folder.erase(folder.rfind('/'));
  if (folder.empty() || folder.find(':') != folder.npos) return;

  const std::string path = platform::GetEnvironmentVariable("PATH");
  if ((":" + path + ":").find(":" + folder + ":") != path.npos) return;
  platform::SetEnvironmentVariable("PATH", path.empty() ? folder : path + ":" + folder);
}

}  // namespace

bool DelayLoadController::AddLibrary(const std::u16string& name, std::u16string_view registry_key) {
  std::u16string path;
  if (!platform::RegGetValueW(registry_key, name, path)) return false;
  AddFolderToPath(path);
  libraries_[name].path = path;
  return true;
}

void DelayLoadController::Release() {
  if (!lock_.TryEnter()) return;
  libraries_.clear();
  lock_.Leave();
}

void* DelayLoadController::FindAddress(const std::u16string& name, const char* function) {
  const CriticalSectionGuard guard(lock_);
  Library& library = libraries_[name];
  const std::u16string_view path = library.path.empty() ? name : library.path;

  std::string reason;
  if (!library.handle) library.handle = platform::LoadLibraryW(path, reason);
  if (!library.handle && path != name) library.handle = platform::LoadLibraryW(name, reason);
  if (!library.handle) {
    Common::Error error(Here(), kLibraryMissing, {{"path", path}, {"reason", reason}});
    error.AddWin32Status(platform::GetLastError());
    throw error;
  }

  void* const address = platform::GetProcAddress(library.handle, function);
  if (!address) {
    Common::Error error(Here(), kFunctionMissing, {{"path", path}, {"function", function}});
    error.AddWin32Status(platform::GetLastError());
    throw error;
  }
  return address;
}

}  // namespace Windows
