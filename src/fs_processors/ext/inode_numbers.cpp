/*
 * Gives the inodes behind the end of a smaller file system the first free numbers and leaves the
 * others as they are. Find computes one new number by rank, ForEachMoved goes through all of them
 * in a single pass, and both must pair the nth moved inode with the nth free number, or references
 * and records would disagree.
 */
#include "fs_processors/ext/inode_numbers.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

InodeNumbers::InodeNumbers(const Bitmap& used, uint32_t reserved, uint32_t count)
    : used_(used), reserved_(reserved), count_(count) {
  moves_any_ = used.count() > count && used.CountSetBits(count) > 0;
  if (moves_any_) index_.Build(used);
}

uint32_t InodeNumbers::Find(uint32_t inode) const {
  if (inode < count_) return inode;
  // With a count of 100 and inodes 120 and 130 in use behind it, 130 has rank 1 and gets the
  // second clear number from reserved_ on.
  const uint64_t rank = index_.CountSetBits(count_, inode);
  const uint64_t free = index_.FindNthClearBit(reserved_, rank, count_);
  if (free == kNotFound) ThrowInternalError(Here(), "Internal error: invalid calculated inode");
  return static_cast<uint32_t>(free);
}

void InodeNumbers::ForEachMoved(const std::function<void(uint32_t, uint32_t)>& use) const {
  if (!moves_any_) return;
  uint64_t free = reserved_;
  for (const BitRun run : used_.Runs(count_)) {
    for (uint64_t from = run.from; from < run.to; ++from) {
      // used_ does not change, so only the step behind the number just given keeps it from being
      // given twice.
      free = FindNthClearBit(used_.bytes(), free, count_, 0);
      if (free == kNotFound) ThrowInternalError(Here(), "Internal error: invalid calculated inode");
      use(static_cast<uint32_t>(from), static_cast<uint32_t>(free++));
    }
  }
}

Bitmap InodeNumbers::GetUsed() const {
  Bitmap used(count_);
  for (const BitRun run : used_.Runs(0, count_)) {
    used.SetRange(run.from, run.to, true);
  }
  ForEachMoved([&](uint32_t, uint32_t to) { used.Set(to); });
  return used;
}

}  // namespace resizer
