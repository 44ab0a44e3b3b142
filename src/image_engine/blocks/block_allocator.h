// Gives a partition its blocks and takes them back.
//
// In preserving mode, the state that was committed last stays whole on disk until the next commit
// is complete: only blocks taken since then may be written again, and the others are held back when
// they are released.
#pragma once

#include <unordered_set>
#include <vector>

#include "image_engine/blocks/free_block_list.h"

namespace resizer {

class BlockAllocator {
 public:
  BlockAllocator(BlockStorage& storage, FreeBlockList& free_blocks)
      : storage_(storage), free_blocks_(free_blocks) {}

  // Comes before the first block is taken.
  void Preserve() { preserving_ = true; }
  bool preserving() const { return preserving_; }

  // A block that must be written at once: it may lie behind the storage's end. `near` as in
  // FreeBlockList::Take.
  uint32_t Take(uint32_t near = kNoBlock);
  // One that can be written whenever, also when the disk is full by then.
  uint32_t TakeReserved();

  // For blocks of the present point in time.
  bool MayChange(uint32_t block) const { return !preserving_ || new_.contains(block); }
  void Release(uint32_t block);

  // Around the moment when a new state takes the place of the committed one. Until EndCommit,
  // either may be what the disk says.
  void BeginCommit() { new_.clear(); }
  void EndCommit();

 private:
  uint32_t Note(uint32_t block);

  BlockStorage& storage_;
  FreeBlockList& free_blocks_;
  bool preserving_ = false;
  std::unordered_set<uint32_t> new_;  // taken since the last commit
  std::vector<uint32_t> released_;    // but part of a committed state
};

}  // namespace resizer
