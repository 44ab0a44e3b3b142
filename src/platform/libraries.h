// Shared libraries that are loaded while the program runs. Conventions as in files.h.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace platform {

struct FreeLibrary {
  void operator()(void* library) const;
};
using LibraryHandle = std::unique_ptr<void, FreeLibrary>;

// A plain name is looked for beside this library and then where the system keeps libraries, never in
// the current folder. On failure `reason` is the system's own account of it, if it gives one.
LibraryHandle LoadLibraryW(std::u16string_view path, std::string& reason);

void* GetProcAddress(const LibraryHandle& library, const char* function);

}  // namespace platform
