/*
 * Exercises the operations on whole partitions: fixing up, copying, formatting, labelling, and
 * detecting the file system. The partitions are ranges of a RecordingDisk, mostly described by
 * Partition, and usually lie away from the ends of the disk so that a stray write shows. The disk
 * also lets chosen writes or commits fail, which shows whether an operation passes the failure on
 * to its caller. Contents set up through Write do not count among the recorded writes.
 */
#include "fs_processors/partition_operation.h"

#include <gtest/gtest.h>

#include <cstring>
#include <functional>
#include <random>

#include "fs_processors/errors.h"
#include "fs_processors/processor_factory.h"
#include "kernel/bytes.h"
#include "tests/fixtures/recording_disk.h"

namespace resizer {
namespace {

using Fdisk::IoOperation;
using fixtures::RecordingDisk;

// Blocks are counted in sectors here: with a size of 1 the block count equals the sector count,
// and the file system fills the partition.
PartitionInfo Partition(RecordingDisk& disk, uint64_t start, uint64_t count,
                        FileSystemKind kind = FileSystemKind::kNone) {
  PartitionInfo info;
  info.drive = &disk;
  info.sector_size = disk.GetSectorSize();
  info.start_sector = start;
  info.sector_count = count;
  info.file_system_sectors = count;
  info.kind = kind;
  info.block_size = 1;
  info.block_count = count;
  return info;
}

// The size is also the seed, so the same size gives the same bytes in each run.
std::vector<uint8_t> RandomBytes(size_t size) {
  std::mt19937 random(size);
  std::vector<uint8_t> bytes(size);
  for (uint8_t& byte : bytes) byte = random();
  return bytes;
}

// The filler 0x11 is neither zero nor a geometry in use, so a byte changed by mistake shows when
// whole sectors are compared.
std::vector<uint8_t> BootSector() {
  std::vector<uint8_t> sector(512, 0x11);
  sector[0] = 0xeb;
  StoreLe<uint16_t>(&sector[510], 0xaa55);
  return sector;
}

TEST(FixupPartition, RawPartitionKeepsBootSectorsRight) {
  RecordingDisk disk(4000);
  disk.Write(1000, BootSector());
  disk.Write(2000, BootSector());
  PartitionInfo info = Partition(disk, 1000, 2000, FileSystemKind::kNtfs);
  // The position counts from the start of the disk, not of the partition: sector 2000 is the one
  // that gets written below.
  info.boot_record_positions[0] = 2000;
  ResizeParameters parameters;  // of kind kNone: the file system is not looked at
  parameters.keep_geometry = true;
  FixupPartition(info, parameters);
  EXPECT_TRUE(disk.writes().empty());

  parameters.keep_geometry = false;
  parameters.hidden_sector_base = 990;
  FixupPartition(info, parameters);
  EXPECT_EQ(disk.writes(), (std::vector<fixtures::SectorRange>{{1000, 1}, {2000, 1}}));
  std::vector<uint8_t> expected = BootSector();
  StoreLe<uint32_t>(&expected[24], 16 << 16 | 63);
  // The first sector gets its distance from the base, 1000 - 990 = 10. The second gets 1000, which
  // is 2000 - 1000, its distance from the partition's start, and not 2000 - 990 = 1010.
  StoreLe<uint32_t>(&expected[28], 10);
  EXPECT_EQ(disk.Read(1000, 1), expected);
  StoreLe<uint32_t>(&expected[28], 1000);
  EXPECT_EQ(disk.Read(2000, 1), expected);

  disk.ForgetWrites();
  // Both sectors still look like boot sectors and new geometry is still asked for, yet with this
  // kind they must stay alone.
  info.kind = FileSystemKind::kExt4;
  FixupPartition(info, parameters);
  EXPECT_TRUE(disk.writes().empty());
}

// Records come out of archives. Whatever they say, nothing outside the partition is written.
TEST(FixupPartition, HostileRecordsStayInThePartition) {
  std::mt19937_64 random(7);
  // Draws from the values where arithmetic tends to break: 0 to 3, a single set bit, the four
  // largest numbers, and plain ones below 3000. Narrower fields take the low bits.
  const auto number = [&]() -> uint64_t {
    switch (random() % 4) {
      case 0:
        return random() % 4;
      case 1:
        return uint64_t{1} << random() % 64;
      case 2:
        return ~uint64_t{0} - random() % 4;
      default:
        return random() % 3000;
    }
  };
  // Three fields in four keep a plausible value, so about four of the sixteen are wrong in a
  // round. If all were, the first check would refuse nearly every record and the code behind it
  // would hardly run.
  const auto unless_right = [&](auto& field, uint64_t right) {
    field = random() % 4 ? right : number();
  };
  for (int round = 0; round < 20000; ++round) {
    SCOPED_TRACE(round);
    // The disk is made once and keeps its contents, so later rounds also meet what earlier ones
    // wrote. Only the list of writes starts anew.
    static RecordingDisk disk(4096);
    disk.ForgetWrites();
    // The range runs one past the last known kind, so an unknown kind is tried too.
    const auto kind = static_cast<FileSystemKind>(random() % (kLastFileSystemKind + 2));
    PartitionInfo info = Partition(disk, 1000, 2000, kind);
    unless_right(info.file_system_sectors, 2000);
    unless_right(info.total_sectors, 2000);
    // The right values agree with each other: 400 blocks of 4 sectors are 1600, which fits into
    // the 2000 of the partition.
    unless_right(info.block_size, 4);
    unless_right(info.block_count, 400);
    unless_right(info.free_blocks, 100);
    unless_right(info.bad_blocks, 0);
    unless_right(info.record_size, 256);
    unless_right(info.record_count, 512);
    unless_right(info.boot_area_sectors, 16);
    unless_right(info.boot_record_positions[0], 1500);
    unless_right(info.feature_flags, 0);
    unless_right(info.fat.reserved_sectors, 32);
    unless_right(info.fat.sectors_per_fat, 8);
    unless_right(info.fat.fat_count, 2);
    unless_right(info.fat.active_fat, 0);
    unless_right(info.fat.root_directory_sectors, 32);
    info.ntfs.old_layout = random() % 2;
    ResizeParameters parameters;
    parameters.kind = kind;
    parameters.keep_geometry = random() % 2;
    parameters.mark_dirty = random() % 2;
    try {
      FixupPartition(info, parameters);
    } catch (const Common::Error&) {
    }
    // The partition covers sectors 1000 to 2999 of 4096, so a write before or behind it is caught.
    // An error thrown above does not excuse one made earlier.
    ASSERT_TRUE(disk.WroteOnlyWithin({{1000, 2000}}));
  }
}

TEST(CopyPartition, SectorsOfDifferentSizes) {
  struct Case {
    uint32_t from_size;
    uint64_t from_count;
    uint32_t to_size;
    uint64_t to_count;
  };
  // The middle ones end within a sector of the target, and take more than one buffer.
  for (const Case& each : {Case{512, 1000, 512, 1000}, Case{512, 20001, 4096, 2501},
                           Case{512, 999, 4096, 200}, Case{4096, 100, 512, 803}}) {
    SCOPED_TRACE(testing::Message()
                 << each.from_count << " of " << each.from_size << " to " << each.to_size);
    RecordingDisk from(each.from_count + 5, each.from_size);
    RecordingDisk to(each.to_count + 14, each.to_size);
    const std::vector<uint8_t> data = RandomBytes(each.from_count * each.from_size);
    from.Write(5, data);
    // The target starts as 0xff, so the zeros expected behind the data must really have been
    // written.
    to.Write(7, std::vector<uint8_t>(each.to_count * each.to_size, 0xff));

    PartitionInfo target = Partition(to, 7, each.to_count);
    CopyPartition(target, Partition(from, 5, each.from_count), {});
    EXPECT_TRUE(to.WroteOnlyWithin({{7, each.to_count}}));
    std::vector<uint8_t> expected = data;
    // CopyPartition sets file_system_sectors to what the data takes. 999 sectors of 512 bytes are
    // 511488 bytes, so 125 sectors of 4096 and not the 200 of the partition; the last 512 bytes
    // are zeros.
    expected.resize(target.file_system_sectors * each.to_size);
    EXPECT_EQ(to.Read(7, target.file_system_sectors), expected);
    EXPECT_LT(expected.size() - data.size(), each.to_size);
  }
}

// There is no later write that could bring the error to light.
TEST(CopyPartition, ReportsAFailureOfTheLastWrite) {
  RecordingDisk from(20000);
  RecordingDisk to(20000);
  PartitionInfo target = Partition(to, 0, 20000);
  // The first copy succeeds and tells how many writes it takes, so that the second can fail at
  // exactly the last.
  CopyPartition(target, Partition(from, 0, 20000), {});
  const size_t writes = to.writes().size();
  ASSERT_GT(writes, 4u);  // more than there are buffers

  to.ForgetWrites();
  // So many writes still succeed before one fails. The failed one is not recorded, hence the count
  // at the end.
  to.Fail(IoOperation::kWrite, writes - 1);
  uint32_t code = 0;
  try {
    CopyPartition(target, Partition(from, 0, 20000), {});
  } catch (const Common::Error& error) {
    code = error.Code();
  }
  EXPECT_EQ(code, resizer_errors::kWriteFailed.code);
  EXPECT_EQ(to.writes().size(), writes - 1);
}

TEST(CopyPartition, MovesWithinItself) {
  // The source is 1000 to 20999, and each target overlaps it: one lies before it, one 100 sectors
  // behind its start, and one shares just the last 4000 sectors. Copying in the wrong direction
  // would overwrite sectors that have yet to be read.
  for (const uint64_t to : {100, 1100, 17000}) {
    SCOPED_TRACE(to);
    RecordingDisk disk(60000);
    const std::vector<uint8_t> data = RandomBytes(20000 * 512);
    disk.Write(1000, data);
    CancelFlag cancel = true;  // would leave half a partition
    PartitionInfo source = Partition(disk, 1000, 20000);
    PartitionInfo target = Partition(disk, to, 20000);
    CopyPartition(target, source, {});
    EXPECT_EQ(disk.Read(to, 20000), data);

    source = target;
    // The flag is already set, yet a move within overlapping sectors must run to its end.
    source.cancel = &cancel;
    target = Partition(disk, 600, 20000);
    CopyPartition(target, source, {});
    EXPECT_EQ(disk.Read(600, 20000), data);

    bool modified = false;
    // One write succeeds and the next fails, so the target has changed by then and modified has to
    // say so despite the exception.
    disk.Fail(IoOperation::kWrite, 1);
    source = target;
    target = Partition(disk, 700, 20000);
    EXPECT_THROW(CopyPartition(target, source, {}, kAllFiles, &modified), WriteError);
    EXPECT_TRUE(modified);
  }
}

TEST(CalculateTargetParameters, TellsWhatFits) {
  const auto error_code = [](uint32_t sector_size, uint64_t sectors, FileSystemKind carried) {
    RecordingDisk disk(1000);
    PartitionInfo source = Partition(disk, 0, 1000);
    source.kind = carried;
    PartitionInfo target;
    target.sector_size = sector_size;
    target.sector_count = sectors;
    try {
      CalculateTargetParameters(target, source, {});
    } catch (const Common::Error& error) {
      return error.Code();
    }
    // The type is spelled out because both returns of the lambda must agree; a plain 0 would be an
    // int and not compile.
    return uint32_t{0};
  };
  // The source has 1000 * 512 = 512000 bytes, exactly 125 sectors of 4096, so 124 are too few.
  // Sectors of 520 bytes would offer room enough, but the size itself is refused.
  EXPECT_EQ(error_code(4096, 125, FileSystemKind::kNone), 0u);
  EXPECT_EQ(error_code(4096, 124, FileSystemKind::kNone), resizer_errors::kResizeImpossible.code);
  EXPECT_EQ(error_code(520, 1000, FileSystemKind::kNone), resizer_errors::kResizeImpossible.code);
  // The room is the same as in the first case, but the NTFS that is carried along cannot change
  // its sector size.
  EXPECT_EQ(error_code(4096, 125, FileSystemKind::kNtfs), resizer_errors::kSectorSizeMismatch.code);
  EXPECT_EQ(error_code(512, 1000, FileSystemKind::kNtfs), 0u);
}

TEST(FormatPartition, WipesStartAndEnd) {
  constexpr uint64_t kHead = 2056;
  constexpr uint64_t kTail = 256;
  RecordingDisk disk(12000);
  disk.Write(0, std::vector<uint8_t>(12000 * 512, 0xff));
  PartitionInfo target = Partition(disk, 1000, 10000);
  FormatPartition(target, {});
  EXPECT_EQ(disk.Read(1000, kHead), std::vector<uint8_t>(kHead * 512));
  EXPECT_EQ(disk.Read(11000 - kTail, kTail), std::vector<uint8_t>(kTail * 512));
  // Head and tail are sectors 1000 to 3055 and 10744 to 10999. What lies between keeps its old
  // contents.
  EXPECT_TRUE(disk.WroteOnlyWithin({{1000, kHead}, {11000 - kTail, kTail}}));

  // Ten sectors are fewer than either wiped range. Here it is enough that formatting returns
  // without an error.
  PartitionInfo small = Partition(disk, 1000, 10);
  FormatPartition(small, {});
}

TEST(CopyPartition, ProgressReachesItsEnd) {
  // Keeps just the latest position, since the test asks where the progress ends and not how it got
  // there.
  struct Recorder : ProgressCallback {
    void Report(uint32_t reached, uint32_t, uint64_t, uint64_t) override { position = reached; }
    uint32_t position = 0;
  };
  for (const FileSystemKind kind :
       {FileSystemKind::kFat16, FileSystemKind::kFat32, FileSystemKind::kReiserFs,
        FileSystemKind::kExt3, FileSystemKind::kNtfs}) {
    SCOPED_TRACE(static_cast<int>(kind));
    RecordingDisk source(80000), target(80000);
    Recorder format, copy;
    PartitionInfo made = Partition(source, 0, 80000);
    FormatPartition(made, {.kind = kind, .progress = &format});
    EXPECT_EQ(format.position, 1000u);
    // The partition formatted above is the source of the copy, so each kind reads a file system of
    // its own making.
    PartitionInfo copied = Partition(target, 0, 80000);
    CopyPartition(copied, Partition(source, 0, 80000, kind), {.kind = kind, .progress = &copy});
    EXPECT_EQ(copy.position, 1000u);
  }
}

// A device with a cache tells only at a commit what it could not store.
TEST(CopyPartition, ReportsWhatADeviceCouldNotStore) {
  // kNone is among the kinds, so plain wiping and copying have to commit and report a failure just
  // as the file systems do.
  for (const FileSystemKind kind :
       {FileSystemKind::kNone, FileSystemKind::kFat16, FileSystemKind::kFat32,
        FileSystemKind::kReiserFs, FileSystemKind::kExt3, FileSystemKind::kNtfs}) {
    SCOPED_TRACE(static_cast<int>(kind));
    RecordingDisk source(80000), target(80000);
    PartitionInfo made = Partition(source, 0, 80000);
    source.FailForGood(IoOperation::kCommit);
    EXPECT_THROW(FormatPartition(made, {.kind = kind}), WriteError);
    target.FailForGood(IoOperation::kCommit);
    PartitionInfo copied = Partition(target, 0, 80000);
    EXPECT_THROW(CopyPartition(copied, Partition(source, 0, 80000, kind), {.kind = kind}),
                 WriteError);
  }
}

TEST(SetVolumeLabel, ReportsWhatADeviceCouldNotStore) {
  RecordingDisk disk(80000);
  PartitionInfo info = Partition(disk, 0, 80000);
  FormatPartition(info, {.kind = FileSystemKind::kFat16});
  // The failure is set up after formatting, so that it meets the label alone. The label has been
  // written by then, and modified must tell the caller so.
  disk.Fail(IoOperation::kCommit);
  bool modified = false;
  EXPECT_THROW(SetVolumeLabel(info, {.set_label = true, .label = u"NEW"}, &modified), WriteError);
  EXPECT_TRUE(modified);
}

TEST(DetectProcessor, TriesTheOwnKindThenTheOthers) {
  RecordingDisk disk(1000);
  PartitionInfo info = Partition(disk, 0, 1000);
  // All kinds may be probed, and none recognizes the blank disk, which leaves kNone.
  info.probe_mask = ~0u;
  EXPECT_EQ(DetectProcessor(info)->GetKind(), FileSystemKind::kNone);
  info.kind = static_cast<FileSystemKind>(3);  // no processor knows it
  EXPECT_THROW(DetectProcessor(info), InvalidFileSystem);
  info.kind = static_cast<FileSystemKind>(~0u);
  EXPECT_THROW(DetectProcessor(info), InvalidFileSystem);

  std::vector<uint8_t> superblock(512);
  // The superblock is at sector 128, 64 KiB from the start. Its magic marks the disk as ReiserFS,
  // so the bad version must be reported instead of passing the disk off as having no file system.
  std::memcpy(&superblock[52], "ReIsEr2Fs", 9);
  superblock[72] = 1;  // a version that nobody knows
  disk.Write(128, superblock);
  info.kind = FileSystemKind::kNone;
  EXPECT_THROW(DetectProcessor(info), ErrorInSuperblock);

  // The bad superblock is still there, so the other error shows that the size is checked first.
  info.sector_count = 0;
  EXPECT_THROW(DetectProcessor(info), InvalidPartitionSize);
}

}  // namespace
}  // namespace resizer
