// What tells ext2, ext3 and ext4 apart.
#pragma once

#include <cstdint>

#include "fs_formats/ext/superblock.h"
#include "fs_formats/file_system_kind.h"

namespace resizer {

struct ExtKind {
  FileSystemKind kind;
  // The features that it knows.
  uint32_t compatible;
  uint32_t incompatible;
  uint32_t read_only;

  uint32_t largest_block_size;  // bytes
  uint32_t largest_group;       // blocks, and inodes
};

// The first kind that knows all features; null when none does.
const ExtKind* FindExtKind(const ext::Superblock& superblock);

// As PartitionInfo::feature_flags holds them.
uint32_t GetExtFeatureFlags(const ext::Superblock& superblock);

}  // namespace resizer
