/*
 * Serves blocks from the free list and grows the storage only when that list is empty; in
 * preserving mode, new_ and released_ tell which released blocks must wait for EndCommit.
 */
#include "image_engine/blocks/block_allocator.h"

namespace resizer {

uint32_t BlockAllocator::Take(uint32_t near) {
  return Note(free_blocks_.HasFree() ? free_blocks_.Take(near) : storage_.NextBlock());
}

uint32_t BlockAllocator::TakeReserved() {
  return Note(free_blocks_.HasFree() ? free_blocks_.Take() : storage_.AppendBlock());
}

void BlockAllocator::Release(uint32_t block) {
  // A block found in new_ belongs to no committed state, so it is free at once.
  if (preserving_ && new_.erase(block) == 0) {
    released_.push_back(block);
  } else {
    free_blocks_.Free(block);
  }
}

void BlockAllocator::EndCommit() {
  while (!released_.empty()) {
    const uint32_t block = released_.back();
    released_.pop_back();  // first, or a failure would lead to a block that is freed twice
    free_blocks_.Free(block);
  }
}

uint32_t BlockAllocator::Note(uint32_t block) {
  if (preserving_) new_.insert(block);
  return block;
}

}  // namespace resizer
