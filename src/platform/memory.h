// The machine's memory.
#pragma once

#include <cstdint>

namespace platform {

struct MemoryStatus {
  uint64_t total_page_file;  // bytes of memory and swap, in use or not; the most when unknown
};

MemoryStatus GlobalMemoryStatusEx();

}  // namespace platform
