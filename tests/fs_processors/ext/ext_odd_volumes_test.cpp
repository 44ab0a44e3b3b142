// Volumes that are odd but healthy: what the system's own checker is content with is taken.
#include <gtest/gtest.h>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "tests/fs_processors/ext/ext_images.h"
#include "tests/fs_processors/partition_on_disk.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;

// Files that were to become shorter when the system stopped. The superblock names the first of them
// and each leads to the next.
constexpr const char* kUnfinishedTruncation = R"(
number() { debugfs -R "stat $1" $img 2>/dev/null | sed -n 's/^Inode: \([0-9]*\).*/\1/p'; }
printf 'write tree/sub/big one\nwrite tree/sub/big two\nsif one size 5000\nsif two size 3000\n' |
  debugfs -w -f - $img &&
printf 'sif one dtime @%s\nssv last_orphan %s\n' $(number two) $(number one) |
  debugfs -w -f - $img)";

TEST(ExtOddVolumes, AreCopied) {
  struct Case {
    const char* format;
    const char* change;
  };
  const Case cases[] = {
      // A copy of the superblock is among them.
      {"-t ext2 -b 1024 -g 1024 -O ^sparse_super,^resize_inode",
       "echo 1025 > bad && { e2fsck -fy -l bad $img || [ $? = 1 ]; }"},
      {"-t ext3 -b 1024", "seq 6000 7 6400 > bad && { e2fsck -fy -l bad $img || [ $? = 1 ]; }"},
      {"-t ext4 -b 1024 -O ^metadata_csum", "resize2fs $img 9M && resize2fs $img 12M"},
      {"-t ext3 -b 1024 -J size=1", kUnfinishedTruncation},
      {"-t ext4 -b 1024 -J size=1 -O ^metadata_csum", kUnfinishedTruncation},
      {"-t ext2 -b 4096", "debugfs -w -R 'sif /sub/deep/sparse size 3000000000000' $img"},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(testing::Message() << each.format << " " << each.change);
    ExtImage source(12 * kMiB, each.format);
    ASSERT_TRUE(source.Run(each.change)) << source.output();
    RecordingDisk from(source.path());
    ExtImage copy(20 * kMiB);
    RecordingDisk to(copy.path());
    PartitionInfo target = Place(to);
    CopyPartition(target, Place(from), {.kind = Record(from).kind});
    for (ExtImage* image : {&source, &copy}) {
      EXPECT_TRUE(image->Run("e2fsck -p $img")) << image->output();  // finishes what was begun
      EXPECT_TRUE(image->IsClean()) << image->output();
    }
    const std::string files = "/ /sub /sub/big /sub/deep /hard /many /out /out/file /one /two";
    EXPECT_EQ(copy.Describe(files), source.Describe(files));
  }
}

// As a backup of all other files is mounted.
void LeaveOut(const std::u16string& path, RecordingDisk& disk) {
  struct Chooser : FileFilter {
    explicit Chooser(const std::u16string& left_out) : path(left_out) {}
    Verdict Filter(BackupFileInfo& entry) override {
      return entry.GetEntryPath() == path ? Verdict::kLeaveOut : Verdict::kKeep;
    }
    const std::u16string& path;
  } chooser(path);
  const auto processor = DetectProcessor(Place(disk));
  processor->TraverseFiles(chooser, 0, false);
  FixupPartitionWithExclusions(Place(disk), ForMount(processor->GetKind()),
                               processor->TakeExclusions());
}

TEST(ExtOddVolumes, ASelectionTakesWhatNobodyMinds) {
  struct Case {
    const char* format;
    const char* change;
  };
  const Case cases[] = {
      // Devices and pipes whose inodes were links before.
      {"-t ext2 -b 1024",
       "printf 'mknod dev c 5 1\nsif dev block[5] 0x6b6e696c\n"
       "sif pipe block[0] 0x6b6e696c\n' | debugfs -w -f - $img"},
      // Only the newer names tell a type.
      {"-t ext2 -b 1024 -O ^filetype",
       "tune2fs -O filetype $img && printf 'mkdir new\nln /out/file new/name\n"
       "sif /out/file links_count 2\n' | debugfs -w -f - $img"},
      // One name twice, in two blocks of its folder.
      {"-t ext2 -b 1024 -O ^dir_index",
       "name=$(debugfs -R 'ls -p many' $img | sed -n 4p | cut -d/ -f6) && other=${name%?}X &&"
       "printf \"expand_dir many\\nlink /out/file many/$other\\nsif /out/file links_count 2\\n\" |"
       "debugfs -w -f - $img && LC_ALL=C sed -i \"s/$other/$name/\" $img"},
      {"-t ext2 -b 1024",
       "printf 'ssv free_blocks_count 99999999\\nssv free_inodes_count "
       "99999999\\n' | debugfs -w -f - $img"},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(testing::Message() << each.format << " " << each.change);
    ExtImage image(12 * kMiB, each.format);
    ASSERT_TRUE(image.Run(each.change)) << image.output();
    ASSERT_TRUE(image.IsClean()) << image.output();
    constexpr const char* kKept = "/sub /sub/deep /many /pipe /short";
    const std::string files = image.Describe(kKept);
    RecordingDisk disk(image.path());
    LeaveOut(u"/out", disk);
    EXPECT_TRUE(image.IsClean()) << image.output();
    EXPECT_EQ(image.Describe(kKept), files);
    EXPECT_TRUE(image.Run("debugfs -R 'stat /out' $img 2>&1 | grep 'File not found'"));
  }
}

// Of the files that were to become shorter only the last one is kept.
TEST(ExtOddVolumes, ASelectionKeepsTheEndOfAnUnfinishedTruncation) {
  ExtImage image(12 * kMiB, "-t ext3 -b 1024 -J size=1");
  ASSERT_TRUE(image.Run(kUnfinishedTruncation)) << image.output();
  RecordingDisk disk(image.path());
  LeaveOut(u"/one", disk);
  EXPECT_TRUE(image.Run("e2fsck -p $img")) << image.output();
  EXPECT_TRUE(image.IsClean()) << image.output();
  EXPECT_TRUE(image.Run("debugfs -R 'cat two' $img 2>/dev/null | cmp -n 3000 - tree/sub/big"))
      << image.output();
  EXPECT_TRUE(image.Run("debugfs -R 'stat two' $img | grep 'Size: 3000$'")) << image.output();
}

// What begins a disk may start a system from it. It is copied, and an older file system's goes.
TEST(ExtOddVolumes, TheBootBlockIsTheSources) {
  for (const char* format : {"-t ext2 -b 1024", "-t ext2 -b 4096"}) {
    SCOPED_TRACE(format);
    ExtImage source(12 * kMiB, format);
    ExtImage copy(20 * kMiB);
    ASSERT_TRUE(source.Run("seq 1000 | dd of=$img bs=1024 count=1 conv=notrunc"));
    RecordingDisk from(source.path()), to(copy.path());
    for (const bool is_new : {false, true}) {
      ASSERT_TRUE(copy.Run("mkfs.fat $img"));
      PartitionInfo target = Place(to);
      if (is_new) {
        FormatPartition(target,
                        {.kind = FileSystemKind::kExt2, .cluster_size = Record(from).block_size});
      } else {
        CopyPartition(target, Place(from), {.kind = FileSystemKind::kExt2});
      }
      EXPECT_EQ(to.Read(0, 2), is_new ? std::vector<uint8_t>(1024) : from.Read(0, 2));
      EXPECT_TRUE(copy.Run("blkid -p $img")) << copy.output();
    }
  }
}

// With small blocks the descriptors of so many groups would not fit into one.
TEST(ExtOddVolumes, EndWhereTheirDescriptorsDo) {
  constexpr uint64_t kTiB = uint64_t{1} << 40;
  RecordingDisk disk(4 * kTiB / 512);
  PartitionInfo info = Place(disk);
  FormatPartition(info, {.kind = FileSystemKind::kExt4, .cluster_size = 2});
  EXPECT_EQ(Record(disk).block_count, info.block_count);
  EXPECT_GT(info.block_count, kTiB / 1024);
}

}  // namespace
}  // namespace resizer
