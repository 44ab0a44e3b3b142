/*
 * Makes ext2, ext3 and ext4 images with mke2fs, changes or damages them, runs the library on them
 * and holds the outcome against e2fsck, dumpe2fs, debugfs or bytes read before. The shell commands
 * of a DiskImage and the RecordingDisk opened on its path work on the same file, so either sees
 * what the other changed. What a test stores with disk.Write does not appear in disk.writes(),
 * which tells what the library wrote. Where damage is to be repaired, the PartitionInfo is read
 * while the volume is still sound.
 */
#include "fs_processors/ext/ext_processor.h"

#include <gtest/gtest.h>

#include <random>
#include <regex>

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

constexpr uint64_t kMiB = 1 << 20;
constexpr size_t kSuperblock = 1024;

struct Format {
  uint64_t size;
  const char* options;
  FileSystemKind kind;
  uint32_t block_size;
  uint32_t sector_size = 512;
};

// Between them they place the copies differently. 33 MiB with meta_bg are 33792 blocks in 132
// groups of 256; a block of 1 KiB holds 32 descriptors of 32 bytes, so five blocks are needed,
// which meta_bg spreads over the volume.
constexpr Format kFormats[] = {
    {33 * kMiB, "-t ext2 -b 1024", FileSystemKind::kExt2, 1024},
    {9 * kMiB, "-t ext2 -b 1024 -g 1024 -O ^sparse_super,^resize_inode", FileSystemKind::kExt2,
     1024},
    {33 * kMiB, "-t ext2 -b 1024 -g 256 -O meta_bg,^resize_inode", FileSystemKind::kExt2, 1024},
    {40 * kMiB, "-t ext3 -b 4096 -g 2048", FileSystemKind::kExt3, 4096, 4096},
    {64 * kMiB, "-t ext4 -b 1024 -O ^64bit,^metadata_csum,uninit_bg", FileSystemKind::kExt4, 1024},
    {129 * kMiB, "-t ext4 -b 1024 -O 64bit,^metadata_csum,uninit_bg", FileSystemKind::kExt4, 1024},
    {64 * kMiB, "-t ext4 -b 4096 -g 256 -O 64bit,meta_bg,^resize_inode,^metadata_csum,uninit_bg",
     FileSystemKind::kExt4, 4096},
};

// With some files, large enough to have indirect blocks.
std::string Make(const char* options) {
  // seq writes 588895 bytes, or 576 blocks of 1 KiB. Without extents an inode names 12 of them and
  // one indirect block 256 more, so the rest needs a doubly indirect one.
  return std::string(
             "mkdir -p tree/sub && seq 100000 > tree/sub/big && ln -s big tree/sub/link &&") +
         "mke2fs -q -F -L test -d tree " + options + " $img";
}

struct Head {
  SectorRange range;
  bool is_backup;
};

// Where the system's own tool sees superblocks and descriptors. Neighbours are one head, and the
// boot block belongs to the first.
std::vector<Head> FindHeads(DiskImage& image, uint32_t block_sectors) {
  EXPECT_TRUE(image.Run("dumpe2fs $img")) << image.output();
  const std::string text = image.output();
  // Descriptors listed after a backup superblock do not match the first group themselves; they
  // become part of a backup by being joined to it. The third group is missing where a single block
  // is named.
  const std::regex pattern("(Backup )?(?:superblock|descriptors?) at (\\d+)(?:-(\\d+))?");
  std::vector<Head> heads;
  for (std::sregex_iterator match(text.begin(), text.end(), pattern), end; match != end; ++match) {
    const uint64_t first = std::stoull((*match)[2]);
    const uint64_t last = (*match)[3].matched ? std::stoull((*match)[3]) : first;
    const SectorRange range = {first * block_sectors, (last - first + 1) * block_sectors};
    // With blocks of 1 KiB and sectors of 512 bytes, a superblock at 8193 is sector 16386 with
    // count 2. Descriptors at 8194-8195 begin at 16388, so both become one run of 6. This relies
    // on the tool listing blocks in rising order.
    if (!heads.empty() &&
        heads.back().range.position + heads.back().range.count == range.position) {
      heads.back().range.count += range.count;
    } else {
      heads.push_back({range, (*match)[1].matched});
    }
  }
  // With 1 KiB blocks the first run begins at sector 2; it now begins at 0 and is longer by 2.
  // With 4 KiB blocks it begins at 0 already.
  heads.front().range.count += std::exchange(heads.front().range.position, 0);
  return heads;
}

TEST(ExtProcessor, FixupRestoresAllCopies) {
  for (const Format& format : kFormats) {
    SCOPED_TRACE(format.options);
    DiskImage image(format.size);
    ASSERT_TRUE(image.Run(Make(format.options))) << image.output();
    const std::vector<Head> heads = FindHeads(image, format.block_size / format.sector_size);
    ASSERT_GT(heads.size(), 2u);
    ASSERT_TRUE(heads[1].is_backup);
    // Some findings are the checker's own: it does not trust a backup in everything.
    const uint64_t backup = heads[1].range.position * format.sector_size / format.block_size;
    // The checker wants a block of the file system: sector 16386 of 512 bytes is block 8193 of 1
    // KiB. -n keeps it from repairing anything.
    const std::string check_backup = "e2fsck -fn -b " + std::to_string(backup) + " -B " +
                                     std::to_string(format.block_size) + " $img";
    image.Run(check_backup);
    const std::string expected = image.output();

    RecordingDisk disk(image.path(), format.sector_size);
    const PartitionInfo info = Record(disk);
    std::vector<SectorRange> ranges;
    for (const Head& head : heads) {
      ranges.push_back(head.range);
      if (!head.is_backup) continue;
      disk.Write(head.range.position, std::vector<uint8_t>(head.range.count * format.sector_size));
    }
    // Shows that the blanked backup is unusable, or the success below would prove nothing.
    EXPECT_FALSE(image.Run(check_backup));

    FixupPartition(info, ForMount(info.kind));
    EXPECT_EQ(disk.writes(), ranges);
    EXPECT_TRUE(image.Run("e2fsck -fn $img")) << image.output();
    image.Run(check_backup);
    EXPECT_EQ(image.output(), expected);
  }
}

TEST(ExtProcessor, FixupLeavesTheJournalToBeReplayed) {
  DiskImage image(16 * kMiB);
  // The digits become letters, so the new block differs from the old one, and 1024 bytes are just
  // one block. jo, jw and jc log it in the journal but do not write it to its place in the file.
  ASSERT_TRUE(image.Run(Make("-t ext4 -b 1024 -O ^metadata_csum,uninit_bg") +
                        " && tr 0-9 a-j < tree/sub/big | head -c 1024 > new &&"
                        "block=$(debugfs -R 'bmap /sub/big 0' $img 2>/dev/null) &&"
                        "printf 'jo\\njw -b %s new\\njc\\n' $block | debugfs -w -f - $img"))
      << image.output();
  RecordingDisk disk(image.path());
  const PartitionInfo info = Record(disk);
  FixupPartition(info, ForMount(info.kind));
  const auto processor = OpenProcessor(Place(disk), info.kind);
  ResizeParameters label;
  label.set_label = true;
  EXPECT_THROW(processor->SetVolumeLabel(label), UnfinishedTransactions);

  image.Run("e2fsck -fy -E journal_only $img");
  EXPECT_TRUE(image.Run("e2fsck -fn $img")) << image.output();
  EXPECT_TRUE(image.Run("debugfs -R 'dump /sub/big old' $img && head -c 1024 old | cmp - new"))
      << image.output();
}

TEST(ExtProcessor, FindsFigures) {
  for (const Format& format : kFormats) {
    SCOPED_TRACE(format.options);
    DiskImage image(format.size);
    ASSERT_TRUE(image.Run(Make(format.options))) << image.output();
    RecordingDisk disk(image.path(), format.sector_size);
    const PartitionInfo info = Record(disk);
    EXPECT_EQ(info.kind, format.kind);
    EXPECT_EQ(info.label, u"test");
    EXPECT_EQ(info.block_size * info.sector_size, format.block_size);

    ASSERT_TRUE(image.Run("dumpe2fs -h $img"));
    // Searches the output of the last command, so nothing else may run between these calls. The
    // line breaks in the pattern keep 12 from matching 123 and a name from matching the end of a
    // longer one.
    const auto says = [&](const std::string& name, uint64_t value) {
      const std::regex line("\n" + name + ":\\s+" + std::to_string(value) + "\n");
      EXPECT_TRUE(std::regex_search(image.output(), line)) << name << " " << value;
    };
    says("Block count", info.block_count);
    says("Free blocks", info.free_blocks);
    says("Inode count", info.record_count);
    says("Free inodes", info.free_records);
    says("Inode size", info.record_size);

    // Inodes 1 to 20 take in the reserved ones, such as the journal's, and the few files made
    // here. The tool counts units of 512 bytes, so a sum of 1000 means 500 blocks of 1 KiB.
    ASSERT_TRUE(
        image.Run("seq 1 20 | sed 's/.*/stat <&>/' | debugfs -f - $img 2>/dev/null |"
                  "sed -n 's/.*Blockcount: //p' | awk '{ sum += $1 } END { print sum }'"));
    EXPECT_EQ(info.ext.used_data_blocks, std::stoull(image.output()) * 512 / format.block_size);
  }
}

TEST(ExtProcessor, PassesOnTheFiguresOfARecord) {
  PartitionInfo info;
  info.sector_size = 512;
  info.sector_count = info.file_system_sectors = 1000;
  info.block_size = 2;
  info.block_count = 500;
  info.bytes_per_inode = 4096;
  info.record_size = 0;
  info.feature_flags = 0x46;
  info.fifos = 3;
  info.ext.used_data_blocks = 77;
  const auto processor = CreateProcessor(FileSystemKind::kExt2);
  processor->SetPartitionInfo(info);
  const PartitionInfo result = processor->GetInfo();
  EXPECT_EQ(result.bytes_per_inode, 4096u);
  EXPECT_EQ(result.feature_flags, 0x46u);
  EXPECT_EQ(result.fifos, 3u);
  EXPECT_EQ(result.ext.used_data_blocks, 77u);
}

TEST(ExtProcessor, LoadTellsWhatIsThere) {
  struct Case {
    const char* name;
    // All four bytes at this offset are replaced, so a field of 16 bits takes its neighbour along:
    // 0x10000 at 56 makes the magic number 0 and the state behind it 1.
    size_t offset;
    uint32_t value;
    uint32_t error;
  };
  // 16 MiB have 16384 blocks of 1 KiB, so 16385 is one too many. The high half 0x80000000 makes
  // 2^63 + 16384 blocks; twice that in sectors wraps to 32768, just the size of the partition,
  // which a check after multiplying would accept. 4095 inodes are one short of two groups of 2048.
  const Case cases[] = {
      {"sound", 0x100, 0, 0},
      {"another magic number", 56, 0x10000, 0x70005},
      {"unknown feature", 100, 0x401, 0x7000a},
      {"blocks of 128 KiB", 24, 7, 0x70005},
      {"no blocks", 4, 0, 0x70005},
      {"more blocks than the partition", 4, 16385, 0x70006},
      {"blocks that wrap", 336, 0x80000000, 0x70005},
      {"descriptors of 48 bytes", 252, 48 << 16, 0x70005},
      {"no blocks in a group", 32, 0, 0x70005},
      {"no inodes in a group", 40, 0, 0x70005},
      {"inodes of no size", 88, 0, 0x70005},
      {"first inode", 84, 10, 0x70005},
      {"inodes that do not fit the groups", 0, 4095, 0x70005},
      {"journal in a reserved inode", 224, 7, 0x70005},
      {"revision", 76, 2, 0x7000a},
      {"creator", 72, 1, 0x7000a},
      {"first data block", 20, 0, 0x70005},
      {"clusters", 28, 1, 0x70005},
      {"free blocks", 12, ~0u, 0},  // nobody goes by these sums
      {"free inodes", 16, ~0u, 0},
      {"groups that lie together", 372, 32, 0x70005},
  };
  DiskImage image(16 * kMiB);
  ASSERT_TRUE(image.Run("mke2fs -q -t ext4 -b 1024 -N 4096 -O 64bit,^metadata_csum,uninit_bg $img"))
      << image.output();
  RecordingDisk disk(image.path());
  const std::vector<uint8_t> sound = disk.Read(2, 2);
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    std::vector<uint8_t> superblock = sound;
    StoreLe(&superblock[each.offset], each.value);
    disk.Write(2, superblock);
    uint32_t error = 0;
    try {
      OpenProcessor(Place(disk), FileSystemKind::kExt4);
    } catch (const Common::Error& thrown) {
      error = thrown.Code();
    }
    EXPECT_EQ(error, each.error);
  }
}

TEST(ExtProcessor, RefusesDamagedDescriptors) {
  DiskImage image(16 * kMiB);
  ASSERT_TRUE(image.Run("mke2fs -q -t ext4 -b 1024 -O 64bit,^metadata_csum,uninit_bg $img"));
  RecordingDisk disk(image.path());
  const PartitionInfo info = Record(disk);
  std::vector<uint8_t> descriptors = disk.Read(4, 2);
  // Descriptors have 64 bytes here. The flipped bit moves the position by 2^32 blocks, on a volume
  // of 16384.
  descriptors[64 + 40] ^= 1;  // of the second group: the high part of a position
  disk.Write(4, descriptors);
  EXPECT_THROW(FixupPartition(info, ForMount(info.kind)), CorruptGroupDescriptor);
  EXPECT_TRUE(disk.writes().empty());
}

// Lost descriptors must not replace their copies, which can still save the file system.
TEST(ExtProcessor, RefusesLostDescriptorsWithoutChecksums) {
  DiskImage image(16 * kMiB);
  ASSERT_TRUE(image.Run("mke2fs -q -t ext2 -b 1024 $img"));
  RecordingDisk disk(image.path());
  const PartitionInfo info = Record(disk);
  disk.Write(4, std::vector<uint8_t>(1024));
  EXPECT_THROW(FixupPartition(info, ForMount(info.kind)), CorruptGroupDescriptor);
  EXPECT_TRUE(disk.writes().empty());
}

TEST(ExtProcessor, SetsTheLabelOnly) {
  // With sectors of 4096 bytes the superblock shares its sector with the boot block and the bytes
  // behind it, which must survive the write.
  for (const uint32_t sector_size : {512, 4096}) {
    DiskImage image(16 * kMiB);
    ASSERT_TRUE(image.Run("mke2fs -q -t ext2 -b 4096 -L old $img"));
    RecordingDisk disk(image.path(), sector_size);
    PartitionInfo info = Record(disk);
    std::vector<uint8_t> expected = disk.Read(0, SectorCount(disk));
    // The literal is split because \x9f would otherwise take the e as another hexadecimal digit.
    // The 7 bytes in UTF-8 cover the old label of 3.
    const std::string name =
        "Stra\xc3\x9f"
        "e";
    std::copy_n(name.data(), name.size(), &expected[kSuperblock + 120]);

    ResizeParameters parameters;
    parameters.set_label = true;
    parameters.label = u"Straße";
    SetVolumeLabel(info, parameters);
    EXPECT_EQ(info.label, u"Straße");
    EXPECT_EQ(disk.Read(0, SectorCount(disk)), expected);
  }
}

// Superblocks and descriptors with wrong figures, on a partition with neighbours.
TEST(ExtProcessor, DamagedPartitionsEndInAnErrorOrStayInBounds) {
  std::mt19937 random(11);
  for (const char* options : {"-t ext2 -b 1024 -g 256 -O meta_bg,^resize_inode",
                              "-t ext4 -b 1024 -g 1024 -O 64bit,^metadata_csum,uninit_bg"}) {
    SCOPED_TRACE(options);
    // The disk has 1000 sectors before and after the partition, so a write that goes astray is
    // recorded.
    constexpr uint64_t kStart = 1000;
    DiskImage image(4 * kMiB);
    ASSERT_TRUE(image.Run(std::string("mke2fs -q ") + options + " $img")) << image.output();
    RecordingDisk partition(image.path());
    RecordingDisk disk(kStart + SectorCount(partition) + 1000);
    const std::vector<uint8_t> contents = partition.Read(0, SectorCount(partition));
    disk.Write(kStart, contents);
    PartitionInfo info = Record(partition);
    info.drive = &disk;
    info.start_sector = kStart;

    constexpr size_t kFields[] = {0,  4,  8,  12, 16, 20,  24,  28,  32,  36,  40,
                                  76, 84, 88, 92, 96, 100, 224, 252, 260, 336, 372};
    // Half are single bits, a quarter lie below 5000 and a quarter use all 32 bits.
    const auto number = [&]() -> uint32_t {
      return random() % 2 ? 1u << random() % 32 : random() % 2 ? random() % 5000 : random();
    };
    uint32_t fixed = 0;
    for (int round = 0; round < 5000; ++round) {
      // Each round damages a sound head again, while blocks further in keep what earlier repairs
      // wrote there.
      std::vector<uint8_t> head(contents.begin(), contents.begin() + 4096);
      for (uint32_t count = 1 + random() % 3; count > 0; --count) {
        uint8_t* field = &head[kSuperblock + kFields[random() % std::size(kFields)]];
        StoreLe(field, random() % 2 ? number() : LoadLe<uint32_t>(field) ^ 1u << random() % 32);
      }
      // Descriptors begin at 2048. The first format has 16 of 32 bytes, which fill these 512
      // bytes; the second has 4 of 64, so half of its hits fall behind them.
      if (random() % 2) head[2048 + random() % 512] = random();
      disk.Write(kStart, head);
      try {
        FixupPartition(info, ForMount(info.kind));
        ++fixed;
      } catch (const Common::Error&) {
      }
    }
    // If nearly all rounds were refused, staying in bounds would prove little.
    EXPECT_GT(fixed, 100u);
    EXPECT_TRUE(disk.WroteOnlyWithin({{kStart, SectorCount(partition)}}));
  }
}

}  // namespace
}  // namespace resizer
