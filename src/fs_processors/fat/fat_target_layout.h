// How a new FAT file system is divided: the choice of its cluster size and the counts that follow.
#pragma once

#include <optional>

#include "fs_formats/fat/layout.h"
#include "fs_processors/partition_info.h"

namespace resizer {

struct FatTarget {
  FileSystemKind kind = FileSystemKind::kFat16;
  uint32_t sector_size = 0;
  uint64_t sector_count = 0;              // of the partition
  const PartitionInfo* source = nullptr;  // whose files are to fit in; null for an empty one
};

// FormatImpossible, with a source ResizeImpossible, when nothing fits.
fat::Layout CalculateFatLayout(const FatTarget& target, const ResizeParameters& parameters);

// Clusters that the files of `source` take in `layout`, without a root directory that lies apart.
uint64_t CountNeededClusters(const fat::Layout& layout, const PartitionInfo* source);

// The same, or more when the kind of file system asks for it.
uint64_t LeastClusters(const fat::Layout& layout, const PartitionInfo* source,
                       const ResizeParameters& parameters);

// Where clusters should begin: at sectors that leave `remainder` when divided by `unit`, a power of
// two.
struct FatAlignment {
  uint32_t unit = 1;
  uint32_t remainder = 0;
};

// Moves the clusters up to the next such place. One of them may be given up for that, as long as
// `least_clusters` are left. False, and nothing changes, when there is no room.
bool AlignClusters(const FatAlignment& alignment, const FatTarget& target, uint64_t least_clusters,
                   fat::Layout& layout);

}  // namespace resizer
