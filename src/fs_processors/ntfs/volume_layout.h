// Where the files of a new, empty volume lie, and how large a target has to be.
#pragma once

#include <cstdint>

#include "fs_processors/partition_info.h"

namespace resizer {

// No volume has more clusters.
inline constexpr uint64_t kMostClusters = 0xffffffffffffff00;

// Clusters from one to the next, behind one another from the volume's beginning.
struct ClusterRange {
  uint64_t first = 0;
  uint64_t count = 0;

  uint64_t end() const { return first + count; }
};

// The files of a new volume, all sizes but those of the ranges in bytes.
struct NewVolumeLayout {
  ClusterRange boot_area;
  ClusterRange record_bitmap;
  ClusterRange records;
  ClusterRange upcase;
  ClusterRange attribute_definitions;
  ClusterRange root_index;
  ClusterRange mirror;
  ClusterRange log_file;
  ClusterRange cluster_bitmap;

  static constexpr uint64_t kBootAreaSize = 8192;
  static constexpr uint64_t kUpcaseSize = 131072;
  static constexpr uint64_t kAttributeDefinitionsSize = 36000;
  static constexpr uint64_t kMirrorRecords = 4;

  uint64_t used_clusters() const { return cluster_bitmap.end(); }
};

// What stands in the boot sector and in the root's index; all else follows from it.
struct NewVolumeShape {
  uint32_t sector_bytes = 0;
  uint32_t cluster_sectors = 0;
  uint32_t record_sectors = 0;  // of a file record
  uint32_t index_record_sectors = 0;
  uint64_t record_count = 0;
  uint64_t cluster_count = 0;
  uint64_t log_file_clusters = 0;

  uint64_t cluster_bytes() const { return uint64_t{cluster_sectors} * sector_bytes; }
  NewVolumeLayout Layout() const;
};

// Cluster size, record sizes and first records of a new volume; the last two figures are still
// open. FormatImpossible.
NewVolumeShape ChooseShape(const PartitionInfo& target, const ResizeParameters& parameters);

// The figures of a target, whose place is set: for a copy of `source`, whose figures come from an
// analysis, or for a new volume of `shape`. Clusters, log file and free space are laid out; of a
// new volume the rest of the figures, too. ResizeImpossible, FormatImpossible, SectorSizeMismatch.
void CalculateTarget(PartitionInfo& target, const ResizeParameters& parameters,
                     const PartitionInfo& source);
void CalculateTarget(PartitionInfo& target, const ResizeParameters& parameters,
                     const NewVolumeShape& shape);

// Clusters of a bitmap with a bit for each of `count` things.
uint64_t BitmapClusters(uint64_t count, uint64_t cluster_bytes);

}  // namespace resizer
