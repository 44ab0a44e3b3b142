/*
 * Builds a slot tree from the leaves up with one open block for each level below the root: when a
 * position leaves the open block, that block is written and its number is set one level up, which
 * may in turn complete the block there.
 */
#include "image_engine/blocks/slot_tree_filler.h"

namespace resizer {

SlotTreeFiller::SlotTreeFiller(SlotTree& tree) : tree_(tree) {
  for (uint64_t span = tree.root_span_; span > 1; span /= tree.fanout_) {
    levels_.push_back({ChecksummedBlock(tree.storage_.block_size())});
  }
}

void SlotTreeFiller::Finish() {
  // From the leaves up, as writing a block sets a number in the level above.
  for (size_t level = 0; level < levels_.size(); ++level) WriteLevel(level);
}

void SlotTreeFiller::Set(size_t level, uint64_t position, uint32_t value) {
  const auto number = static_cast<uint32_t>(position % tree_.fanout_);
  if (level == levels_.size()) return tree_.root_.Set(number, value);
  const uint64_t index = position / tree_.fanout_;
  if (index != levels_[level].index) {
    WriteLevel(level);
    levels_[level].index = index;
  }
  levels_[level].block.Set(number, value);
}

void SlotTreeFiller::WriteLevel(size_t level) {
  auto& [block, index] = levels_[level];
  if (!block.changed()) return;
  last_block_ = tree_.allocator_->Take(last_block_);
  block.Write(tree_.storage_, last_block_);
  block.Clear();
  Set(level + 1, index, last_block_);
}

}  // namespace resizer
