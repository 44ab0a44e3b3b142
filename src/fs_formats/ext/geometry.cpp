/*
 * Derives a Geometry from a superblock and answers from it what each group begins with and how
 * many blocks are fixed metadata. ReadGeometry runs ReadSizes, ReadGroups and ReadLayout in this
 * order, because each divides by or builds on members that the one before has filled in and
 * checked. The first that answers false ends it, and the half-filled Geometry is dropped. The
 * methods of Geometry check nothing again and rely on these rules.
 */
#include "fs_formats/ext/geometry.h"

#include <algorithm>
#include <limits>

#include "fs_formats/ext/group_descriptor.h"
#include "fs_formats/ext/inode.h"

namespace ext {

namespace {

constexpr uint32_t kCopyBases[] = {3, 5, 7};  // whose powers number the groups with a copy

// 1 counts as a power of every base, 0 of none. With base 3, 45 shrinks to 15 and then 5, where it
// stops, so the answer is false.
bool IsPowerOf(uint32_t base, uint32_t value) {
  while (value > 1 && value % base == 0) value /= base;
  return value == 1;
}

// `least` is above zero, so the first test also keeps a zero size away from the modulo. As
// block_size is a power of two, a size that passes is one too.
bool Divides(uint32_t size, uint32_t least, uint32_t block_size) {
  return size >= least && block_size % size == 0;
}

// The following answer false when the superblock cannot be right.

bool ReadSizes(const Superblock& superblock, Geometry& geometry) {
  const uint32_t log_block_size = superblock.Get(superblock::kLogBlockSize);
  // 6 gives blocks of 65536 bytes. Much larger values would shift bits out of the 32.
  if (log_block_size > 6) return false;
  geometry.block_size = 1024u << log_block_size;

  const bool has_sizes = superblock.Get(superblock::kRevision) > 0;
  const uint32_t first_inode = has_sizes ? superblock.Get(superblock::kFirstInode) : 11;
  // Wraps when first_inode is 0, which does no harm: the check at the end then refuses the
  // superblock.
  geometry.reserved_inodes = first_inode - 1;
  geometry.inode_size = has_sizes ? superblock.Get(superblock::kInodeSize) : inode::kSmallestSize;

  const bool large = superblock.Has(k64Bit);
  const uint32_t least = large ? descriptor::kLargeSize : descriptor::kSmallSize;
  geometry.descriptor_size = large ? superblock.Get(superblock::kDescriptorSize) : least;
  return first_inode >= 11 &&
         Divides(geometry.inode_size, inode::kSmallestSize, geometry.block_size) &&
         Divides(geometry.descriptor_size, least, geometry.block_size) &&
         geometry.descriptor_size <= 1024;
}

bool ReadGroups(const Superblock& superblock, Geometry& geometry) {
  // With blocks of 4096 bytes a group has at most 32768 blocks, and as many inodes.
  const uint32_t most = 8 * geometry.block_size;  // a bitmap is one block
  const auto is_valid = [&](uint32_t size) { return size > 0 && size <= most; };
  geometry.blocks_per_group = superblock.Get(superblock::kBlocksPerGroup);
  geometry.inodes_per_group = superblock.Get(superblock::kInodesPerGroup);
  // The inodes of a group must fill whole blocks of its table: with 4096-byte blocks and 256-byte
  // inodes, a multiple of 16. InodeTableBlocks() divides without rounding and depends on this.
  if (!is_valid(geometry.blocks_per_group) || !is_valid(geometry.inodes_per_group) ||
      geometry.inodes_per_group % geometry.InodesPerBlock() != 0) {
    return false;
  }

  geometry.block_count = superblock.Get(superblock::kBlockCount);
  geometry.first_data_block = superblock.Get(superblock::kFirstDataBlock);
  // Also refuses a block_count of 0, and keeps the subtraction below from wrapping.
  if (geometry.first_data_block >= geometry.block_count) return false;
  // Rounds up, since the last group may be short. 20001 blocks from block 1 on, 8192 to a group:
  // 19999 / 8192 + 1 = 3 groups, the last with 3616 blocks.
  const uint64_t groups =
      (geometry.block_count - geometry.first_data_block - 1) / geometry.blocks_per_group + 1;
  if (groups > std::numeric_limits<uint32_t>::max()) return false;
  geometry.group_count = static_cast<uint32_t>(groups);
  const uint32_t inode_count = superblock.Get(superblock::kInodeCount);
  // The product has 64 bits here. Once it equals a 32-bit count, the 32-bit product in
  // InodeCount() cannot overflow.
  return groups * geometry.inodes_per_group == inode_count &&
         geometry.reserved_inodes < inode_count;
}

bool ReadLayout(const Superblock& superblock, Geometry& geometry) {
  geometry.sparse_copies = superblock.Has(kSparseCopies);
  if (superblock.Has(kTwoCopies)) {
    geometry.groups_with_copy = {superblock.Get(superblock::kGroupsWithCopy[0]),
                                 superblock.Get(superblock::kGroupsWithCopy[1])};
  }
  geometry.descriptor_blocks = (geometry.group_count - 1) / geometry.DescriptorsPerBlock() + 1;
  if (superblock.Has(kMetaGroups)) {
    const uint32_t first = superblock.Get(superblock::kFirstMetaGroup);
    // From here on descriptor_blocks counts only the blocks that stay in one piece, and
    // FirstMetaGroup() follows from it. 0 puts all descriptors apart; the full number leaves no
    // meta group.
    if (first > geometry.descriptor_blocks) return false;
    geometry.descriptor_blocks = first;
  }
  if (superblock.Has(kFlexibleGroups)) {
    const uint8_t log_groups = superblock.Get(superblock::kLogGroupsPerFlex);
    // Shifting 32 bits by 32 or more would be undefined.
    if (log_groups >= 32) return false;
    geometry.groups_per_flex = uint32_t{1} << log_groups;
  }
  return true;
}

}  // namespace

uint64_t Geometry::GroupSize(uint32_t group) const {
  // `group` must be below group_count, or the subtraction wraps.
  return std::min<uint64_t>(blocks_per_group, block_count - GroupStart(group));
}

bool Geometry::HasSuperblockCopy(uint32_t group) const {
  if (groups_with_copy) {
    return group == 0 || std::ranges::count(*groups_with_copy, group) > 0;
  }
  return !sparse_copies || group <= 1 ||
         std::ranges::any_of(kCopyBases, [&](uint32_t base) { return IsPowerOf(base, group); });
}

GroupHead Geometry::Head(uint32_t group) const {
  const bool has_copy = HasSuperblockCopy(group);
  if (group < FirstMetaGroup()) return {has_copy, has_copy ? descriptor_blocks : 0, 0};
  const uint32_t size = DescriptorsPerBlock();
  // Remainder 1 is the first group of a meta group, 2 the second, 0 the last: with size 64, groups
  // 64, 65 and 127. The sum has 64 bits so that the highest group number does not wrap to 0.
  const bool has_descriptors = (group + uint64_t{1}) % size < 3;
  return {has_copy, has_descriptors ? 1u : 0u, group - group % size};
}

// Counts by formula what Head answers group by group, so the two must change together.
// FirstMetaGroup() is a multiple of `size`, so the groups apart start with a whole meta group. 130
// of them with size 64 have 2 * 3 + 2 = 8 descriptor blocks: the cut-off rest lacks its last
// group.
uint64_t Geometry::CountFixedMetadata() const {
  const uint64_t in_one_piece = std::min<uint64_t>(group_count, FirstMetaGroup());
  const uint32_t size = DescriptorsPerBlock();
  const uint64_t apart = group_count - in_one_piece;
  return first_data_block + uint64_t{group_count} * (InodeTableBlocks() + 2) +
         CountSuperblockCopies(group_count) +
         CountSuperblockCopies(in_one_piece) * descriptor_blocks +
         apart / size * std::min(size, 3u) + std::min<uint64_t>(apart % size, 2);
}

uint64_t Geometry::CountSuperblockCopies(uint64_t groups) const {
  if (groups_with_copy) {
    return 1 + std::ranges::count_if(*groups_with_copy,
                                     [&](uint32_t group) { return group > 0 && group < groups; });
  }
  if (!sparse_copies || groups < 3) return groups;
  // Groups 0 and 1. Powers of different bases never coincide, so nothing is counted twice: 50
  // groups give 3, 9, 27, 5, 25, 7 and 49, in all 9 copies.
  uint64_t count = 2;
  for (const uint32_t base : kCopyBases) {
    for (uint64_t power = base; power < groups; power *= base) ++count;
  }
  return count;
}

std::optional<Geometry> ReadGeometry(const Superblock& superblock) {
  Geometry geometry;
  if (!ReadSizes(superblock, geometry) || !ReadGroups(superblock, geometry) ||
      !ReadLayout(superblock, geometry)) {
    return std::nullopt;
  }
  return geometry;
}

}  // namespace ext
