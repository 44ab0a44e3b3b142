// Lays out an ext file system that is to be written: a new one, or the target of a copy.
#pragma once

#include "fs_formats/ext/geometry.h"
#include "fs_processors/partition_info.h"

namespace resizer {

struct ExtTarget {
  // Complete but for the label, the identifier, and what only the writing of contents tells.
  ext::Superblock superblock;
  ext::Geometry geometry;
  uint64_t free_blocks = 0;
  uint32_t free_inodes = 0;
  // A journal that has to be made, and the blocks that map it; 0: none.
  uint32_t new_journal_blocks = 0;
  uint32_t new_journal_mapping = 0;
};

struct ExtSource {
  FileSystemKind kind = FileSystemKind::kNone;
  const PartitionInfo* info = nullptr;  // of a loaded or analysed ext partition
  // Whatever the target does not change of it is taken over; null when only figures are known.
  const ext::Superblock* superblock = nullptr;
};

// `source` is null for a new file system. ResizeImpossible when the source does not fit or cannot
// become what is wanted; FormatImpossible when no file system fits.
ExtTarget LayOutTarget(FileSystemKind kind, const ResizeParameters& parameters, uint64_t sectors,
                       uint32_t sector_size, const ExtSource* source);

// Blocks that map a file of so many without holes, at most.
uint64_t CountMappingBlocks(uint64_t blocks, uint32_t block_size, bool has_extents);

// Which features a file system of this kind gets, as PartitionInfo::feature_flags has them.
uint32_t GetDefaultExtFeatures(FileSystemKind kind);

}  // namespace resizer
