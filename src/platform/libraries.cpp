/*
 * Loads shared libraries and finds functions in them. A name without a slash is tried first in the
 * folder of the module that GetModuleFileNameW names, then through the system's own search; a path
 * with a slash goes straight to dlopen.
 */
#include "platform/libraries.h"

#include <dlfcn.h>

#include <cerrno>

#include "platform/folders.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {

void FreeLibrary::operator()(void* library) const { dlclose(library); }

namespace {

// The code stays mapped: a call may still run in it while the process ends.
constexpr int kMode = RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE;

// Leaves ENOMEM when memory ran out.
LibraryHandle Open(const std::string& path) {
  errno = 0;
  return LibraryHandle(dlopen(path.c_str(), kMode));
}

}  // namespace

LibraryHandle LoadLibraryW(std::u16string_view path, std::string& reason) {
  std::string linux_path;
  if (!PathToLinux(path, linux_path)) return nullptr;
  LibraryHandle library;
  // Cleared here too, because Open may not have run when errno is tested below.
  errno = 0;
  if (linux_path.find('/') == linux_path.npos) {
    std::string module;
    if (PathToLinux(GetModuleFileNameW(), module)) {
      // "/opt/a/app.so" and "lib.so" give "/opt/a/lib.so".
      module.replace(module.rfind('/') + 1, module.npos, linux_path);
      library = Open(module);
    }
  }
  // After ENOMEM the second search is skipped, so that error is the one reported.
  if (!library && errno != ENOMEM) library = Open(linux_path);
  if (!library) {
    SetLastError(errno == ENOMEM ? ERROR_NOT_ENOUGH_MEMORY : ERROR_MOD_NOT_FOUND);
    const char* text = dlerror();
    reason = text ? text : "";
  }
  return library;
}

void* GetProcAddress(const LibraryHandle& library, const char* function) {
  void* address = dlsym(library.get(), function);
  if (!address) SetLastError(ERROR_PROC_NOT_FOUND);
  return address;
}

}  // namespace platform
