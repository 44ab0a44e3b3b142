// How an ext file system is divided: block groups of equal size, each with a part of the inodes,
// and at the start of some of them copies of the superblock and of the group descriptors.
//
// The descriptors of all groups lie in one piece behind each copy of the superblock. Where there
// are meta groups, those from kFirstMetaGroup on lie apart instead: one block for the groups that
// it has room for, at the start of the first two of these and of the last.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "fs_formats/ext/superblock.h"

namespace ext {

// What a group begins with: a copy of the superblock, then blocks of descriptors.
struct GroupHead {
  bool has_superblock = false;
  uint32_t descriptor_blocks = 0;
  uint32_t first_described_group = 0;

  uint32_t BlockCount() const { return descriptor_blocks + (has_superblock ? 1 : 0); }
};

struct Geometry {
  uint32_t block_size = 0;  // bytes
  uint64_t block_count = 0;
  uint32_t first_data_block = 0;  // where the first group begins
  uint32_t group_count = 0;
  uint32_t blocks_per_group = 0;
  uint32_t inodes_per_group = 0;
  uint32_t inode_size = 0;         // bytes
  uint32_t reserved_inodes = 0;    // the first ones
  uint32_t descriptor_size = 0;    // bytes
  uint32_t descriptor_blocks = 0;  // behind each copy of the superblock
  uint32_t groups_per_flex = 1;    // whose bitmaps and inode tables may lie together
  bool sparse_copies = false;      // not every group has a copy of the superblock
  // These groups have one, and group 0; 0: another group less.
  std::optional<std::array<uint32_t, 2>> groups_with_copy;

  uint32_t InodeCount() const { return inodes_per_group * group_count; }
  uint32_t InodesPerBlock() const { return block_size / inode_size; }
  uint32_t InodeTableBlocks() const { return inodes_per_group / InodesPerBlock(); }
  uint32_t DescriptorsPerBlock() const { return block_size / descriptor_size; }

  uint64_t GroupStart(uint32_t group) const {
    return first_data_block + uint64_t{blocks_per_group} * group;
  }
  uint64_t GroupSize(uint32_t group) const;
  uint32_t GroupOf(uint64_t block) const {
    return static_cast<uint32_t>((block - first_data_block) / blocks_per_group);
  }
  bool HasSuperblockCopy(uint32_t group) const;
  GroupHead Head(uint32_t group) const;

  // Blocks in front of the first group, heads of groups, bitmaps and inode tables.
  uint64_t CountFixedMetadata() const;

  bool operator==(const Geometry&) const = default;

 private:
  uint64_t FirstMetaGroup() const { return uint64_t{descriptor_blocks} * DescriptorsPerBlock(); }
  uint64_t CountSuperblockCopies(uint64_t groups) const;
};

// Nothing when the figures contradict each other, or a size is none that the format knows. With a
// Geometry no division is by zero, and the groups lie within the blocks.
std::optional<Geometry> ReadGeometry(const Superblock& superblock);

}  // namespace ext
