/*
 * Checks the ext accessors and calculations against independent results. The inode test lets
 * mke2fs and debugfs build an image, finds the raw record through debugfs's own output and decodes
 * it with the field accessors. The other two work in memory: one compares a count of metadata with
 * a plain sum over the groups, the other builds extent lists and looks at merging, refusal and
 * lookup.
 */
#include <gtest/gtest.h>

#include <random>

#include "fs_formats/ext/extent_list.h"
#include "fs_formats/ext/geometry.h"
#include "fs_formats/ext/inode.h"
#include "fs_formats/ext/inode_time.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/recording_disk.h"

namespace ext {
namespace {

TEST(ExtFormat, InodeFields) {
  fixtures::DiskImage image(4 << 20);
  // 70000 and 80000 need more than 16 bits, and the size and block count more than 32, so an
  // accessor that drops the high part of a split field fails. The imap command has to run last,
  // because the parsing below takes the last block number and the last hexadecimal number of the
  // output.
  ASSERT_TRUE(
      image.Run("mke2fs -q -t ext4 -b 1024 -I 256 -O 64bit,^metadata_csum,uninit_bg $img &&"
                "touch file && printf 'write file file\n"
                "sif file mode 0100640\nsif file uid 70000\nsif file gid 80000\n"
                "sif file size 0x123456789\nsif file links_count 7\nsif file blocks 0x3456789a\n"
                "sif file blocks_hi 0x12\nsif file flags 0xc0000\nsif file file_acl 0x123456789ab\n"
                "sif file dtime @1000\nsif file atime @2000\nsif file mtime @3000\n"
                "sif file crtime @4000\n' | debugfs -w -f - $img && debugfs -R 'imap file' $img"))
      << image.output();
  // "... located at block 41, offset 0x0b00"
  const std::string& text = image.output();
  const uint64_t block = std::stoull(text.substr(text.rfind("block ") + 6));
  const uint64_t offset = std::stoull(text.substr(text.rfind("0x")), nullptr, 16);
  // Blocks have 1024 bytes and sectors 512, so block 41 would begin at sector 82 and fill two
  // sectors.
  const std::vector<uint8_t> table = fixtures::RecordingDisk(image.path()).Read(block * 2, 2);
  const uint8_t* record = &table[offset];

  EXPECT_EQ(inode::kMode.Get(record), inode::kRegularFile | 0640);
  EXPECT_EQ(inode::kUid.Get(record), 70000u);
  EXPECT_EQ(inode::kGid.Get(record), 80000u);
  EXPECT_EQ(inode::kFileSize.Get(record), 0x123456789u);
  EXPECT_EQ(inode::kFileSize.Get(record, false), 0x23456789u);
  EXPECT_EQ(inode::kLinkCount.Get(record), 7);
  EXPECT_EQ(inode::kBlockCount.Get(record), 0x123456789au);
  EXPECT_EQ(inode::kFlags.Get(record), inode::kHugeFile | inode::kHasExtents);
  EXPECT_EQ(inode::kAttributeBlock.Get(record), 0x123456789abu);
  EXPECT_EQ(inode::kDeletionTime.Get(record), 1000u);
  EXPECT_EQ(kAccessed.seconds.Get(record), 2000u);
  EXPECT_EQ(kModified.seconds.Get(record), 3000u);
  EXPECT_EQ(kCreated.seconds.Get(record), 4000u);
  EXPECT_EQ(inode::kExtraSize.Get(record), 32);
}

TEST(ExtFormat, CountsMetadataOfAllGroups) {
  std::mt19937 random(5);
  for (int round = 0; round < 2000; ++round) {
    Geometry geometry;
    geometry.block_size = 1024;
    geometry.first_data_block = 1;
    geometry.descriptor_size = 32 << random() % 6;
    geometry.group_count = 1 + random() % 400;
    geometry.inode_size = 128;
    geometry.inodes_per_group = 80;
    geometry.sparse_copies = random() % 4 != 0;
    geometry.descriptor_blocks = (geometry.group_count - 1) / geometry.DescriptorsPerBlock() + 1;
    // In about half of the rounds the descriptor blocks are fewer than the groups need, down to
    // none.
    if (random() % 2) geometry.descriptor_blocks = random() % (geometry.descriptor_blocks + 1);
    uint64_t expected = 1;
    for (uint32_t group = 0; group < geometry.group_count; ++group) {
      // 80 inodes of 128 bytes fill 10 blocks, and each group has 2 bitmap blocks. The sum starts
      // at 1 for the block in front of first_data_block.
      expected += geometry.Head(group).BlockCount() + 10 + 2;
    }
    ASSERT_EQ(geometry.CountFixedMetadata(), expected) << round;
  }
}

TEST(ExtentList, KeepsRunsSorted) {
  ExtentList list;
  for (uint64_t i = 10; i < 20; ++i) EXPECT_TRUE(list.Append(i, 90 + i));
  EXPECT_TRUE(list.Append(20, 0));  // a hole
  EXPECT_TRUE(list.Append(21, 300));
  EXPECT_TRUE(list.Insert({.logical = 30, .physical = 400, .length = 5, .unwritten = true}));
  EXPECT_TRUE(list.Append(35, 405));  // not a part of the unwritten one
  EXPECT_TRUE(list.Insert({.logical = 2, .physical = 50, .length = 8}));
  // The ten single blocks have become one run, and the hole at 20 has left no extent. Blocks 2 to
  // 9 touch the next run logically, but 58 is not 100 physically, so they stay apart.
  EXPECT_EQ(list.extents(), (std::vector<Extent>{{2, 50, 8, false},
                                                 {10, 100, 10, false},
                                                 {21, 300, 1, false},
                                                 {30, 400, 5, true},
                                                 {35, 405, 1, false}}));
  EXPECT_EQ(list.mapped_blocks(), 25u);
  EXPECT_EQ(list.logical_length(), 36u);

  // The first three overlap existing runs at 9, 2 and 21; then come an empty extent and two whose
  // logical or physical end overflows.
  for (const Extent& refused :
       {Extent{9, 1, 1, false}, Extent{0, 1, 3, false}, Extent{20, 1, 2, false},
        Extent{50, 1, 0, false}, Extent{~uint64_t{0}, 1, 2, false},
        Extent{50, ~uint64_t{0}, 2, false}}) {
    EXPECT_FALSE(list.Insert(refused));
  }
  EXPECT_FALSE(list.Append(12, 1));
  EXPECT_EQ(list.extents().size(), 5u);

  EXPECT_EQ(list.MapBlock(19), 109u);
  // A hole inside the list maps to 0, while a block behind the last extent has no mapping at all.
  EXPECT_EQ(list.MapBlock(20), 0u);
  EXPECT_EQ(list.MapBlock(36), std::nullopt);
  // Block 22 lies in a gap, so the search gives the next extent.
  EXPECT_EQ(list.FindExtent(22)->logical, 30u);
  EXPECT_EQ(list.FindExtent(36), nullptr);

  // Zeros are holes: 8 and 9 are neighbors on the disk, but the hole at index 3 parts them.
  const uint64_t blocks[] = {0, 7, 8, 0, 9};
  EXPECT_EQ(ExtentList::FromBlockArray(blocks).extents(),
            (std::vector<Extent>{{1, 7, 2, false}, {4, 9, 1, false}}));
}

}  // namespace
}  // namespace ext
