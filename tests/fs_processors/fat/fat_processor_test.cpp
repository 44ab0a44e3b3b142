/*
 * Checks loading a FAT partition, repairing it in place and reading and writing its table. A test
 * makes an image with mkfs.fat, opens it as a RecordingDisk and changes bytes of the boot sector
 * or the table directly. It then goes through a processor or FixupPartition and compares the
 * sectors, the list of writes or the verdict of fsck.fat. Some tests falsify the PartitionInfo
 * instead of the disk, to tell figures that are read again from those that are relied upon. The
 * last one spoils boot sectors at random from a fixed seed.
 */
#include "fs_processors/fat/fat_processor.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "fs_formats/fat/boot_sector.h"
#include "fs_processors/errors.h"
#include "fs_processors/fat/fat_table.h"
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

constexpr uint64_t kMiB = 1 << 20;

// The sectors of one copy of the table, counted from the start of the partition. The product is
// taken in 64 bits, because three tables of 0x70000000 sectors, for example, already exceed 32.
SectorRange Fat(const PartitionInfo& info, uint32_t copy) {
  return {info.fat.reserved_sectors + uint64_t{copy} * info.fat.sectors_per_fat,
          info.fat.sectors_per_fat};
}

struct Format {
  uint64_t size;
  const char* options;
  // Has to equal the -S option of the same row, as the disk is opened with it.
  uint32_t sector_size = 512;
};

// The second row has a single copy of the table, so there is nothing to restore. The last has
// about 1.2 million clusters of 4 bytes each in the table, which makes nearly 9600 sectors.
constexpr Format kFormats[] = {
    {1440 << 10, "-F 12"},
    {kMiB, "-F 12 -f 1"},
    {12 * kMiB, "-F 12 -s 8"},
    {16 * kMiB, "-F 16 -s 1 -R 9 -r 1024"},
    {80 * kMiB, "-F 16 -S 4096 -s 4", 4096},
    {40 * kMiB, "-F 32 -s 1 -R 4"},
    {40 * kMiB, "-F 32 -s 1"},
    {300 * kMiB, "-F 32 -S 4096 -s 1", 4096},
    {600 * kMiB, "-F 32 -s 1"},  // its table takes more than one transfer
};

// Some files, one of them in pieces.
constexpr char kFill[] =
    "for i in 1 2 3 4 5 6 7 8; do head -c 20000 /dev/urandom > f$i; done;"
    "mmd -i $img ::/sub && mcopy -i $img f[1-7] ::/ && mdel -i $img ::/f2 ::/f4 ::/f6 &&"
    "head -c 50000 /dev/urandom > big && mcopy -i $img big f8 ::/sub/";

// Clears every copy but the first and expects the fixup to fill them again from it, without
// touching any other sector.
TEST(FATProcessor, FixupRestoresTheOtherCopiesOfTheTable) {
  for (const Format& format : kFormats) {
    SCOPED_TRACE(format.options);
    DiskImage image(format.size);
    ASSERT_TRUE(image.Run(std::string("mkfs.fat ") + format.options + " $img")) << image.output();
    ASSERT_TRUE(image.Run(kFill)) << image.output();
    RecordingDisk disk(image.path(), format.sector_size);
    // Taken while the volume is still sound; the fixup later works from this record.
    const PartitionInfo info = Record(disk);
    const std::vector<uint8_t> table = disk.Read(Fat(info, 0).position, Fat(info, 0).count);
    std::vector<SectorRange> copies;
    for (uint8_t copy = 1; copy < info.fat.fat_count; ++copy) copies.push_back(Fat(info, copy));
    for (const SectorRange& copy : copies) {
      disk.Write(copy.position, std::vector<uint8_t>(copy.count * format.sector_size));
    }
    // Proves that the damage is real: fsck.fat must object whenever a copy was cleared, and be
    // content only where there was no second one.
    EXPECT_EQ(image.Run("fsck.fat -n $img"), copies.empty());

    FixupPartition(info, ForMount(info.kind));
    EXPECT_TRUE(image.Run("fsck.fat -n $img")) << image.output();
    // With a single copy the list is empty, so no write at all is allowed.
    EXPECT_TRUE(disk.WroteOnlyWithin(copies));
    for (const SectorRange& copy : copies) EXPECT_EQ(disk.Read(copy.position, copy.count), table);
  }
}

// The boot sector claims tables of 0x70000000 sectors, 896 GiB each, for only 70000 clusters.
// Their entries fit into 547 sectors, and the fixup has to go by what the clusters need, not by
// the claimed length.
TEST(FATProcessor, FixupCopiesNoTableOfTerabytes) {
  DiskImage image(40 * kMiB);
  ASSERT_TRUE(image.Run("mkfs.fat -F 32 -s 1 $img")) << image.output();
  constexpr uint32_t kReserved = 32, kClaimed = 0x70000000, kClusters = 70000;
  // Stays below 2^32, as the boot sector has 32 bits for it. The 70000 clusters are above the
  // limit of 65525 and so make the volume a proper FAT32.
  constexpr uint32_t kTotal = kReserved + 2 * kClaimed + kClusters;
  std::vector<uint8_t> boot = RecordingDisk(image.path()).Read(0, 1);
  StoreLe<uint32_t>(&boot[32], kTotal);
  StoreLe<uint32_t>(&boot[36], kClaimed);  // sectors of each table

  RecordingDisk disk(kTotal);
  disk.Write(0, boot);
  const PartitionInfo info = Record(disk);
  FixupPartition(info, ForMount(info.kind));
  // Writing may begin only where the second table starts, and the limit of 81920 sectors is far
  // below the claimed length.
  EXPECT_TRUE(disk.WroteOnlyWithin({{kReserved + kClaimed, 40 * kMiB / 512}}));
}

TEST(FATProcessor, FixupFollowsTheActiveCopy) {
  DiskImage image(40 * kMiB);
  ASSERT_TRUE(image.Run("mkfs.fat -F 32 -s 1 -f 3 $img")) << image.output();
  RecordingDisk disk(image.path());
  std::vector<uint8_t> boot = disk.Read(0, 1);
  // Bit 7 switches the mirroring off and the low bits give the number of the active copy, so 0x81
  // means copy 1 alone is current.
  StoreLe<uint16_t>(&boot[40], 0x81);  // copy 1, and the others are not kept equal
  disk.Write(0, boot);
  const PartitionInfo info = Record(disk);
  ASSERT_EQ(info.fat.active_fat, 1);
  const std::vector<uint8_t> table = disk.Read(Fat(info, 1).position, Fat(info, 1).count);
  for (const uint32_t copy : {0, 2}) {
    disk.Write(Fat(info, copy).position, std::vector<uint8_t>(512, 0x55));
  }
  FixupPartition(info, ForMount(info.kind));
  // Exactly two writes, in the order of the copies. The active copy between them is the source and
  // must not be written, nor the boot sector.
  EXPECT_EQ(disk.writes(), (std::vector<SectorRange>{Fat(info, 0), Fat(info, 2)}));
  EXPECT_EQ(disk.Read(Fat(info, 0).position, Fat(info, 0).count), table);
  EXPECT_EQ(disk.Read(Fat(info, 2).position, Fat(info, 2).count), table);
}

// Puts a volume made for sector 0 at sector 2048 of a larger drive. The first fixup has to enter
// the geometry and the new start, the second has to leave the geometry alone and mark the volume
// as in use.
TEST(FATProcessor, FixupFitsTheBootSectorToItsPlace) {
  struct Case {
    const char* options;
    // FAT16 has no copy of the boot sector, so 0 here names the boot sector itself and the checks
    // on the copy hold without a special case.
    uint32_t copy;  // of the boot sector
    size_t flags;   // byte
  };
  for (const Case& each : {Case{"-F 16", 0, 37}, Case{"-F 32 -s 1", 6, 65},
                           Case{"-F 32 -s 1 -R 4", 2, 65}, Case{"-F 32 -s 1 -b 9", 9, 65}}) {
    SCOPED_TRACE(each.options);
    constexpr uint64_t kStart = 2048;
    DiskImage image(40 * kMiB);
    ASSERT_TRUE(image.Run(std::string("mkfs.fat ") + each.options + " $img")) << image.output();
    RecordingDisk partition(image.path());
    const uint64_t sectors = SectorCount(partition);
    RecordingDisk disk(kStart + sectors);
    disk.Write(kStart, partition.Read(0, sectors));
    // The record is made from the volume at its old place and then pointed to the new drive and
    // start, as when a partition is restored elsewhere.
    PartitionInfo info = Record(partition);
    info.drive = &disk;
    info.start_sector = kStart;
    ResizeParameters parameters = ForMount(info.kind);
    parameters.keep_geometry = false;

    // Made from the sector as it is, so apart from the fields changed here each byte must survive
    // the fixup.
    std::vector<uint8_t> expected = disk.Read(kStart, 1);
    // Two 16-bit fields written at once: 63 sectors per track at byte 24 and 16 heads at byte 26.
    StoreLe<uint32_t>(&expected[24], 16 << 16 | 63);
    // The number of sectors in front of the partition, which has to follow the move from 0 to
    // 2048.
    StoreLe<uint32_t>(&expected[28], kStart);
    FixupPartition(info, parameters);
    EXPECT_EQ(disk.Read(kStart, 1), expected);
    EXPECT_TRUE(disk.WroteOnlyWithin({{kStart, 1},
                                      {kStart + each.copy, 1},
                                      {kStart + Fat(info, 1).position, Fat(info, 1).count}}));
    // The tools need the volume at the start of the image file, so it is brought back before they
    // judge it.
    partition.Write(0, disk.Read(kStart, sectors));
    EXPECT_TRUE(image.Run("fsck.fat -n $img")) << image.output();
    // fsck.fat mentions the backup when it differs from the boot sector, so its silence shows that
    // both were changed alike.
    EXPECT_EQ(image.output().find("backup"), std::string::npos) << image.output();

    parameters.keep_geometry = true;
    parameters.mark_dirty = true;
    // Bit 0 of this byte marks the volume as not properly closed. It is added to the bytes
    // expected before, because with keep_geometry the earlier values have to stay.
    expected[each.flags] |= 1;
    FixupPartition(info, parameters);
    EXPECT_EQ(disk.Read(kStart, 1), expected);
    EXPECT_EQ(disk.Read(kStart + each.copy, 1), expected);
  }
}

// What an archive says of the partition is no reason to write anything wrong, or to refuse a sound
// partition for a figure that is of no use here.
TEST(FATProcessor, FixupDoesNotDependOnTheRecord) {
  DiskImage image(1440 << 10);
  ASSERT_TRUE(image.Run("mkfs.fat -F 12 $img")) << image.output();
  RecordingDisk disk(image.path());
  const PartitionInfo sound = Record(disk);
  // The volume is sound, so a correct fixup writes back what is already there. The contents must
  // therefore stay equal whether a case is refused or not.
  const std::vector<uint8_t> contents = disk.Read(0, SectorCount(disk));

  struct Case {
    const char* name;
    std::function<void(PartitionInfo&)> spoil;
    bool refused;
  };
  const Case cases[] = {
      {"active copy", [](auto& info) { info.fat.active_fat = 5; }, false},
      {"root entries", [](auto& info) { info.record_count = ~uint64_t{0}; }, false},
      {"clusters", [](auto& info) { info.block_count = ~uint64_t{0}; }, false},
      {"sectors in use", [](auto& info) { info.file_system_sectors = 1; }, false},
      {"shifted table", [](auto& info) { info.fat.reserved_sectors = 7; }, false},
      {"wrapping table",
       [](auto& info) { info.fat.sectors_per_fat = 1 << 30, info.fat.fat_count = 4; }, true},
      {"cluster size", [](auto& info) { info.block_size = 3; }, true},
      {"no copies", [](auto& info) { info.fat.fat_count = 0; }, true},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    PartitionInfo info = sound;
    each.spoil(info);
    if (each.refused) {
      EXPECT_THROW(FixupPartition(info, ForMount(sound.kind)), Common::Error);
    } else {
      EXPECT_NO_THROW(FixupPartition(info, ForMount(sound.kind)));
    }
    EXPECT_EQ(disk.Read(0, SectorCount(disk)), contents);
  }
}

// Without a drive the record is all there is.
TEST(FATProcessor, CalculationsRefuseFiguresThatContradictEachOther) {
  // With no disk to read from, figures that the fixup would find again on the disk have to be
  // consistent in themselves. An active copy 5, accepted in the test above, is refused here.
  DiskImage image(40 * kMiB);
  ASSERT_TRUE(image.Run("mkfs.fat -F 32 -s 1 $img")) << image.output();
  RecordingDisk disk(image.path());
  PartitionInfo sound = Record(disk);
  sound.drive = nullptr;
  EXPECT_NO_THROW(CreateProcessor(sound.kind)->SetPartitionInfo(sound));
  for (const std::function<void(PartitionInfo&)>& spoil :
       {std::function<void(PartitionInfo&)>([](auto& info) { info.fat.active_fat = 5; }),
        {[](auto& info) { info.fat.sectors_per_fat = 1; }},
        {[](auto& info) { info.block_count = ~uint64_t{0}; }}}) {
    PartitionInfo info = sound;
    spoil(info);
    EXPECT_THROW(CreateProcessor(info.kind)->SetPartitionInfo(info), Common::Error);
  }

  ASSERT_TRUE(image.Run("mkfs.fat -F 16 $img")) << image.output();
  PartitionInfo fat16 = Record(disk);
  fat16.drive = nullptr;
  EXPECT_NO_THROW(CreateProcessor(fat16.kind)->SetPartitionInfo(fat16));
  // 512 files and a label make 513, so 514 is the first number that cannot be true.
  fat16.record_count = 514;  // in a root directory for 512 and a label
  EXPECT_THROW(CreateProcessor(fat16.kind)->SetPartitionInfo(fat16), Common::Error);
}

// Changes two bytes of a sound FAT32 boot sector per case and expects either a certain error code
// or a successful load.
TEST(FATProcessor, LoadTellsWhatIsThere) {
  struct Case {
    const char* name;
    size_t offset;
    uint16_t value;
    uint32_t error;  // 0: it loads
  };
  // Some offsets point to the upper half of a 32-bit field. At 46 the value moves the root
  // directory to about cluster 0x0fff0000, and at 34 it makes the volume at least 2 * 65536 =
  // 131072 sectors long, on a disk of 81920. At 40 the value names copy 2, while mkfs.fat makes
  // copies 0 and 1.
  const Case cases[] = {
      {"sector size 0 means 512", 11, 0, 0},
      {"another sector size", 11, 1024, 0x70005},
      {"no table", 16, 0, 0x70005},
      {"active copy does not exist", 40, 0x82, 0x70005},
      {"version", 42, 1, 0x7000a},
      {"root directory behind the clusters", 46, 0x0fff, 0x70005},
      {"more sectors than the partition", 34, 2, 0x70006},
      {"table too short", 36, 8, 0},
  };
  DiskImage image(40 * kMiB);
  ASSERT_TRUE(image.Run("mkfs.fat -F 32 -s 1 $img")) << image.output();
  RecordingDisk disk(image.path());
  const std::vector<uint8_t> sound = disk.Read(0, 1);
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    // Starts from the sound sector each time, so the changes of different cases do not add up.
    std::vector<uint8_t> boot = sound;
    StoreLe(&boot[each.offset], each.value);
    disk.Write(0, boot);
    uint32_t error = 0;
    PartitionInfo info;
    try {
      // The kind is given rather than detected, so the error comes from loading and a spoiled
      // sector cannot pass as another file system.
      info = OpenProcessor(Place(disk), FileSystemKind::kFat32)->GetInfo();
    } catch (const Common::Error& thrown) {
      error = thrown.Code();
    }
    EXPECT_EQ(error, each.error);
    if (each.offset == 36) {
      // 8 sectors hold 8 * 128 = 1024 entries, and the first two belong to no cluster, which
      // leaves 1022. The volume loads with the clusters its table can describe and is flagged.
      EXPECT_EQ(info.block_count, 8 * 128 - 2u);
      EXPECT_EQ(info.analysis_flags, PartitionInfo::kFatTooShort);
    }
  }
}

// Builds small volumes from figures alone and compares the sectors at which their regions begin.
TEST(FATProcessor, RegionsAlternate) {
  const auto boundaries = [](FileSystemKind kind, uint8_t fats, uint8_t active) {
    PartitionInfo info;
    info.kind = kind;
    info.sector_size = 512;
    info.block_size = 1;
    info.block_count = 500;
    info.fat.reserved_sectors = 32;
    info.fat.sectors_per_fat = 10;
    info.fat.fat_count = fats;
    info.fat.active_fat = active;
    info.fat.root_directory_sectors = 4;
    // GetFatDataStart needs the kind and the fat fields, so this comes after them. The volume ends
    // exactly with its last cluster.
    info.sector_count = info.file_system_sectors = GetFatDataStart(info) + info.block_count;
    const auto processor = CreateProcessor(kind);
    processor->SetPartitionInfo(info);
    const NumberArray array = processor->GetRegionBoundaries();
    std::vector<uint64_t> values;
    for (uint64_t i = 0; i < array.count(); ++i) values.push_back(array.Get(i));
    return values;
  };
  using Values = std::vector<uint64_t>;
  // The reserved sectors end at 32 and the copies take 32 to 42 and 42 to 52. An active copy 0
  // forms one region with the reserved sectors, so 32 is no boundary here.
  EXPECT_EQ(boundaries(FileSystemKind::kFat32, 2, 0), (Values{0, 42, 52}));
  // Now copy 0 is the inactive one and stands apart from the reserved sectors, which adds the
  // boundary at 32.
  EXPECT_EQ(boundaries(FileSystemKind::kFat32, 2, 1), (Values{0, 32, 42, 52}));
  EXPECT_EQ(boundaries(FileSystemKind::kFat32, 1, 0), (Values{0, 42}));
  // Three copies end at 62, and the root directory of FAT16 takes 4 more sectors, so the clusters
  // begin at 66.
  EXPECT_EQ(boundaries(FileSystemKind::kFat16, 3, 1), (Values{0, 32, 42, 52, 62, 66}));
}

TEST(FatTable, WritesWhatItRead) {
  for (const Format& format : kFormats) {
    SCOPED_TRACE(format.options);
    DiskImage image(format.size);
    const std::string make = std::string("mkfs.fat ") + format.options;
    ASSERT_TRUE(image.Run(make + " $img && " + kFill)) << image.output();
    RecordingDisk disk(image.path(), format.sector_size);
    const auto processor = DetectProcessor(Place(disk));
    const PartitionInfo info = processor->GetInfo();
    const fat::Layout layout = fat::ParseBootSector(info.kind, disk.Read(0, 1))->layout;

    FatTable table;
    EXPECT_EQ(table.Read(*processor, layout, true), 0u);
    // links() has one item for each cluster in use, so its size has to equal the number that
    // fsck.fat prints before the slash.
    const std::string count =
        std::to_string(table.links().size()) + "/" + std::to_string(info.block_count) + " clusters";
    ASSERT_TRUE(image.Run("fsck.fat -n $img"));
    EXPECT_NE(image.output().find(count), std::string::npos) << count << "\n" << image.output();

    // 0x55 looks neither free nor like the old contents, so a sector that Write leaves out shows
    // up in the checks below.
    for (uint8_t copy = 0; copy < layout.fat_count; ++copy) {
      disk.Write(Fat(info, copy).position,
                 std::vector<uint8_t>(Fat(info, copy).count * format.sector_size, 0x55));
      table.Write(*processor, layout, copy);
    }
    EXPECT_TRUE(image.Run("fsck.fat -n $img")) << image.output();
    // The file `big` still lies in the working directory from the filling, so its chain can be
    // compared byte by byte.
    EXPECT_TRUE(image.Run("mcopy -n -i $img ::/sub/big copy && cmp big copy")) << image.output();
    FatTable again;
    EXPECT_EQ(again.Read(*processor, layout, true), 0u);
    EXPECT_EQ(again.links(), table.links());
  }
}

// Writes tables by hand and follows how Read sorts their values, how Write puts them back and when
// two copies count as different.
TEST(FatTable, TellsWhatIsWrong) {
  DiskImage image(16 * kMiB);
  ASSERT_TRUE(image.Run("mkfs.fat -F 16 -s 1 $img")) << image.output();
  RecordingDisk disk(image.path());
  const auto processor = DetectProcessor(Place(disk));
  fat::Layout layout = fat::ParseBootSector(FileSystemKind::kFat16, disk.Read(0, 1))->layout;
  // The rest of the sector becomes zero, so entries that are not given are free and nothing stays
  // from an earlier call.
  const auto entries = [&](uint8_t copy, std::vector<uint16_t> values) {
    std::vector<uint8_t> sector(512);
    for (size_t i = 0; i < values.size(); ++i) StoreLe(&sector[2 * i], values[i]);
    disk.Write(layout.FatStart(copy), sector);
  };
  FatTable table;

  // To a free cluster, on, an end, behind the last cluster, bad, and a 1.
  entries(0, {0xfff8, 0xffff, 9, 4, 0xfff8, 0xfff0, 0xfff7, 1});
  // The copy differs in two values only: 0xfff8 and 0xffff both mean an end, and 0xfff0 and 0xfff1
  // both lie behind the last cluster. As the meaning is the same, Read reports no difference.
  entries(1, {0xfff8, 0xffff, 9, 4, 0xffff, 0xfff1, 0xfff7, 1});
  EXPECT_EQ(table.Read(*processor, layout, true), 0u);
  // The items stand for clusters 2 to 7. Cluster 3 leads to cluster 4, which is item 2, hence
  // kFirstLink + 2. Links to the free cluster 9, behind the last cluster and to 1 all become
  // kInvalid.
  const std::vector<uint32_t> links = {FatTable::kInvalid, FatTable::kFirstLink + 2,
                                       FatTable::kEnd,     FatTable::kInvalid,
                                       FatTable::kBad,     FatTable::kInvalid};
  EXPECT_EQ(table.links(), links);
  table.Write(*processor, layout, 1);
  std::vector<uint8_t> written = disk.Read(layout.FatStart(1), 1);
  for (size_t i = 0;
       const uint16_t entry : {0xfff8, 0xffff, 0xfff7, 4, 0xffff, 0xfff7, 0xfff7, 0xfff7, 0}) {
    EXPECT_EQ(LoadLe<uint16_t>(&written[2 * i++]), entry);
  }

  // Entry 8 is in use in this copy and free in copy 0. The links stay those of copy 0, and the
  // flag is raised only if the comparison is asked for and the layout says that the copies are
  // mirrored.
  entries(1, {0xfff8, 0xffff, 9, 4, 0xffff, 0xfff1, 0xfff7, 1, 0xffff});
  EXPECT_EQ(table.Read(*processor, layout, true), PartitionInfo::kFatCopiesDiffer);
  EXPECT_EQ(table.links(), links);
  EXPECT_EQ(table.Read(*processor, layout, false), 0u);
  layout.mirrored = false;
  EXPECT_EQ(table.Read(*processor, layout, true), 0u);

  // Bit 15 of entry 1 is cleared, the sign that the volume was not closed properly. The remaining
  // entries are free, so there are no links.
  entries(0, {0xfff8, 0x7fff});  // in use when the power went
  EXPECT_EQ(table.Read(*processor, layout, true), PartitionInfo::kNeedsRepair);
  EXPECT_TRUE(table.links().empty());
}

TEST(FATProcessor, DamagedPartitionsEndInAnErrorOrStayInBounds) {
  constexpr uint64_t kSectors = 8192;
  std::mt19937 random(3);
  for (const char* options : {"-F 12", "-F 16 -s 1", "-F 32 -s 1"}) {
    SCOPED_TRACE(options);
    // The image has 10240 sectors, but mkfs.fat uses only 4096 KiB, which is 8192. The 2048
    // sectors behind the partition are there to catch stray writes.
    DiskImage image(5 * kMiB);
    ASSERT_TRUE(image.Run(std::string("mkfs.fat ") + options + " $img 4096")) << image.output();
    RecordingDisk disk(image.path());
    PartitionInfo place = Place(disk);
    place.sector_count = kSectors;
    const PartitionInfo info = DetectProcessor(place)->GetInfo();
    const std::vector<uint8_t> sound = disk.Read(0, 1);
    uint32_t loaded = 0;
    for (int round = 0; round < 1000; ++round) {
      // Only the boot sector is restored for each round; what earlier fixups wrote to the tables
      // stays.
      std::vector<uint8_t> boot = sound;
      for (uint32_t flips = 1 + random() % 3; flips > 0; --flips) boot[random() % 64] = random();
      disk.Write(0, boot);
      ResizeParameters parameters = ForMount(info.kind);
      parameters.keep_geometry = random() % 2;
      try {
        const auto processor = OpenProcessor(place, info.kind);
        // Counted as soon as the processor opens, since the table or the fixup may still end in an
        // error.
        ++loaded;
        FatTable table;
        // The layout can be used without a check because opening the processor has already
        // accepted this same boot sector.
        table.Read(*processor, fat::ParseBootSector(info.kind, boot)->layout, true);
        FixupPartition(info, parameters);
      } catch (const Common::Error&) {
      }
    }
    // More than a tenth of the sectors must load, or the table and the fixup would hardly be
    // tried.
    EXPECT_GT(loaded, 100u);
    EXPECT_TRUE(disk.WroteOnlyWithin({{0, kSectors}}));
  }
}

}  // namespace
}  // namespace resizer
