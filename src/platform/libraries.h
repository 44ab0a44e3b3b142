// Shared libraries that are loaded while the program runs. Conventions as in files.h.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

namespace platform {

inline constexpr uint32_t ERROR_MOD_NOT_FOUND = 126;
inline constexpr uint32_t ERROR_PROC_NOT_FOUND = 127;

struct FreeLibrary {
  void operator()(void* library) const;
};
using LibraryHandle = std::unique_ptr<void, FreeLibrary>;

// A plain name is looked for beside this library and then where the system keeps libraries, never in
// the current folder.
LibraryHandle LoadLibraryW(std::u16string_view path);

void* GetProcAddress(const LibraryHandle& library, const char* function);

}  // namespace platform
