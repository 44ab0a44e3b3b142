/*
 * Calculates the figures of an NTFS volume before any of it exists. A new volume goes through
 * ChooseShape, for the sizes of clusters and records, and then through the CalculateTarget that
 * takes the shape; a copy goes through the one that takes the source's figures. Both first fill
 * the table of needed clusters and then let FitClusters share out the partition between data,
 * bitmaps, log file and free space. What does not fit ends in an exception.
 */
#include "fs_processors/ntfs/volume_layout.h"

#include <algorithm>
#include <bit>

#include "fs_formats/ntfs/boot_sector.h"
#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

constexpr uint64_t kSmallestLogFile = 2 << 20;
constexpr uint64_t kLargestLogFile = 64 << 20;
constexpr uint64_t kLogFileStep = 16 << 10;
constexpr uint32_t kLargestFactor = 128;

// With clusters of `cluster` sectors. 0, which is no valid factor, when `asked` is none either.
uint32_t ChooseClusterSize(const PartitionInfo& target, const ResizeParameters& parameters,
                           uint32_t index_hint) {
  if (parameters.cluster_size != 0) return parameters.cluster_size;
  // Clusters of 4096 bytes, or of one sector where sectors are larger, are the start: 8 sectors of
  // 512 bytes. Small volumes get less: 1 GiB has 2097152 such sectors, which allows 4.
  uint32_t cluster = parameters.smallest_size ? 1 : 4095 / target.sector_size + 1;
  // One sector for each 256 MiB, with sectors of 512 bytes.
  const uint64_t largest = std::max<uint64_t>(1, target.sector_count >> 19);
  while (cluster > largest) cluster /= 2;
  // The hint can lift the cluster over the limit for small volumes.
  return std::max(cluster, index_hint);
}

// Growth of the log file over its smallest size: half a hundredth of the volume, within bounds.
uint64_t LogFileGrowth(uint64_t clusters, uint64_t free, uint64_t cluster_bytes) {
  // With 1000000 clusters of 4096 bytes, the smallest log file has 512 clusters and a step has 4.
  // The most is 10000 - 512 = 9488, half a hundredth is 5000, and with enough free clusters the
  // growth is 5003 rounded down to 5000.
  const uint64_t smallest = DivideUp(kSmallestLogFile, cluster_bytes);
  const uint64_t step = DivideUp(kLogFileStep, cluster_bytes);
  const uint64_t most =
      std::max(std::min(kLargestLogFile / cluster_bytes, (clusters - 1) / 100 + 1), smallest) -
      smallest;
  // Adding step - 1 before the division rounds up to whole steps. The free clusters limit the sum
  // before that, so the growth cannot exceed them.
  const uint64_t growth = std::min(free, std::min((clusters - 1) / 200 + 1, most) + step - 1);
  return growth / step * step;
}

// Lays out clusters, log file and free space for `used` clusters of data. False when they have no
// room.
bool FitClusters(PartitionInfo& target, const ResizeParameters& parameters, uint64_t used) {
  const uint64_t cluster_bytes = uint64_t{target.block_size} * target.sector_size;
  // Guarantees at least one cluster below, on which the subtractions of 1 in LogFileGrowth rely.
  if (target.sector_count <= target.block_size) throw FormatImpossible(Here());
  uint64_t clusters =
      (target.sector_count - 1) / target.block_size;  // then, the boot sector's copy
  if (clusters > kMostClusters) {
    clusters = kMostClusters;
    // Without a drive the target shrinks to what the clusters can cover. On a drive it keeps its
    // sectors.
    if (!target.drive) target.sector_count = clusters * target.block_size + 1;
  }
  const uint64_t log_file = DivideUp(kSmallestLogFile, cluster_bytes);
  const uint64_t records = BitmapClusters(target.record_count, cluster_bytes);
  uint64_t needed = 0;
  // A need too large for 64 bits is treated like one that has no room.
  if (__builtin_add_overflow(used, log_file + records, &needed)) return false;
  uint64_t bitmap = BitmapClusters(clusters, cluster_bytes);
  // The bitmap never has more clusters than it describes, so this cannot go below zero.
  if (clusters - bitmap < needed) return false;

  target.journal_blocks = log_file;
  target.free_blocks = 0;
  if (parameters.smallest_size) {
    bitmap = 1;
    // The bitmap must also cover its own clusters, so it grows until its size no longer changes.
    // With clusters of 512 bytes one holds 4096 bits: 4096 needed clusters and 1 make 4097, which
    // takes 2, and 4098 still takes 2.
    while (BitmapClusters(needed + bitmap, cluster_bytes) != bitmap) {
      bitmap = BitmapClusters(needed + bitmap, cluster_bytes);
    }
    clusters = needed + bitmap;
    target.sector_count = clusters * target.block_size + 1;
  } else {
    const uint64_t free = clusters - needed - bitmap;
    const uint64_t growth = LogFileGrowth(clusters, free, cluster_bytes);
    target.journal_blocks += growth;
    target.free_blocks = free - growth;
  }
  target.block_count = clusters;
  target.file_system_sectors = target.sector_count;
  return true;
}

// Entry k of the result: with clusters 2^k times larger than the target's. Compressed files stay so
// only where clusters keep their size.
void ConvertNeededClusters(PartitionInfo& target, const PartitionInfo& source) {
  const auto& from = source.ntfs.needed_clusters;
  auto& to = target.ntfs.needed_clusters;
  // Cluster sizes are powers of two, so this is the number of doublings from source to target,
  // negative when clusters get smaller. From 8 to 16 sectors it is 1, and entry 0 is the source's
  // entry 1.
  const int shift = std::countr_zero(target.block_size) - std::countr_zero(source.block_size);
  uint64_t used = from[0];
  // Another cluster size means that compressed files are expanded, which takes room on top.
  if (shift != 0) {
    if (__builtin_add_overflow(used, source.ntfs.expansion_clusters, &used)) {
      throw ResizeImpossible(Here());
    }
    // A stored record tells only by this entry that there are compressed files.
    used = std::max(used, from[1]);
  }
  // Smaller clusters multiply the count. The check ahead of the shift keeps used << -shift within
  // kMostClusters, so it cannot overflow either.
  if (shift < 0 && used > kMostClusters >> -shift) throw ResizeImpossible(Here());
  for (int k = 0; k < 8; ++k) {
    const int i = k + shift;
    // Sizes below the source's are scaled from `used`; larger ones come from its table, whose last
    // entry stands in beyond its end. With a shift of -1, entry 0 is used * 2, entry 1 is used and
    // entry 2 is from[1].
    to[k] = i <= 0 ? used << -i : from[std::min(i, 7)];
  }
  target.ntfs.expansion_clusters = shift == 0 ? source.ntfs.expansion_clusters : 0;
}

}  // namespace

uint64_t BitmapClusters(uint64_t count, uint64_t cluster_bytes) {
  // Rounds up twice, to bytes and then to clusters: 32769 bits are 4097 bytes and take 2 clusters
  // of 4096.
  return DivideUp(DivideUp(count, 8), cluster_bytes);
}

// Puts the areas one behind the other from cluster 0, each rounded up to whole clusters.
// CalculateTarget takes the mirror's end as the sum of what lies up to it, so the log file and
// cluster bitmap must stay behind the mirror.
NewVolumeLayout NewVolumeShape::Layout() const {
  NewVolumeLayout layout;
  uint64_t next = 0;
  const auto place = [&](ClusterRange& range, uint64_t clusters) {
    range = {next, clusters};
    next += clusters;
  };
  const auto place_bytes = [&](ClusterRange& range, uint64_t bytes) {
    place(range, DivideUp(bytes, cluster_bytes()));
  };
  const uint64_t record_bytes = uint64_t{record_sectors} * sector_bytes;
  place_bytes(layout.boot_area, NewVolumeLayout::kBootAreaSize);
  place(layout.record_bitmap, BitmapClusters(record_count, cluster_bytes()));
  place_bytes(layout.records, record_count * record_bytes);
  place_bytes(layout.upcase, NewVolumeLayout::kUpcaseSize);
  place_bytes(layout.attribute_definitions, NewVolumeLayout::kAttributeDefinitionsSize);
  place_bytes(layout.root_index, uint64_t{index_record_sectors} * sector_bytes);
  place_bytes(layout.mirror, NewVolumeLayout::kMirrorRecords * record_bytes);
  place(layout.log_file, log_file_clusters);
  place(layout.cluster_bitmap, BitmapClusters(cluster_count, cluster_bytes()));
  return layout;
}

NewVolumeShape ChooseShape(const PartitionInfo& target, const ResizeParameters& parameters) {
  if (target.sector_size < 512) throw FormatImpossible(Here());
  const uint32_t asked = parameters.smallest_cluster_size;
  // A hint that is no valid factor counts as 1, which changes nothing below.
  const uint32_t hint = ntfs::IsValidClusterFactor(asked) ? asked : 1;
  NewVolumeShape shape;
  shape.sector_bytes = target.sector_size;
  shape.cluster_sectors = ChooseClusterSize(target, parameters, hint);
  if (!ntfs::IsValidClusterFactor(shape.cluster_sectors)) throw FormatImpossible(Here());
  shape.record_sectors = DivideUp(1024, target.sector_size);
  // At least 4096 bytes. The hint can raise this, except where the caller asked for clusters
  // smaller than the hint.
  shape.index_record_sectors = std::max(DivideUp(4096, target.sector_size),
                                        uint64_t{hint > shape.cluster_sectors ? 1 : hint});
  // Whole clusters of records.
  const uint64_t records = std::max(parameters.mft_records, 16u);
  // Rounds up so that the records fill their last cluster. 17 records of 2 sectors are 34 sectors,
  // hence 5 clusters of 8, which hold 20 records.
  shape.record_count = DivideUp(records * shape.record_sectors, shape.cluster_sectors) *
                       shape.cluster_sectors / shape.record_sectors;
  return shape;
}

void CalculateTarget(PartitionInfo& target, const ResizeParameters& parameters,
                     const NewVolumeShape& shape) {
  target.block_size = shape.cluster_sectors;
  target.record_size = shape.record_sectors * shape.sector_bytes;
  target.record_count = shape.record_count;
  // The first 16 records count as used; ChooseShape makes at least that many.
  target.free_records = shape.record_count - 16;
  // The table of larger clusters, for whoever copies the volume one day.
  for (unsigned k = 0; k < target.ntfs.needed_clusters.size(); ++k) {
    NewVolumeShape larger = shape;
    // Stops at the largest factor: from 32 sectors on, the entries are for 32, 64 and then 128 for
    // all the rest.
    larger.cluster_sectors = std::min(shape.cluster_sectors << k, kLargestFactor);
    const NewVolumeLayout layout = larger.Layout();
    // The record bitmap is left out because FitClusters adds it from record_count, along with the
    // log file and the cluster bitmap.
    target.ntfs.needed_clusters[k] = layout.mirror.end() - layout.record_bitmap.count;
    if (k == 0) target.boot_area_sectors = layout.boot_area.count * shape.cluster_sectors;
  }
  target.file_count = 0;
  target.directory_count = 1;
  target.total_file_bytes = 0;
  target.extra_hard_links = 0;
  if (!FitClusters(target, parameters, target.ntfs.needed_clusters[0])) {
    throw FormatImpossible(Here());
  }
}

void CalculateTarget(PartitionInfo& target, const ResizeParameters& parameters,
                     const PartitionInfo& source) {
  if (source.kind != FileSystemKind::kNtfs) throw ResizeImpossible(Here());
  if (target.sector_size != source.sector_size) throw SectorSizeMismatch(Here());
  // 0 keeps the source's cluster size. Another size would need compressed files expanded, so it is
  // refused below if they are of an unsupported kind.
  target.block_size = parameters.cluster_size == 0 ? source.block_size : parameters.cluster_size;
  const bool unsupported = source.analysis_flags & PartitionInfo::kUnsupportedCompression;
  if (!ntfs::IsValidClusterFactor(target.block_size) ||
      (target.block_size != source.block_size && unsupported)) {
    throw ResizeImpossible(Here());
  }
  target.record_size = source.record_size;
  // Other systems read as many at once as a cluster holds.
  const uint64_t cluster_bytes = uint64_t{target.block_size} * target.sector_size;
  // At least as many records as one cluster holds: 64 of 1024 bytes with clusters of 64 KiB. A
  // record size of 0 is taken as 1, so that the division is possible.
  target.record_count =
      std::max(source.record_count, cluster_bytes / std::max(source.record_size, 1u));
  target.free_records = source.free_records + (target.record_count - source.record_count);
  target.extra_hard_links = source.extra_hard_links;
  target.file_count = source.file_count;
  target.directory_count = source.directory_count;
  target.total_file_bytes = source.total_file_bytes;
  target.analysis_flags = source.analysis_flags & PartitionInfo::kUnsupportedCompression;
  // The boot area takes whole clusters: 16 sectors become 64 with clusters of 64 sectors.
  target.boot_area_sectors =
      DivideUp(source.boot_area_sectors, target.block_size) * target.block_size;
  target.label = source.label;
  target.ntfs.index_sectors = source.ntfs.index_sectors;
  target.ntfs.old_layout = false;
  if (!parameters.new_identifier) target.volume_identifier = source.volume_identifier;
  // Must come before FitClusters, which gets entry 0 of the table filled here.
  ConvertNeededClusters(target, source);
  if (!FitClusters(target, parameters, target.ntfs.needed_clusters[0])) {
    throw ResizeImpossible(Here());
  }
}

}  // namespace resizer
