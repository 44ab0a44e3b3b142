// Gives out the free blocks of a file system that is being written, from its start on.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/bitmap.h"

namespace resizer {

class ExtBlockAllocator {
 public:
  // `used` outlives the allocator and learns of every block that is given out.
  explicit ExtBlockAllocator(Bitmap& used) : used_(used) {}

  // Free neighbours, at most `most`. DiskFull when nothing is left.
  BitRun TakeRun(uint64_t most);
  std::vector<uint64_t> Take(uint64_t count);

 private:
  Bitmap& used_;
  uint64_t next_ = 0;
};

}  // namespace resizer
