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
// The same for who only reads: many features matter to writers alone.
const ExtKind* FindReadableExtKind(ext::Superblock superblock);

// Features as PartitionInfo::feature_flags holds them.
namespace ext_features {
inline constexpr uint32_t kSparseCopies = 0x2;
inline constexpr uint32_t kFileTypes = 0x4;
inline constexpr uint32_t kLargeFiles = 0x8;
inline constexpr uint32_t kExtendedAttributes = 0x10;
inline constexpr uint32_t kDirectoryPreallocation = 0x20;
inline constexpr uint32_t kDirectoryIndex = 0x40;
inline constexpr uint32_t kMetaGroups = 0x80;
inline constexpr uint32_t kResizeInode = 0x100;
inline constexpr uint32_t kHugeFiles = 0x800;
inline constexpr uint32_t kDescriptorChecksums = 0x1000;
inline constexpr uint32_t kManySubdirectories = 0x2000;
inline constexpr uint32_t kExtents = 0x4000;
inline constexpr uint32_t k64Bit = 0x8000;
inline constexpr uint32_t kFlexibleGroups = 0x10000;

// Which others make a file system ext4.
inline constexpr uint32_t kOfExt4 =
    kHugeFiles | kDescriptorChecksums | kManySubdirectories | kExtents | k64Bit | kFlexibleGroups;
// What a copy takes over; the others are about the layout.
inline constexpr uint32_t kCopied = ~(kMetaGroups | kResizeInode);
// What whoever asks for a target may choose.
inline constexpr uint32_t kChosen = kSparseCopies | kFileTypes | kDirectoryPreallocation |
                                    kDirectoryIndex | kDescriptorChecksums | kExtents |
                                    kFlexibleGroups;
}  // namespace ext_features

uint32_t GetExtFeatureFlags(const ext::Superblock& superblock);
void SetExtFeatures(uint32_t flags, ext::Superblock& superblock);

}  // namespace resizer
