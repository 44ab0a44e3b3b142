// The FAT file system on a partition as it is read and written: clusters, directories, and the
// table that chains them. Clusters count from 0.
#pragma once

#include <span>

#include "fs_formats/fat/directory.h"
#include "fs_processors/fat/fat_table.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

// A directory's clusters in their order. The root directory of FAT12 and FAT16 has none: it lies in
// front of them.
using DirectoryPlace = std::vector<uint64_t>;

class FatVolume {
 public:
  // What an entry may name in place of a cluster.
  static constexpr uint32_t kFixedRoot = 0xfffffffe;  // the root directory of FAT12 and FAT16
  static constexpr uint32_t kNoCluster = 0xffffffff;
  static constexpr uint32_t kNotACluster = 0xfffffffd;  // a wrong number

  explicit FatVolume(FSProcessor& partition) : partition_(partition) {}

  // Reads the boot sector into `layout` and the partition's figures.
  void Load(FileSystemKind kind);

  bool IsFat32() const { return layout.kind == FileSystemKind::kFat32; }
  uint32_t ClusterBytes() const { return layout.cluster_size * layout.sector_size; }
  uint64_t SectorOf(uint64_t cluster) const {
    return layout.DataStart() + cluster * layout.cluster_size;
  }
  uint64_t FixedRootStart() const { return layout.DataStart() - layout.root_directory_sectors; }
  uint32_t Root() const { return IsFat32() ? layout.root_cluster - 2 : kFixedRoot; }

  // The cluster that an entry names, or one of the values above. Directories that name none mean
  // the root.
  uint32_t FirstClusterOf(const uint8_t* entry) const;

  // `first` is used, and its chain ends; or it is kFixedRoot.
  DirectoryPlace PlaceOfDirectory(uint32_t first) const;
  AlignedBuffer ReadDirectory(const DirectoryPlace& place) const;
  void WriteDirectory(const DirectoryPlace& place, const AlignedBuffer& contents) const;
  void WriteBootSector(const uint8_t* sector) const;  // and its copy
  void WriteTables() const;                           // all copies of `table`
  // The byte of the partition where entry `index` lies.
  uint64_t PositionOfEntry(const DirectoryPlace& place, size_t index) const;

  FSProcessor& partition() const { return partition_; }

  fat::Layout layout;
  uint64_t recorded_sectors = 0;  // that the boot sector tells; 0 when it was not read
  FatTable table;

 private:
  FSProcessor& partition_;
};

}  // namespace resizer
