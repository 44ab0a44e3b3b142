/*
 * Runs FixupPartition and OpenProcessor on NTFS volumes that mkntfs has made in image files, and
 * checks what they leave on the disk. A test opens the image as a RecordingDisk, takes a
 * description of the volume from Record, alters the disk or that description, and then compares
 * contents, errors or the list of writes. What a test stores itself through Write does not enter
 * that list, so writes() shows the work of the tested code alone, added up until ForgetWrites.
 */
#include "fs_processors/ntfs/ntfs_processor.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "fs_processors/processor_factory.h"
#include "kernel/bytes.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fs_processors/partition_on_disk.h"

namespace resizer {
namespace {

using fixtures::DiskImage;
using fixtures::RecordingDisk;
using fixtures::SectorRange;

constexpr size_t kTotalSectors = 0x28;  // of a boot sector

// The volume gets 16 heads, 63 sectors to a track and a start at sector 0.
// FixupFitsTheBootSectorToItsPlace expects the same 16 and 63 in the boot sector again.
std::string Make(uint32_t sector_size, uint32_t cluster_size) {
  return "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s " + std::to_string(sector_size) + " -c " +
         std::to_string(cluster_size) + " $img";
}

// The programs are joined by &&, so the first that finds fault decides. ntfsresize is asked for
// information and ntfsfix for a dry run, so the check leaves the image as it is.
bool IsSound(DiskImage& image) {
  return image.Run("ntfsresize --info --force $img && ntfsfix -n $img && ntfsinfo -m $img");
}

TEST(NTFSProcessor, FixupRestoresTheBootSectorsCopy) {
  struct Case {
    uint64_t size;
    uint32_t sector_size;
    uint32_t cluster_size;
  };
  // The third size ends five sectors behind a whole cluster, so the last sector and the end of the
  // clusters lie apart.
  for (const Case& each :
       {Case{2 << 20, 512, 512}, Case{40 << 20, 512, 4096}, Case{(40 << 20) + 512 * 5, 512, 4096},
        Case{100 << 20, 512, 65536}, Case{40 << 20, 4096, 4096}, Case{40 << 20, 4096, 65536}}) {
    SCOPED_TRACE(testing::Message() << each.size << " bytes, sectors of " << each.sector_size
                                    << ", clusters of " << each.cluster_size);
    DiskImage image(each.size);
    ASSERT_TRUE(image.Run(Make(each.sector_size, each.cluster_size))) << image.output();
    RecordingDisk disk(image.path(), each.sector_size);
    const uint64_t last = disk.LastSector();
    disk.Write(last, std::vector<uint8_t>(each.sector_size, 0x55));
    // The programs must notice the spoiled copy. If they did not, the same check after the fix-up
    // would prove nothing.
    EXPECT_FALSE(IsSound(image));

    const uint32_t cluster = each.cluster_size / each.sector_size;
    std::vector<uint8_t> expected = disk.Read(0, 1);
    // The last sector is set aside for the copy and the rest is rounded down to whole clusters.
    // With 81920 sectors and 8 to a cluster, last is 81919 and the count becomes 81912; with 81925
    // sectors it is 81920. The value has 64 bits, so eight bytes of the sector are replaced.
    StoreLe(&expected[kTotalSectors], last / cluster * cluster);
    FixupPartition(Record(disk), ForMount(FileSystemKind::kNtfs));
    EXPECT_EQ(disk.Read(0, 1), expected);
    EXPECT_EQ(disk.Read(last, 1), expected);
    EXPECT_EQ(disk.writes(), (std::vector<SectorRange>{{0, 1}, {last, 1}}));
    EXPECT_TRUE(IsSound(image)) << image.output();
  }
}

// A volume whose clusters fill the partition keeps the copy in its middle, or has none.
TEST(NTFSProcessor, FixupNeverWritesIntoFiles) {
  DiskImage image(40 << 20);
  ASSERT_TRUE(image.Run(Make(512, 4096))) << image.output();
  RecordingDisk disk(image.path());
  PartitionInfo info = Record(disk);
  const uint64_t clusters = info.block_count;
  // A cluster has 8 sectors here. With 10239 clusters, for example, the middle is sector 5119 * 8
  // = 40952, and the partition is cut to 81912 sectors, which leaves none behind the volume for a
  // copy.
  const uint64_t middle = clusters / 2 * 8;
  info.sector_count = info.file_system_sectors = clusters * 8;

  FixupPartition(info, ForMount(FileSystemKind::kNtfs));
  // The middle holds no boot sector yet, so it may belong to a file and has to stay as it is.
  EXPECT_EQ(disk.writes(), (std::vector<SectorRange>{{0, 1}}));

  disk.ForgetWrites();
  disk.Write(middle, disk.Read(0, 1));
  FixupPartition(info, ForMount(FileSystemKind::kNtfs));
  EXPECT_EQ(disk.writes(), (std::vector<SectorRange>{{0, 1}, {middle, 1}}));

  // The record alone does not make it the old layout.
  disk.ForgetWrites();
  disk.Write(middle, std::vector<uint8_t>(512));
  // A fresh record has the full size again, with room for a copy in the last sector. Since the
  // middle is now zeros, the fix-up must go there in spite of old_layout.
  info = Record(disk);
  info.ntfs.old_layout = true;
  FixupPartition(info, ForMount(FileSystemKind::kNtfs));
  EXPECT_EQ(disk.writes(), (std::vector<SectorRange>{{0, 1}, {disk.LastSector(), 1}}));
}

TEST(NTFSProcessor, FixupFitsTheBootSectorToItsPlace) {
  DiskImage image(4 << 20);
  ASSERT_TRUE(image.Run(Make(512, 4096))) << image.output();
  RecordingDisk partition(image.path());
  constexpr uint64_t kStart = 2048;
  // The volume moves to sector 2048 of a larger disk, with ten sectors behind it, so that places
  // counted from the partition and from the disk differ.
  RecordingDisk disk(kStart + SectorCount(partition) + 10);
  disk.Write(kStart, partition.Read(0, SectorCount(partition)));
  PartitionInfo info = Record(partition);
  info.drive = &disk;
  info.start_sector = kStart;
  ResizeParameters parameters = ForMount(FileSystemKind::kNtfs);
  parameters.keep_geometry = false;
  parameters.hidden_sector_base = 48;
  FixupPartition(info, parameters);
  const std::vector<uint8_t> boot = disk.Read(kStart, 1);
  // The low half is the sectors to a track and the high half the heads. The field behind it is the
  // start less the base, 2048 - 48 = 2000.
  EXPECT_EQ(LoadLe<uint32_t>(&boot[0x18]), 16u << 16 | 63);
  EXPECT_EQ(LoadLe<uint32_t>(&boot[0x1c]), 2000u);
  EXPECT_EQ(disk.Read(kStart + partition.LastSector(), 1), boot);
}

TEST(NTFSProcessor, FixupDoesNotDependOnTheRecord) {
  DiskImage image(4 << 20);
  ASSERT_TRUE(image.Run(Make(512, 4096))) << image.output();
  RecordingDisk disk(image.path());
  // The first fix-up settles the boot sector and its copy, so that a later one with a sound record
  // would change nothing. A spoiled record then has to give the same bytes.
  FixupPartition(Record(disk), ForMount(FileSystemKind::kNtfs));
  const std::vector<uint8_t> contents = disk.Read(0, SectorCount(disk));
  const std::pair<const char*, std::function<void(PartitionInfo&)>> faults[] = {
      {"clusters", [](auto& info) { info.block_count = 3; }},
      {"too many clusters", [](auto& info) { info.block_count = ~uint64_t{0}; }},
      {"cluster size", [](auto& info) { info.block_size = 1; }},
      {"file record", [](auto& info) { info.record_size = 0; }},
  };
  for (const auto& [name, spoil] : faults) {
    SCOPED_TRACE(name);
    PartitionInfo info = Record(disk);
    info.free_blocks = 0;
    spoil(info);
    FixupPartition(info, ForMount(FileSystemKind::kNtfs));
    EXPECT_EQ(disk.Read(0, SectorCount(disk)), contents);
  }
  PartitionInfo info = Record(disk);
  // A block size of 1 is put up with above, but one of 3 is refused.
  info.block_size = 3;
  EXPECT_THROW(FixupPartition(info, ForMount(FileSystemKind::kNtfs)), Common::Error);
}

TEST(NTFSProcessor, LoadTellsWhatIsThere) {
  struct Case {
    const char* name;
    size_t offset;
    uint8_t value;
    uint32_t error;  // 0: it loads
  };
  // Each case changes one byte of a sound boot sector. Negative sizes are powers of two: 0xf8 at
  // 13 is -8, so 256 sectors or 128 KiB; 0xe1 at 0x40 is -31, so 2 GiB; 0xf9 at 0x44 is -7, so 128
  // bytes. Byte 0x2a is the third of the sector count, so 9 adds 9 * 65536 sectors, far more than
  // the 8192 of the partition.
  const Case cases[] = {
      {"sound", 0, 0xeb, 0},
      {"another name", 3, 'M', 0x70005},
      {"another sector size", 12, 4, 0x70005},
      {"no cluster size", 13, 0, 0x70005},
      {"cluster size 3", 13, 3, 0x70005},
      {"cluster size 255", 13, 255, 0x70005},
      {"clusters of 128 KiB", 13, 0xf8, 0x7000a},
      {"more clusters than the partition", 0x2a, 9, 0x70006},
      {"file records behind the volume", 0x32, 9, 0x70005},
      {"file records of one cluster", 0x40, 1, 0},
      {"file records of no size", 0x40, 0, 0x70005},
      {"file records of 4 GiB", 0x40, 0xe0, 0x70005},
      {"file records of 2 GiB", 0x40, 0xe1, 0x70005},
      {"index records of 128 bytes", 0x44, 0xf9, 0x70005},
  };
  DiskImage image(4 << 20);
  ASSERT_TRUE(image.Run(Make(512, 4096))) << image.output();
  RecordingDisk disk(image.path());
  const std::vector<uint8_t> sound = disk.Read(0, 1);
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    std::vector<uint8_t> boot = sound;
    boot[each.offset] = each.value;
    disk.Write(0, boot);
    uint32_t error = 0;
    try {
      OpenProcessor(Place(disk), FileSystemKind::kNtfs);
    } catch (const Common::Error& thrown) {
      error = thrown.Code();
    }
    EXPECT_EQ(error, each.error);
  }

  std::mt19937 random(5);
  // The last case has left its damage on the disk, so the sound sector goes back before the record
  // is taken.
  const PartitionInfo info = [&] {
    disk.Write(0, sound);
    return Record(disk);
  }();
  for (int round = 0; round < 3000; ++round) {
    std::vector<uint8_t> boot = sound;
    // One to three bytes among the first 80 get random values. The seed is fixed, so a failure
    // comes back on the next run. An error is as good as a success here; what counts is where all
    // rounds together have written.
    for (uint32_t flips = 1 + random() % 3; flips > 0; --flips) boot[random() % 80] = random();
    disk.Write(0, boot);
    try {
      FixupPartition(info, ForMount(FileSystemKind::kNtfs));
    } catch (const Common::Error&) {
    }
  }
  // Nothing but a boot sector, its copy behind the volume, or one in its middle.
  EXPECT_TRUE(disk.WroteOnlyWithin({{0, 1}, {disk.LastSector(), 1}}));
}

}  // namespace
}  // namespace resizer
