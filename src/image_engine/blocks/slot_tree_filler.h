// Fills an empty slot tree from front to back. Each block is written once, when it is complete, as
// a partition of a terabyte has hundreds of megabytes of them.
#pragma once

#include "image_engine/blocks/slot_tree.h"

namespace resizer {

class SlotTreeFiller {
 public:
  explicit SlotTreeFiller(SlotTree& tree);

  // Slots come in ascending order.
  void Set(uint64_t slot, uint32_t value) { Set(0, slot, value); }

  // Comes before any other use of the tree.
  void Finish();

 private:
  // The block of a level that is being filled: the `index`-th from the left.
  struct Level {
    ChecksummedBlock block;
    uint64_t index = 0;
  };

  void Set(size_t level, uint64_t position, uint32_t value);
  void WriteLevel(size_t level);

  SlotTree& tree_;
  std::vector<Level> levels_;  // from the leaves up to below the root
  uint32_t last_block_ = kNoBlock;
};

}  // namespace resizer
