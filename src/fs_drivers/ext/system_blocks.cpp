/*
 * Keeps the file system's own blocks as sorted runs with gaps between them, so that a binary
 * search tells whether other blocks touch them. The runs come from the start of the volume and, if
 * descriptors are given, from the bitmaps and inode table of each group.
 */
#include "fs_drivers/ext/system_blocks.h"

#include <algorithm>

#include "fs_drivers/failure.h"

namespace extfs {

namespace descriptor = ext::descriptor;

// Copies of superblock and descriptors in other groups are in nobody's way: they are never read.
SystemBlocks::SystemBlocks(const ext::Geometry& geometry)
    : runs_{{0, geometry.GroupStart(0) + geometry.Head(0).BlockCount()}} {}

SystemBlocks::SystemBlocks(const ext::Geometry& geometry,
                           const resizer::GroupDescriptors& descriptors)
    : SystemBlocks(geometry) {
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    const auto add = [&](descriptor::BlockField field, uint64_t count) {
      const uint64_t first = descriptors.Get(group, field);
      // Subtracting avoids an overflow: of 1000 blocks, a table at 990 may take 10.
      RequireSound(first < geometry.block_count && count <= geometry.block_count - first, Here());
      runs_.push_back({first, first + count});
    };
    add(descriptor::kBlockBitmap, 1);
    add(descriptor::kInodeBitmap, 1);
    add(descriptor::kInodeTable, geometry.InodeTableBlocks());
  }
  std::ranges::sort(runs_, {}, &Run::first);

  size_t last = 0;
  for (size_t i = 1; i < runs_.size(); ++i) {
    // Runs that meet become one: {5, 6} and {6, 7} give {5, 7}. Starting before the last end is an
    // overlap.
    RequireSound(runs_[i].first >= runs_[last].end, Here());
    if (runs_[i].first == runs_[last].end) {
      runs_[last].end = runs_[i].end;
    } else {
      runs_[++last] = runs_[i];
    }
  }
  runs_.resize(last + 1);
}

std::vector<SystemBlocks::Run>::const_iterator SystemBlocks::FirstBehind(uint64_t block) const {
  // Ends are not included, so a run that ends at `block` is passed over.
  return std::ranges::upper_bound(runs_, block, {}, &Run::end);
}

bool SystemBlocks::Overlap(uint64_t first, uint64_t count) const {
  const auto run = FirstBehind(first);
  return run != runs_.end() && run->first < first + count;
}

std::vector<BitRun> SystemBlocks::In(uint64_t group_start, uint64_t group_size) const {
  const uint64_t group_end = group_start + group_size;
  std::vector<BitRun> found;
  for (auto run = FirstBehind(group_start); run != runs_.end() && run->first < group_end; ++run) {
    // Cut to the group: for blocks 100 to 200, a run from 190 to 210 gives bits 90 to 100.
    found.push_back({std::max(run->first, group_start) - group_start,
                     std::min(run->end, group_end) - group_start});
  }
  return found;
}

}  // namespace extfs
