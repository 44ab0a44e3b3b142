/*
 * Hands out the clear bits of a shared bitmap in runs, first fit from a position that only moves
 * forward, so blocks that are freed behind it are not found again.
 */
#include "fs_processors/ext/block_allocator.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

BitRun ExtBlockAllocator::TakeRun(uint64_t most) {
  const uint64_t from = FindNthClearBit(used_.bytes(), next_, used_.count(), 0);
  if (from == kNotFound) throw DiskFull(Here());
  const uint64_t limit = std::min(used_.count(), from + most);
  // With 10 the first clear block, `most` 8 and block 13 taken, the run is 10 to 13, end excluded.
  const BitRun run = {from, used_.FindSetRun(from, limit).from};
  used_.SetRange(run.from, run.to, true);
  next_ = run.to;
  return run;
}

std::vector<uint64_t> ExtBlockAllocator::Take(uint64_t count) {
  std::vector<uint64_t> blocks;
  while (blocks.size() < count) {
    const BitRun run = TakeRun(count - blocks.size());
    for (uint64_t block = run.from; block < run.to; ++block) blocks.push_back(block);
  }
  return blocks;
}

}  // namespace resizer
