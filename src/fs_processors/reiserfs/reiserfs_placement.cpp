/*
 * Assigns a target block to each used block of the source and plans the order of copying. The
 * constructor first settles which blocks can stay on their sectors, then hands the remaining ones
 * the free blocks in ascending order. PlanBatches relies on that order when it sorts the moves by
 * direction.
 */
#include "fs_processors/reiserfs/reiserfs_placement.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

ReiserPlacement::ReiserPlacement(const ReiserVolume& source, const ReiserVolume& target,
                                 bool in_place)
    : source_(source), target_(target), in_place_(in_place) {
  const Bitmap& used = source.used();
  for (const uint64_t block : used.Positions()) {
    blocks_.push_back(static_cast<uint32_t>(block));
  }
  targets_.resize(blocks_.size());
  stays_.Init(blocks_.size());

  const reiserfs::Layout& layout = target.layout();
  Bitmap taken(layout.block_count);
  const uint64_t size = target.partition().info().block_size;
  const uint64_t from = source.partition().info().start_sector;
  const uint64_t to = target.partition().info().start_sector;
  for (size_t i = 0; in_place && i < blocks_.size(); ++i) {
    // Staying is judged by sectors of the drive, not by block numbers. With blocks of 8 sectors
    // and a start that moves from 2048 to 2056, block 100 at sector 2848 stays and becomes block
    // 99. With a start at 2052 it would not fall on a block boundary and has to move.
    const uint64_t sector = from + blocks_[i] * size;
    if (sector < to || (sector - to) % size != 0 || !layout.IsUsable((sector - to) / size))
      continue;
    targets_[i] = static_cast<uint32_t>((sector - to) / size);
    stays_.Set(i);
    taken.Set(targets_[i]);
  }
  nothing_changes_ = from == to && stays_.CountSetBits() == blocks_.size();

  // This runs only forwards, which keeps the moved blocks in their order.
  uint64_t next = layout.FirstFreeArea();
  for (size_t i = 0; i < blocks_.size(); ++i) {
    if (stays(i)) continue;
    while (next < layout.block_count && (!layout.IsUsable(next) || taken.Test(next))) ++next;
    if (next >= layout.block_count) throw ResizeImpossible(Here());
    targets_[i] = static_cast<uint32_t>(next++);
  }
}

bool ReiserPlacement::MovesUp(size_t index) const {
  const uint64_t size = target_.partition().info().block_size;
  // A block that stays is not above itself, so it falls among those that move down.
  return in_place_ && target_.partition().info().start_sector + targets_[index] * size >
                          source_.partition().info().start_sector + blocks_[index] * size;
}

std::vector<ReiserPlacement::Batch> ReiserPlacement::PlanBatches(size_t longest) const {
  std::vector<Batch> batches;
  if (nothing_changes_) return batches;
  const auto add = [&](bool moving_up) {
    const auto belongs = [&](size_t index) {
      // A node that stays is still rewritten, as the block numbers in it change.
      const bool is_copied = !stays(index) || source_.IsNode(blocks_[index]);
      return is_copied && MovesUp(index) == moving_up;
    };
    for (size_t i = 0; i < blocks_.size(); ++i) {
      if (!belongs(i)) continue;
      // A batch joins neighbours in the list, whose block numbers may have gaps between them.
      const size_t from = i;
      while (i + 1 < blocks_.size() && i + 1 - from < longest && belongs(i + 1)) ++i;
      batches.push_back({from, i + 1});
    }
  };
  if (in_place_) {
    add(true);
    // Only the upward batches are in the list yet. For indexes 0 to 9 and a longest batch of 4,
    // they become [8, 10), [4, 8), [0, 4).
    std::ranges::reverse(batches);
  }
  add(false);
  return batches;
}

}  // namespace resizer
