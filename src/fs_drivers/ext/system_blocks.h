// The blocks that a file system works with itself: its superblock, the descriptors and bitmaps of
// its groups, the inode tables. No file has them, whatever a damaged volume says.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/bitmap.h"
#include "fs_formats/ext/geometry.h"
#include "fs_processors/ext_group_descriptors.h"

namespace extfs {

class SystemBlocks {
 public:
  // Without those that groups tell of: where one tells nonsense, any of them may lie where a file
  // does.
  explicit SystemBlocks(const ext::Geometry& geometry);
  // Throws "file corrupted" when two of them overlap, or one lies outside the file system.
  SystemBlocks(const ext::Geometry& geometry, const resizer::GroupDescriptors& descriptors);

  bool Overlap(uint64_t first, uint64_t count) const;

  // Those in a group, as runs in a bitmap of its blocks.
  std::vector<BitRun> In(uint64_t group_start, uint64_t group_size) const;

 private:
  struct Run {
    uint64_t first;
    uint64_t end;
  };

  std::vector<Run>::const_iterator FirstBehind(uint64_t block) const;

  std::vector<Run> runs_;  // in their order
};

}  // namespace extfs
