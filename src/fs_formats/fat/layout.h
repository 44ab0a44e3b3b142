// Where the parts of a FAT file system lie: reserved sectors, the copies of the table, the root
// directory of FAT12 and FAT16, and the clusters. Positions are sectors from its start.
#pragma once

#include <cstdint>

#include "fs_formats/file_system_kind.h"
#include "kernel/rounding.h"

namespace fat {

inline constexpr uint32_t kLargestCluster = 128;  // sectors
inline constexpr uint32_t kMostTables = 127;      // copies of the table

struct Layout {
  FileSystemKind kind = FileSystemKind::kFat16;
  uint32_t sector_size = 512;  // bytes
  uint32_t reserved_sectors = 0;
  uint32_t sectors_per_fat = 0;
  uint8_t fat_count = 0;
  uint8_t active_fat = 0;  // the copy that counts
  bool mirrored = true;    // the other copies are kept equal to it
  uint32_t root_directory_sectors = 0;
  uint32_t cluster_size = 1;  // sectors
  uint64_t cluster_count = 0;
  uint32_t root_cluster = 0;  // FAT32: where the root directory begins, as the table counts
  uint8_t media = 0xf8;  // the kind of medium, in the boot sector and in the table's first entry

  uint32_t EntryBits() const {
    constexpr uint64_t kFirstFat16 = 4086;  // clusters
    if (kind == FileSystemKind::kFat32) return 32;
    return cluster_count < kFirstFat16 ? 12 : 16;
  }

  // The table has an entry for each cluster behind two reserved ones.
  uint64_t EntryCount() const { return cluster_count + 2; }
  uint64_t SectorsOfEntries() const {
    return DivideUp(EntryCount() * EntryBits(), uint64_t{sector_size} * 8);
  }

  uint64_t FatStart(uint32_t copy) const {
    return reserved_sectors + uint64_t{sectors_per_fat} * copy;
  }
  uint64_t DataStart() const { return FatStart(fat_count) + root_directory_sectors; }
  uint64_t SectorCount() const { return DataStart() + cluster_count * cluster_size; }
};

}  // namespace fat
