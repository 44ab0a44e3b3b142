/*
 * Copies, shrinks, moves, converts and formats ext file systems, and lets e2fsck and debugfs judge
 * the results. A source is described by its files, and the target must give the same description,
 * wherever the blocks and inodes now lie. Tests with two disks go through Copy or CopyPartition;
 * those that move a partition keep both places on one disk and cut the result out into an image of
 * its own for the tools. Calculated sizes are held against what a copy really accepts or what an
 * analysis finds afterwards.
 */
#include <gtest/gtest.h>

#include "fs_processors/errors.h"
#include "fs_processors/ext/ext_kinds.h"
#include "fs_processors/partition_operation.h"
#include "tests/fs_processors/ext/ext_images.h"
#include "tests/fs_processors/partition_on_disk.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;

// The tests pick formats by index, so the order matters. Small groups give even a small image many
// of them: 12 MiB in blocks of 1 KiB, with 256 to a group, make 48 groups.
constexpr const char* kFormats[] = {
    "-t ext2 -b 1024 -g 1024 -O ^sparse_super,^resize_inode",
    "-t ext2 -b 1024 -g 256 -O meta_bg,^resize_inode",
    "-t ext3 -b 2048 -J size=2",
    "-t ext4 -b 1024 -J size=1 -O ^64bit,^metadata_csum,uninit_bg",
    "-t ext4 -b 4096 -J size=4 -O 64bit,^metadata_csum,uninit_bg",
};

// Keeps the kind that the source has and returns the target's info as the copy filled it in, with
// its label, free blocks and smallest size.
PartitionInfo Copy(RecordingDisk& from, RecordingDisk& to, bool smallest = false) {
  PartitionInfo target = Place(to);
  ResizeParameters parameters;
  parameters.kind = Record(from).kind;
  parameters.smallest_size = smallest;
  CopyPartition(target, Place(from), parameters);
  return target;
}

TEST(ExtCopy, TakesAllFilesToALargerPartition) {
  for (const char* format : kFormats) {
    SCOPED_TRACE(format);
    ExtImage source(12 * kMiB, format);
    RecordingDisk from(source.path());
    // Made by size alone, without a file system, so everything that is found in it later comes
    // from the copy.
    ExtImage copy(40 * kMiB);
    RecordingDisk to(copy.path());
    EXPECT_EQ(Copy(from, to).label, u"test");
    EXPECT_TRUE(from.writes().empty());
    EXPECT_TRUE(copy.IsClean()) << copy.output();
    EXPECT_EQ(copy.Describe(), source.Describe());
  }
}

TEST(ExtCopy, TakesAllFilesToASmallerPartition) {
  ExtImage source(24 * kMiB, kFormats[3]);
  const std::string files = source.Describe();
  RecordingDisk from(source.path());
  for (const bool smallest : {false, true}) {
    ExtImage copy(8 * kMiB);
    RecordingDisk to(copy.path());
    const PartitionInfo target = Copy(from, to, smallest);
    // Fewer than 100 blocks may be free exactly when the smallest size was asked for; otherwise
    // the file system must fill the partition and leave more.
    EXPECT_EQ(target.free_blocks < 100, smallest);
    PartitionInfo found = Place(to);
    AnalyzePartition(found);
    // The copy's own figure must agree with one worked out afresh from what is on the disk.
    EXPECT_EQ(found.smallest_sector_count, target.smallest_sector_count);
    EXPECT_TRUE(copy.IsClean()) << copy.output();
    EXPECT_EQ(copy.Describe(), files);
  }
  // One MiB, or 2048 sectors, is too small for these files, and that must be known before the
  // first write.
  RecordingDisk tiny(kMiB / 512);
  EXPECT_THROW(Copy(from, tiny), ResizeImpossible);
  EXPECT_TRUE(tiny.writes().empty());
}

// Source and target share a part of the drive; what lies around both stays as it is.
TEST(ExtCopy, MovesAPartitionOntoItself) {
  constexpr uint64_t kStart = 10 * kMiB / 512;
  constexpr uint64_t kCount = 12 * kMiB / 512;
  struct Move {
    uint64_t start;
    uint64_t count;
    bool smallest = false;
  };
  // Growing in place, moving down, moving up, and shrinking with a small shift. 5001 sectors is no
  // multiple of the 8 in a block of 4 KiB. The largest target ends at sector 20480 + 49152 = 69632
  // of 81920.
  const Move moves[] = {
      {kStart, 2 * kCount},
      {kStart - 5000, kCount},
      {kStart + 5001, kCount},
      {kStart + 8, kCount, true},
  };
  for (const char* format : {kFormats[0], kFormats[4]}) {
    SCOPED_TRACE(format);
    ExtImage source(12 * kMiB, format);
    const std::string files = source.Describe();
    for (const Move& move : moves) {
      SCOPED_TRACE(testing::Message() << move.start << " " << move.count);
      // A new disk for each move, as the last one has overwritten the source.
      RecordingDisk disk(40 * kMiB / 512);
      disk.Write(kStart, RecordingDisk(source.path()).Read(0, kCount));
      PartitionInfo from = Place(disk);
      from.start_sector = kStart;
      from.sector_count = kCount;
      PartitionInfo to = from;
      to.start_sector = move.start;
      to.sector_count = move.count;
      ResizeParameters parameters;
      parameters.kind = DetectProcessor(from)->GetKind();
      parameters.smallest_size = move.smallest;
      CopyPartition(to, from, parameters);
      // The two ranges overlap in each case, so this guards what lies before, behind and, if there
      // is any, between them.
      EXPECT_TRUE(disk.WroteOnlyWithin({{kStart, kCount}, {move.start, move.count}}));

      // The copy may have lowered the sector count, so the image is cut to what it left there. The
      // tools expect a file system at the start of an image.
      ExtImage moved(to.sector_count * 512);
      RecordingDisk(moved.path()).Write(0, disk.Read(to.start_sector, to.sector_count));
      EXPECT_TRUE(moved.IsClean()) << moved.output();
      EXPECT_EQ(moved.Describe(), files);
    }
  }
}

// Files with inodes behind the target's end, and in more pieces than fit the maps they have.
TEST(ExtCopy, FindsRoomForInodesAndExtents) {
  ExtImage source(16 * kMiB);
  // The 1500 empty files use up inode numbers and are then removed, which leaves numbers that a
  // smaller target does not have. The file d/pieces writes at every second block of 1 KiB, so its
  // 200 blocks cannot be joined, while an inode itself holds only four extents. The last e2fsck
  // decides whether the image is fit for use.
  ASSERT_TRUE(source.Run(
      "mkdir -p tree/d && (cd tree && touch $(seq 1 1500) && seq 2000 > d/last &&"
      "python3 -c \"f = open('d/pieces', 'wb');"
      "[(f.seek(i * 2048), f.write(b'%d' % i)) for i in range(200)]\" &&"
      "head -c 4000000 /dev/zero | tr '\\0' x > d/large) &&"
      "mke2fs -q -F -t ext4 -b 1024 -N 2000 -J size=1 -O ^metadata_csum,uninit_bg -d tree $img &&"
      "seq -f 'rm /%g' 1 1500 | debugfs -w -f - $img 2>&1 | grep -v ^debugfs;"
      "e2fsck -fy $img; e2fsck -fn $img"))
      << source.output();
  const std::string paths = "/d /d/last /d/pieces /d/large";
  // Describe prints the contents of certain paths only, and none of these is among them, so they
  // get a checksum of their own.
  const std::string contents =
      "for path in /d/last /d/pieces /d/large; do echo \"cat $path\"; done |"
      "debugfs -f - $img 2>/dev/null | md5sum";
  source.Run(contents);
  const std::string expected = source.output();
  const std::string files = source.Describe(paths);

  RecordingDisk disk(source.path());
  PartitionInfo from = Place(disk);
  PartitionInfo to = from;
  // The target lies wholly inside the source, from sector 2000 up to 16000 of 32768, so the copy
  // works over its own data.
  to.start_sector = 2000;
  to.sector_count = 14000;
  ResizeParameters parameters;
  parameters.kind = FileSystemKind::kExt4;
  parameters.smallest_size = true;
  CopyPartition(to, from, parameters);
  ExtImage moved(to.sector_count * 512);
  RecordingDisk(moved.path()).Write(0, disk.Read(to.start_sector, to.sector_count));
  // Proves that the case is the one meant: with fewer than 600 inodes, files with higher numbers
  // had to get new ones.
  EXPECT_LT(to.record_count, 600u);
  EXPECT_TRUE(moved.IsClean()) << moved.output();
  EXPECT_EQ(moved.Describe(paths), files);
  moved.Run(contents);
  EXPECT_EQ(moved.output(), expected);
}

// One access fails while inodes get other numbers, before anything of the new file system is there:
// the old one is as it was, and the caller learns that it was written to.
TEST(ExtCopy, AFailureBeforeAMoveLeavesEachInodeOnce) {
  ExtImage source(16 * kMiB);
  ASSERT_TRUE(source.Run(
      "{ seq -f 'write /dev/null %g' 990 && echo 'mkdir d' && "
      "seq -f 'write /dev/null d/%g' 20 && seq -f 'rm %g' 990; } >script &&"
      "mke2fs -q -F -t ext3 -b 1024 -N 2000 -J size=1 $img &&"
      "debugfs -w -f script $img 2>&1 | grep -v ^debugfs; e2fsck -fy $img; e2fsck -fn $img"))
      << source.output();
  const std::vector<uint8_t> contents = RecordingDisk(source.path()).Read(0, 16 * kMiB / 512);
  RecordingDisk disk(source.path());
  constexpr uint64_t kMoved = 21;  // the folder and its files
  // Writes are counted from 0, so this fails the first, the second, the eleventh and the
  // twenty-second, the last of which comes just after as many writes as there are inodes to move.
  for (const uint64_t failing : {uint64_t{0}, uint64_t{1}, kMoved / 2, kMoved}) {
    SCOPED_TRACE(failing);
    // Puts the old file system back, since the case before has written to it.
    disk.Write(0, contents);
    disk.Fail(Fdisk::IoOperation::kWrite, failing);
    PartitionInfo target = Place(disk);
    target.sector_count /= 2;
    bool modified = false;
    EXPECT_THROW(
        CopyPartition(target, Place(disk), {.kind = FileSystemKind::kExt3, .smallest_size = true},
                      kAllFiles, &modified),
        WriteError);
    // True even if the very first write fails, because a failed write may still have reached the
    // disk.
    EXPECT_TRUE(modified);
    EXPECT_TRUE(source.IsClean()) << source.output();
  }
}

// What is calculated is the smallest size that a copy accepts, however large the files are.
TEST(ExtCopy, CalculatesTheSmallestSize) {
  for (const char* format : {kFormats[0], kFormats[3], kFormats[4]}) {
    SCOPED_TRACE(format);
    ExtImage source(60 * kMiB, format);
    // e2fsck ends with 1 when it has corrected something, which is as good as 0 here.
    ASSERT_TRUE(
        source.Run("yes | head -c 30M > large && debugfs -w -R 'write large large' $img &&"
                   "{ e2fsck -fy $img || [ $? = 1 ]; }"))
        << source.output();
    RecordingDisk from(source.path());
    PartitionInfo figures = Place(from);
    // The calculation works from the figures that the analysis fills in, so this has to come
    // first.
    AnalyzePartition(figures);
    PartitionInfo smallest;
    smallest.sector_size = 512;
    smallest.sector_count = figures.sector_count;
    CalculateTargetParameters(smallest, figures, {.kind = figures.kind, .smallest_size = true});

    // Exactly as long as calculated, so an estimate that is too low makes the copy throw.
    ExtImage copy(smallest.file_system_sectors * 512);
    RecordingDisk to(copy.path());
    Copy(from, to);
    EXPECT_TRUE(copy.IsClean()) << copy.output();
    EXPECT_EQ(copy.Describe(), source.Describe());
    // One block less must be refused, or the calculated size was not the smallest.
    RecordingDisk smaller(SectorCount(to) - smallest.block_size);
    EXPECT_THROW(Copy(from, smaller), ResizeImpossible);
  }
}

// Without a drive, nobody knows yet by how many sectors the target's start will have to move.
TEST(ExtCopy, CalculatesRoomForAnyStart) {
  ExtImage source(12 * kMiB, kFormats[4]);
  RecordingDisk disk(source.path());
  PartitionInfo from = Place(disk);
  AnalyzePartition(from);
  ResizeParameters parameters;
  parameters.kind = FileSystemKind::kExt4;
  parameters.smallest_size = true;
  PartitionInfo target;
  target.sector_size = 512;
  target.sector_count = from.sector_count;
  CalculateTargetParameters(target, from, parameters);
  // A block of 4 KiB has 8 sectors, so up to 7 may be lost before the first block boundary: 100
  // blocks ask for 807 sectors.
  EXPECT_EQ(target.file_system_sectors, target.block_count * 8 + 7);
  // Not even one block fits in 7 sectors.
  target.sector_count = 7;
  EXPECT_THROW(CalculateTargetParameters(target, from, parameters), FormatImpossible);
}

TEST(ExtCopy, BecomesAnotherKind) {
  struct Case {
    const char* format;
    FileSystemKind kind;
    bool possible;
    bool without_extents = false;
  };
  // Files that are mapped by extents can go neither to ext3 nor to an ext4 without extents. Files
  // without them can become ext4 either way.
  const Case cases[] = {
      {kFormats[0], FileSystemKind::kExt4, true},
      {kFormats[0], FileSystemKind::kExt4, true, true},
      {kFormats[2], FileSystemKind::kExt4, true, true},
      {kFormats[1], FileSystemKind::kExt3, true},
      {kFormats[2], FileSystemKind::kExt2, true},
      {kFormats[4], FileSystemKind::kExt3, false},
      {kFormats[4], FileSystemKind::kExt4, false, true},  // its files have some
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(testing::Message() << each.format << " " << static_cast<int>(each.kind));
    ExtImage source(12 * kMiB, each.format);
    RecordingDisk from(source.path());
    ExtImage copy(24 * kMiB);
    RecordingDisk to(copy.path());
    PartitionInfo target = Place(to);
    ResizeParameters parameters;
    parameters.kind = each.kind;
    // The mask names features that the target has to do without.
    if (each.without_extents) parameters.ext_feature_mask = ext_features::kExtents;
    if (!each.possible) {
      EXPECT_THROW(CopyPartition(target, Place(from), parameters), ResizeImpossible);
      // The refusal has to come before the target is touched.
      EXPECT_TRUE(to.writes().empty());
      continue;
    }
    CopyPartition(target, Place(from), parameters);
    EXPECT_TRUE(copy.IsClean()) << copy.output();
    EXPECT_EQ(copy.Describe(), source.Describe());
    EXPECT_EQ(Record(to).kind, each.kind);
    const bool has_extents = Record(to).feature_flags & ext_features::kExtents;
    // Only ext4 gets extents, and only if they were not masked out.
    EXPECT_EQ(has_extents, each.kind == FileSystemKind::kExt4 && !each.without_extents);
  }
}

TEST(ExtCopy, MakesNewFileSystems) {
  for (const FileSystemKind kind :
       {FileSystemKind::kExt2, FileSystemKind::kExt3, FileSystemKind::kExt4}) {
    // Three sizes from a few block groups to many, for each kind.
    for (const uint64_t size : {9 * kMiB, 100 * kMiB, 3000 * kMiB}) {
      SCOPED_TRACE(testing::Message() << static_cast<int>(kind) << " " << size);
      ExtImage image(size);
      RecordingDisk disk(image.path());
      PartitionInfo info = Place(disk);
      ResizeParameters parameters;
      parameters.kind = kind;
      parameters.set_label = true;
      parameters.label = u"new";
      FormatPartition(info, parameters);
      EXPECT_TRUE(image.IsClean()) << image.output();
      // Starts from a new info, so the figures below are read from the disk and not carried over
      // from formatting.
      PartitionInfo found = Place(disk);
      AnalyzePartition(found);
      EXPECT_EQ(found.kind, kind);
      EXPECT_EQ(found.smallest_sector_count, info.smallest_sector_count);
      EXPECT_EQ(found.label, u"new");
      EXPECT_EQ(found.free_blocks, info.free_blocks);
    }
  }
}

}  // namespace
}  // namespace resizer
