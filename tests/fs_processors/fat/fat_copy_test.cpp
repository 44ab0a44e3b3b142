/*
 * Copies, moves and formats FAT volumes and lets fsck.fat and mtools decide whether the result is
 * sound and holds the same files. Source images are filled once, with listing and checksums taken
 * then, and later compared with those of the target. Tables of cases vary the kind, the size, the
 * cluster size and the sector size. Further tests move a partition over itself within one drive,
 * make writes fail, and cover bad clusters and a full root directory.
 */
#include <gtest/gtest.h>

#include <map>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "kernel/bytes.h"
#include "tests/fs_processors/fat/fat_image.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;

constexpr uint64_t kMiB = 1 << 20;
constexpr auto k16 = FileSystemKind::kFat16;
constexpr auto k32 = FileSystemKind::kFat32;

// Images that tests only read are made once.
struct FilledImage : FatImage {
  // The files hold random bytes, so two images never have the same checksums. The listing and the
  // checksums therefore have to come from this very image, after it was filled and before anyone
  // uses it.
  FilledImage(const std::string& format, uint64_t size) : FatImage(size) {
    Make("-n SOURCE " + format);
    Fill();
    list = List();
    contents = Contents();
  }
  std::string list;
  std::string contents;
};

// Builds the image on the first call for a format and size and returns the same one afterwards.
// Elements of a std::map stay where they are, so references remain valid when more images are
// added. A caller that writes to an image spoils it for every later test.
FilledImage& Filled(const std::string& format, uint64_t size) {
  static std::map<std::pair<std::string, uint64_t>, FilledImage> images;
  return images.try_emplace({format, size}, format, size).first->second;
}

struct Case {
  const char* format;
  uint64_t size;
  FileSystemKind to;
  uint64_t to_size;
  // In sectors, not bytes: 2 with sectors of 4096 bytes means clusters of 8 KiB. Rows that leave
  // it at 0 ask for no particular size.
  uint32_t cluster_size = 0;
  uint32_t sector_size = 512;
};

std::ostream& operator<<(std::ostream& stream, const Case& each) {
  return stream << each.format << " to " << static_cast<int>(each.to) << ", clusters of "
                << each.cluster_size;
}

// The cluster size has to suit the kind at the target size. 40 MiB in clusters of one 512-byte
// sector gives about 80000 clusters, enough for the 65525 FAT32 needs, and 40 MiB in clusters of
// 16 sectors gives about 5100, still above the 4084 that FAT12 can have. The second row turns
// 12-bit entries into 16-bit ones, as 3 MiB holds about 6000 such clusters.
constexpr Case kCopies[] = {
    {"-F 12", 4 * kMiB, k16, 4 * kMiB},
    {"-F 12 -s 8 -f 1", 4 * kMiB, k16, 3 * kMiB, 1},
    {"-F 16 -s 1", 16 * kMiB, k16, 16 * kMiB, 1},
    {"-F 16 -s 1", 16 * kMiB, k16, 40 * kMiB, 16},
    {"-F 16 -s 16", 80 * kMiB, k16, 16 * kMiB, 1},
    {"-F 16 -s 4", 40 * kMiB, k32, 40 * kMiB, 1},
    {"-F 32 -s 1", 40 * kMiB, k16, 20 * kMiB, 4},
    {"-F 32 -s 1", 40 * kMiB, k32, 80 * kMiB, 1},
    {"-F 32 -s 1", 40 * kMiB, k32, 300 * kMiB, 8},
    {"-F 32 -s 8", 300 * kMiB, k32, 40 * kMiB, 1},
    {"-F 16 -S 4096 -s 4", 80 * kMiB, k16, 80 * kMiB, 1, 4096},
    {"-F 32 -S 4096 -s 1", 300 * kMiB, k32, 600 * kMiB, 2, 4096},
};

// Each row is checked three ways: by the outside tools, by a new analysis of the target, and by a
// calculation that sees only the figures of the source.
TEST(FatCopy, KeepsEveryFileWhateverTheTarget) {
  for (const Case& each : kCopies) {
    SCOPED_TRACE(each);
    FatImage to(each.to_size);
    FilledImage& from = Filled(each.format, each.size);
    RecordingDisk source(from.path(), each.sector_size), target(to.path(), each.sector_size);
    PartitionInfo info = Place(target);
    const ResizeParameters parameters{.kind = each.to, .cluster_size = each.cluster_size};
    CopyPartition(info, Place(source), parameters);

    EXPECT_TRUE(source.writes().empty());
    to.ExpectSound();
    EXPECT_EQ(to.List(), from.list);
    EXPECT_EQ(to.Contents(), from.contents);
    EXPECT_EQ(info.label, u"SOURCE");
    PartitionInfo found = Place(target);
    AnalyzePartition(found);
    // The copy reports its free clusters without a new analysis, so its own count must equal what
    // is really on the disk.
    EXPECT_EQ(found.free_blocks, info.free_blocks);
    EXPECT_EQ(found.analysis_flags, 0u);
    EXPECT_EQ(found.volume_identifier, info.volume_identifier);

    // The figures alone give the same layout.
    PartitionInfo figures = Place(source);
    AnalyzePartition(figures);
    PartitionInfo calculated = Place(target);
    // Uses counts from the analysis instead of the files themselves. Free clusters and the start
    // of the data must still come out as in the real copy, or a size promised beforehand would not
    // hold.
    CalculateTargetParameters(calculated, figures, parameters);
    EXPECT_EQ(calculated.free_blocks, info.free_blocks);
    EXPECT_EQ(GetFatDataStart(calculated), GetFatDataStart(info));
  }
}

struct Move {
  const char* format;
  uint64_t start, size;  // in sectors
  FileSystemKind to;
  uint64_t to_start, to_size;
  uint32_t cluster_size;
};

std::ostream& operator<<(std::ostream& stream, const Move& each) {
  return stream << each.format << " from " << each.start << " to " << each.to_start
                << ", clusters of " << each.cluster_size;
}

// Source and target overlap in each row, so the order of reads and writes matters: data must be
// read before its place is overwritten, whether the move goes up, as from 2048 to 3000, or down,
// as from 3000 to 100. No row reaches beyond the 100000 sectors of the drive; the furthest ends at
// 331 + 80000 = 80331.
constexpr Move kMoves[] = {
    {"-F 16 -s 4", 2048, 32768, k16, 2048, 65536, 4},  // grows
    {"-F 16 -s 4", 2048, 32768, k16, 2048, 20000, 4},  // shrinks
    {"-F 16 -s 4", 2048, 32768, k16, 2049, 32768, 4},  // by a part of a cluster
    {"-F 16 -s 4", 2049, 32768, k16, 2048, 32768, 4},
    {"-F 16 -s 4", 2048, 32768, k16, 3000, 32768, 4},
    {"-F 16 -s 4", 3000, 32768, k16, 100, 32768, 4},
    {"-F 16 -s 4", 2048, 32768, k16, 2048, 32768, 1},   // clusters shrink
    {"-F 16 -s 4", 2048, 32768, k16, 2048, 32768, 32},  // and grow
    {"-F 16 -s 4", 2048, 32768, k16, 2053, 32768, 16},
    {"-F 16 -s 4", 2048, 32768, k16, 1000, 32768, 16},
    {"-F 16 -s 4", 64, 32768, k32, 64, 80000, 1},
    {"-F 32 -s 1", 100, 80000, k16, 0, 60000, 2},
    {"-F 32 -s 1", 100, 80000, k32, 331, 80000, 1},
};

TEST(FatCopy, MovesWithinOneDrive) {
  constexpr uint64_t kSectors = 100000;
  for (const Move& each : kMoves) {
    SCOPED_TRACE(each);
    FatImage to(each.to_size * 512);
    FilledImage& from = Filled(each.format, each.size * 512);
    RecordingDisk disk(kSectors), source(from.path()), target(to.path());
    // Sets the whole source volume down at its start sector. The disks `source` and `target` only
    // carry sectors between image files and the drive on which the move takes place.
    disk.Write(each.start, source.Read(0, each.size));
    PartitionInfo place = Place(disk);
    place.start_sector = each.start;
    place.sector_count = each.size;
    PartitionInfo info = Place(disk);
    info.start_sector = each.to_start;
    info.sector_count = each.to_size;
    bool modified = false;
    CopyPartition(info, place, {.kind = each.to, .cluster_size = each.cluster_size}, kAllFiles,
                  &modified);
    // The flag is for failures, so it stays false after a success although the source has been
    // overwritten.
    EXPECT_FALSE(modified);
    EXPECT_TRUE(disk.WroteOnlyWithin({{each.to_start, each.to_size}}));
    // The tools expect a file system at the start of the file, so the moved partition is cut out
    // into an image of its own size.
    target.Write(0, disk.Read(each.to_start, each.to_size));
    to.ExpectSound();
    EXPECT_EQ(to.List(), from.list);
    EXPECT_EQ(to.Contents(), from.contents);
  }
}

// First the target lies directly behind the source, which must survive any failure. Then it
// overlaps the source, where `modified` must tell whether the source is still whole.
TEST(FatCopy, FailuresLeaveTheSourceAloneOrSayWhatTheyDid) {
  constexpr uint64_t kSectors = 32768;
  FilledImage& from = Filled("-F 16 -s 4", kSectors * 512);
  const std::vector<uint8_t> original = RecordingDisk(from.path()).Read(0, kSectors);
  for (const uint64_t failing : {0, 1, 5}) {
    SCOPED_TRACE(failing);
    RecordingDisk disk(3 * kSectors);
    disk.Write(0, original);
    PartitionInfo source = Place(disk);
    source.sector_count = kSectors;
    PartitionInfo target = source;
    bool modified = false;
    target.start_sector = kSectors;
    // The number is how many writes still succeed, so 0 makes the very first one fail.
    disk.Fail(Fdisk::IoOperation::kWrite, failing);
    EXPECT_THROW(CopyPartition(target, source, {.kind = k16}, kAllFiles, &modified), WriteError);
    EXPECT_FALSE(modified);
    EXPECT_EQ(disk.Read(0, kSectors), original);

    target.start_sector = 100;  // onto itself
    // The failure is set up again for the second copy. Its source is still the original, as the
    // first attempt left it unchanged.
    disk.Fail(Fdisk::IoOperation::kWrite, failing);
    EXPECT_THROW(CopyPartition(target, source, {.kind = k16}, kAllFiles, &modified), WriteError);
    // If the first write fails, nothing on the disk has changed and the source is intact. After
    // one or five successful writes into the overlap it has to count as modified.
    EXPECT_EQ(modified, failing > 0);
  }

  // What does not fit is refused before anything is written.
  FatImage small(100 << 10);
  // The target has 100 KiB, while the larger files alone come to 83325 + 50000 + 40000 = 173325
  // bytes.
  RecordingDisk source(from.path()), target(small.path());
  PartitionInfo info = Place(target);
  EXPECT_THROW(CopyPartition(info, Place(source), {.kind = k16}), ResizeImpossible);
  EXPECT_TRUE(target.writes().empty());
}

TEST(FatCopy, BadClustersStayBad) {
  constexpr uint64_t kSectors = 32768;
  FilledImage& from = Filled("-F 16 -s 4", kSectors * 512);
  FatImage image(2 * kSectors * 512);
  RecordingDisk disk(image.path());
  disk.Write(0, RecordingDisk(from.path()).Read(0, kSectors));
  PartitionInfo source = Place(disk);
  source.sector_count = kSectors;
  // Reading the boot sector is needed first, because the place and length of the table are not
  // known from the placed partition alone.
  const PartitionInfo info = DetectProcessor(source)->GetInfo();
  std::vector<uint8_t> table = disk.Read(info.fat.reserved_sectors, info.fat.sectors_per_fat);
  // Entries take 2 bytes, so cluster 5000 is at byte 10000 of the table. The volume has about 8000
  // clusters and the files fill only some of the first, so this one is free.
  StoreLe<uint16_t>(&table[2 * 5000], 0xfff7);
  disk.Write(info.fat.reserved_sectors, table);
  // The second copy gets the same bytes, otherwise the copies would differ and the test would be
  // about that instead.
  disk.Write(info.fat.reserved_sectors + info.fat.sectors_per_fat, table);

  // Covers the whole image and starts where the source does, so the partition doubles in place.
  // The table grows with it, which moves the clusters, and the bad place has to be found again
  // under its new number.
  PartitionInfo target = Place(disk);
  disk.ForgetWrites();
  CopyPartition(target, source, {.kind = k16, .cluster_size = 4});
  EXPECT_EQ(target.bad_blocks, 1u);
  image.ExpectSound();
  EXPECT_EQ(image.Contents(), from.contents);
}

// It has no room for a label, which counts as an entry nevertheless.
TEST(FatCopy, TakesAFullRootDirectory) {
  FatImage from(4 * kMiB), to(4 * kMiB);
  // 16 entries of 32 bytes fill exactly one sector, and the names 1 to 16 are short enough to take
  // one entry each.
  from.Make("-r 16");
  ASSERT_TRUE(from.Run("for i in $(seq 16); do echo $i > $i && mcopy -i $img $i ::; done"))
      << from.output();
  RecordingDisk source(from.path()), target(to.path());
  PartitionInfo figures = Place(source);
  AnalyzePartition(figures);
  PartitionInfo calculated = Place(target);
  CalculateTargetParameters(calculated, figures, {.kind = k16});
  PartitionInfo info = Place(target);
  CopyPartition(info, Place(source), {.kind = k16});
  // The calculation knows only numbers of entries while the copy sees the directory itself; both
  // must arrive at the same size for the root directory.
  EXPECT_EQ(info.free_blocks, calculated.free_blocks);
  to.ExpectSound();
  EXPECT_EQ(to.Contents(), from.Contents());
}

TEST(FatCopy, FormatsWhatSystemsTakeForSound) {
  struct Format {
    FileSystemKind kind;
    uint64_t size;
    uint32_t sector_size = 512;
    ResizeParameters parameters{};
  };
  const Format formats[] = {
      {k16, 1440 << 10},
      {k16, 16 * kMiB},
      {k16, 200 * kMiB, 4096},
      {k32, 64 * kMiB},
      {k32, 1024 * kMiB},
      {k32, 40 * kMiB, 512, {.allow_small_fat32 = true}},
      {k32, 64 * kMiB, 512, {.smallest_size = true}},
      {k16, 16 * kMiB, 512, {.reserved_sectors = 7, .fat_count = 1, .root_directory_sectors = 3}},
      {k32, 64 * kMiB, 512, {.reserved_sectors = 9, .fat_count = 1}},
  };
  // Taken by value, as the kind and the label are filled in for each round while the table stays
  // constant.
  for (Format format : formats) {
    SCOPED_TRACE(format.size);
    FatImage image(format.size);
    RecordingDisk disk(image.path(), format.sector_size);
    format.parameters.kind = format.kind;
    format.parameters.set_label = true;
    format.parameters.label = u"NEW";
    PartitionInfo info = Place(disk);
    FormatPartition(info, format.parameters);
    image.ExpectSound();
    // Three sectors and their copy belong to the boot program.
    for (const uint64_t sector : {0, 1, 2, 6, 7, 8}) {
      // Only FAT32 has these extra boot sectors. The row with 9 reserved sectors is just long
      // enough for them, since the copy starts at 6 and ends with 8.
      if (format.kind != k32) break;
      EXPECT_EQ(LoadLe<uint16_t>(&disk.Read(sector, 1)[510]), 0xaa55) << sector;
    }
    if (format.parameters.allow_small_fat32) continue;  // mtools takes it for FAT16
    EXPECT_TRUE(image.Run("MTOOLS_SKIP_CHECK=1 mlabel -s -i $img ::")) << image.output();
    EXPECT_NE(image.output().find("NEW"), std::string::npos) << image.output();
    // The volume made with smallest_size is left empty and only checked again.
    if (!format.parameters.smallest_size) image.Fill();
    image.ExpectSound();
  }
}

}  // namespace
}  // namespace resizer
