// Where the blocks of a ReiserFS file system go in a copy of it.
//
// They keep their order. In place, a block stays where a block of the target can lie, so that, of
// the others, those that move up can be copied from their end and then those that move down from
// their start, without one being written over another that is still to be read.
#pragma once

#include <vector>

#include "fs_processors/reiserfs/reiserfs_volume.h"

namespace resizer {

class ReiserPlacement {
 public:
  struct Batch {  // blocks [from, to), as below
    size_t from = 0;
    size_t to = 0;
  };

  // ResizeImpossible when the target has too few blocks.
  ReiserPlacement(const ReiserVolume& source, const ReiserVolume& target, bool in_place);

  // By the order of the blocks in the source.
  size_t count() const { return blocks_.size(); }
  uint32_t source_block(size_t index) const { return blocks_[index]; }
  uint32_t target_block(size_t index) const { return targets_[index]; }
  bool stays(size_t index) const { return stays_.Test(index); }

  // What to copy, in this order. Nodes are among it even where they stay: they hold block numbers.
  std::vector<Batch> PlanBatches(size_t longest) const;

 private:
  bool MovesUp(size_t index) const;

  const ReiserVolume& source_;
  const ReiserVolume& target_;
  const bool in_place_;
  std::vector<uint32_t> blocks_;
  std::vector<uint32_t> targets_;
  Bitmap stays_;
  bool nothing_changes_ = false;  // all blocks keep their numbers and their places
};

}  // namespace resizer
