/*
 * Stores values in group descriptors and reads them back, with a geometry chosen so that they
 * outgrow the lower halves of their fields. Set must refuse what the geometry or the features do
 * not allow, and Get a group that does not exist.
 */
#include "fs_processors/ext_group_descriptors.h"

#include <gtest/gtest.h>

#include "fs_processors/errors.h"

namespace ext {
namespace {

TEST(GroupDescriptors, ChecksWhatIsSet) {
  Geometry geometry;
  geometry.block_size = 1024;
  geometry.block_count = uint64_t{1} << 33;
  geometry.group_count = 20;
  // More than 65535, so counts up to this need more than 16 bits.
  geometry.blocks_per_group = geometry.inodes_per_group = 80000;
  geometry.descriptor_size = 64;
  geometry.descriptor_blocks = 2;
  Superblock superblock;
  superblock::kReadOnlyFeatures.Set(superblock.bytes.data(), kDescriptorChecksums.bit);

  resizer::GroupDescriptors descriptors(superblock, geometry);
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    descriptors.Set(group, descriptor::kBlockBitmap, 3);
    descriptors.Set(group, descriptor::kInodeBitmap, 4);
    descriptors.Set(group, descriptor::kInodeTable, 5);
  }
  descriptors.Set(19, descriptor::kInodeTable, 0x123456789);
  descriptors.Set(19, descriptor::kFreeBlocks, 80000);
  descriptors.Set(19, descriptor::kUnusedInodes, 70000);
  EXPECT_EQ(descriptors.Get(19, descriptor::kInodeTable), 0x123456789u);
  EXPECT_EQ(descriptors.Get(19, descriptor::kFreeBlocks), 80000u);
  EXPECT_EQ(descriptors.Get(19, descriptor::kUnusedInodes), 70000u);
  EXPECT_NO_THROW(descriptors.Verify());

  // Blocks are numbered from 0, so the block count is the first number outside.
  EXPECT_THROW(descriptors.Set(3, descriptor::kBlockBitmap, geometry.block_count), Common::Error);
  EXPECT_THROW(descriptors.Set(3, descriptor::kFreeInodes, 80001), Common::Error);
  // The 20 groups are numbered 0 to 19.
  EXPECT_THROW(descriptors.Get(20, descriptor::kFreeInodes), resizer::CorruptGroupDescriptor);

  // Without the checksum feature, even one unused inode is refused.
  descriptors = resizer::GroupDescriptors({}, geometry);
  EXPECT_THROW(descriptors.Set(3, descriptor::kUnusedInodes, 1), Common::Error);
}

}  // namespace
}  // namespace ext
