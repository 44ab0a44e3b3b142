// The folders that the process itself knows.

#include <dlfcn.h>
#include <link.h>
#include <stdlib.h>

#include <filesystem>
#include <mutex>

#include "platform/folders.h"
#include "platform/kept_path.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

std::u16string FindModule() {
  // Its address lies in whichever module this code was linked into, which is how dladdr1 finds
  // that module.
  static const char own_symbol = 0;
  Dl_info info;
  void* module = nullptr;
  if (dladdr1(&own_symbol, &info, &module, RTLD_DL_LINKMAP) == 0) return {};
  // The program itself has no name there.
  const std::string name = static_cast<const link_map*>(module)->l_name;
  std::error_code error;
  // Resolves links and a relative name, the latter against the folder that is current at this
  // moment.
  const auto path = std::filesystem::canonical(name.empty() ? "/proc/self/exe" : name, error);
  return error ? std::u16string() : PathFromLinux(path.native());
}

std::once_flag module_found;
// Initialized at compile time, so it can be used while the library is still being loaded.
constinit KeptPath module_path;

}  // namespace

std::u16string GetCurrentDirectoryW() {
  std::error_code error;
  const std::string path = std::filesystem::current_path(error).native();
  if (!error) return PathFromLinux(path);
  SetLastErrorFromErrno(error.value());
  return {};
}

std::u16string GetTempPathW() {
  const char* chosen = getenv("TMPDIR");
  // A relative TMPDIR is ignored, since its meaning would change with the current folder.
  std::u16string path = PathFromLinux(chosen && chosen[0] == '/' ? chosen : "/tmp");
  if (!path.ends_with(u'\\')) path += u'\\';
  return path;
}

std::u16string GetModuleFileNameW() {
  // The search runs once even if it fails: an empty path is kept, and each later call reports the
  // error again.
  std::call_once(module_found, [] { module_path.Keep(FindModule()); });
  if (module_path.Get().empty()) SetLastError(ERROR_FILE_NOT_FOUND);
  return std::u16string(module_path.Get());
}

}  // namespace platform
