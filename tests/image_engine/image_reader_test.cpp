// Images opened as the rest of the library does it, and their partitions read through the view.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "encryption/create_protection.h"
#include "fs_processors/errors.h"
#include "kernel/times.h"
#include "tests/image_engine/image_maker.h"

namespace resizer {
namespace {

using namespace image_maker;
using testing::ElementsAre;
using testing::Pair;

std::unique_ptr<VirtualPartitionImage> OpenDisk(BackupImageReader& image, uint32_t item) {
  std::unique_ptr<VirtualPartitionImage> disk;
  EXPECT_FALSE(image.OpenPartitionDisk(item, disk));
  return disk;
}

// Reads at random places until `rounds` are over or something is wrong.
bool ReadsAs(Fdisk::SimpleDisk& disk, const Bytes& sectors, int rounds, uint32_t seed = 1) {
  const uint32_t size = disk.GetSectorSize();
  const uint64_t count = sectors.size() / size;
  if (SectorCount(disk) != count) return false;
  std::mt19937 random(seed);
  while (rounds-- > 0) {
    const uint64_t first = rounds == 0 ? 0 : random() % count;
    const uint64_t length = rounds == 0 ? count : 1 + random() % (count - first);
    Bytes read(length * size);
    Common::Error status;
    disk.Io(status, IoOperation::kRead, first, read.data(), length);
    if (status || !std::equal(read.begin(), read.end(), sectors.begin() + first * size)) {
      return false;
    }
  }
  return true;
}

TEST(ImageReaderTest, ReadsPartitionsAsTheyWere) {
  struct Case {
    ChunkGeometry geometry;
    uint32_t compression;
    bool random_access;
    Bytes sectors;
  };
  const std::vector<Case> cases = {
      {{512, 8, 16, 0}, compression::kFast, false, MakeSectors(512 * 1001, 1)},
      {{512, 1, 30, 17}, compression::kStored, false, MakeSectors(512 * 333, 2)},
      {{4096, 3, 5, 14}, compression::kZlib + 9, false, MakeSectors(4096 * 61, 3)},
      {{512, 4, 9, 0}, compression::kFast, true, MakeSectors(512 * 500, 4)},
      {{512, 1, 1, 0}, compression::kFast, false, Bytes(512)},
  };
  EncryptionKeyBlob key;
  Bytes protection_info;
  EncryptionParameters parameters;
  parameters.method = 3;
  parameters.recipients = {{{}, {u'p', u'w'}}};
  ASSERT_FALSE(CreateProtectionHeader(parameters, key, protection_info));

  for (const bool encrypted : {false, true}) {
    SCOPED_TRACE(encrypted);
    ImageMaker maker(encrypted ? &key : nullptr);
    if (encrypted) maker.info.protection_info = protection_info;
    for (const Case& c : cases) {
      if (c.random_access) {
        maker.AddRandomAccess(c.geometry, c.sectors);
      } else {
        maker.AddSequential(c.geometry, c.sectors, c.compression);
      }
    }
    const auto image = OpenImage(maker.Finish());
    ASSERT_TRUE(image);
    EXPECT_EQ(image->IsEncrypted(), encrypted);
    if (encrypted) {
      EXPECT_EQ(image->GetItemCount(), 0u);
      EXPECT_EQ(image->GetLastPitTime(), 1'000'000'000u);
      EncryptionKeyBlob wrong = key;
      wrong.back() ^= 1;
      EXPECT_TRUE(image->OpenWithKey(wrong));
      EXPECT_TRUE(image->IsEncrypted());
      EXPECT_FALSE(image->OpenWithKey(key));
      EXPECT_FALSE(image->IsEncrypted());
    }
    ASSERT_EQ(image->GetItemCount(), 1 + cases.size());
    for (uint32_t i = 0; i < cases.size(); ++i) {
      const auto disk = OpenDisk(*image, i + 1);
      ASSERT_TRUE(disk);
      EXPECT_TRUE(ReadsAs(*disk, cases[i].sectors, 40)) << i;
    }
  }
}

TEST(ImageReaderTest, RefusesAnImageWithoutItems) {
  EncryptionKeyBlob key;
  ImageStreamInfo info;
  EncryptionParameters parameters;
  parameters.method = 1;
  parameters.recipients = {{{}, {u'p', u'w'}}};
  for (const bool is_protected : {false, true}) {
    if (is_protected) {
      ASSERT_FALSE(CreateProtectionHeader(parameters, key, info.protection_info));
    }
    auto file = std::make_unique<fixtures::MemoryFile>();
    ImageFileWriter writer(*file);
    WriteImageList(writer, info);
    std::unique_ptr<BackupImageReader> image;
    EXPECT_EQ(CreateBackupImageReader(std::move(file), image).Code(),
              resizer_errors::kCorruptArchive.code);
  }
}

TEST(ImageReaderTest, PartitionsCanBeReadFromAnyThread) {
  const ChunkGeometry geometry(512, 1, 8, 0);
  const Bytes sectors[] = {MakeSectors(512 * 64, 1), MakeSectors(512 * 64, 2)};
  ImageMaker maker;
  maker.AddSequential(geometry, sectors[0]);
  maker.AddRandomAccess(geometry, sectors[1]);
  const auto image = OpenImage(maker.Finish());
  const std::unique_ptr<VirtualPartitionImage> disks[] = {OpenDisk(*image, 1), OpenDisk(*image, 2)};

  std::vector<std::thread> threads;
  int good[4] = {};
  for (uint32_t i = 0; i < 4; ++i) {
    threads.emplace_back([&, i] { good[i] = ReadsAs(*disks[i % 2], sectors[i % 2], 300, i); });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_THAT(good, ElementsAre(1, 1, 1, 1));
}

TEST(ImageReaderTest, TellsKeptFilesAndPositions) {
  // Chunks of 4 blocks with 2 sectors; the grid begins a sector early. The second chunk is zeros.
  Bytes sectors(512 * 23, 1);
  std::fill_n(sectors.begin() + 512 * 7, 512 * 8, uint8_t{0});
  ImageMaker maker;
  PartitionItem& partition = maker.AddSequential({512, 2, 4, 1}, sectors);
  partition.ranges[PartitionItem::kKeptFiles] = {maker.file.size(), 2};
  maker.writer.BeginAppend(maker.file);
  maker.writer.WriteRaw(Bytes{0x05, 0x80});
  maker.AddSequential({512, 2, 4, 1}, sectors);
  const Bytes bytes = maker.Finish();
  const auto image = OpenImage(bytes);

  const auto disk = OpenDisk(*image, 1);
  ASSERT_EQ(disk->GetKeptFiles().count(), 16u);
  EXPECT_EQ(disk->GetKeptFiles().CountSetBits(), 3u);
  EXPECT_TRUE(disk->GetKeptFiles().Test(15));
  EXPECT_EQ(OpenDisk(*image, 2)->GetKeptFiles().count(), 0u);

  EXPECT_EQ(disk->GetPhysicalPosition(0), 0u);  // where the image begins
  EXPECT_EQ(disk->GetPhysicalPosition(1), 1u);
  EXPECT_EQ(disk->GetPhysicalPosition(6), 3u);
  EXPECT_EQ(disk->GetPhysicalPosition(7), 0u);
  EXPECT_GT(disk->GetPhysicalPosition(15), 3u);
  EXPECT_EQ(disk->GetPhysicalPosition(~uint64_t{0} / 2), 0u);
}

TEST(ImageReaderTest, DescribesItsItems) {
  const Identifier identifier = {1, 2, 3};
  ImageMaker maker;
  maker.info.name = u"Name";
  DiskItem disk;
  disk.descriptor.last_sector = 99;
  disk.descriptor.sectors_per_track = 63;
  disk.descriptor.name = u"C";
  maker.info.items.AppendItem(ImageItem(disk));
  maker.AddSequential({512, 1, 1, 0}, Bytes(512, 1)).descriptor.sector_by_sector = true;
  PointInTime point;
  point.time = 5'000'000;
  point.type = PointInTime::kMounted;
  point.identifier = identifier;
  point.length = 7;
  point.data_size = 8;
  point.cumulative_data_size = 9;
  maker.info.items.AppendItem(ImageItem(point));
  GroupDescriptor members;
  members.members = {3};
  maker.info.items.AppendItem(ImageItem(members));
  ExtraFileItem extra_file;
  extra_file.descriptor.size = 4;
  maker.info.items.AppendItem(ImageItem(extra_file));
  const uint64_t data_size = maker.file.size();
  const auto image = OpenImage(maker.Finish());

  EXPECT_EQ(image->GetName(), u"Name");
  EXPECT_EQ(image->GetDataSize(), data_size);
  EXPECT_EQ(image->GetPitName(3), u"Name");
  EXPECT_EQ(image->GetPitTime(0), 1'000'000'000u);
  const auto local_time = static_cast<uint32_t>(5'000'000 + TimeZoneBiasMilliseconds() / 1000);
  EXPECT_EQ(image->GetPitTime(3), local_time);
  EXPECT_EQ(image->GetLastPitTime(), local_time);
  EXPECT_EQ(image->GetLastPitType(), PointInTime::kMounted);
  ASSERT_TRUE(image->GetLastPitIdentifier());
  EXPECT_EQ(*image->GetLastPitIdentifier(), identifier);
  EXPECT_EQ(image->GetLastPitLength(), 7u);
  EXPECT_EQ(image->GetLastPitStoredBytes(), 8u);
  EXPECT_EQ(image->GetLastPitCumulativeBytes(), 9u);
  EXPECT_EQ(image->GetPitStoredBytes(3), 8u);
  EXPECT_FALSE(image->LastPitHasFlaggedPartition());  // the flagged one is older

  DiskDescriptor disk_descriptor;
  EXPECT_FALSE(image->GetDiskDescriptor(1, disk_descriptor));
  EXPECT_EQ(disk_descriptor.name, u"C");
  GroupDescriptor group;
  EXPECT_FALSE(image->GetGroupDescriptor(4, group));
  EXPECT_THAT(group.members, ElementsAre(3));
  ExtraFileDescriptor file;
  EXPECT_FALSE(image->GetExtraFileDescriptor(5, file));
  EXPECT_EQ(file.size, 4u);

  for (const uint32_t item : {1u, 6u, ~0u}) {  // neither a point in time nor a partition
    EXPECT_EQ(image->GetPitIdentifier(item), nullptr);
    EXPECT_EQ(image->GetPitTime(item), 0u);
    std::unique_ptr<VirtualPartitionImage> partition;
    EXPECT_EQ(image->OpenPartitionDisk(item, partition).Code(),
              resizer_errors::kInvalidFormat.code);
    EXPECT_EQ(image->GetExtraFileDescriptor(item, file).Code(),
              resizer_errors::kInvalidFormat.code);
  }
  EXPECT_EQ(image->SetEncryptionParameters({}).Code(), kInternalError);
}

TEST(ImageReaderTest, ControlsItsArchive) {
  ImageMaker maker;
  maker.AddSequential({512, 1, 1, 0}, MakeSectors(512 * 20, 1));
  PointInTime later;
  later.start_offset = 250;
  maker.info.items.AppendItem(ImageItem(later));
  const Bytes bytes = maker.Finish();

  auto stream = std::make_unique<Archive>(bytes, /*volume_length=*/100);
  Archive& archive = *stream;
  std::unique_ptr<BackupImageReader> image;
  ASSERT_FALSE(CreateBackupImageReader(std::move(stream), image));
  EXPECT_TRUE(image->Preload(0));
  EXPECT_TRUE(image->Preload(2));
  EXPECT_FALSE(image->Preload(1));
  EXPECT_THAT(archive.preloaded, ElementsAre(Pair(0, 200), Pair(250, bytes.size() - 250)));
  EXPECT_FALSE(image->Dismount());
  EXPECT_EQ(archive.dismounts, 1);

  image = OpenImage(bytes);  // knows none of that
  EXPECT_TRUE(image->Preload(0));
  EXPECT_TRUE(image->Preload(2));
  EXPECT_FALSE(image->Dismount());
}

TEST(ImageReaderTest, RefusesWhatIsNoImage) {
  auto image = OpenImage([] {
    ImageMaker maker;
    return maker.Finish();
  }());
  const auto open = [&](std::unique_ptr<ri_file> stream) {
    const Common::Error error = CreateBackupImageReader(std::move(stream), image);
    EXPECT_EQ(image, nullptr);
    return error;
  };
  EXPECT_EQ(open(nullptr).Code(), resizer_errors::kReadFailed.code);
  auto failed = std::make_unique<Archive>();
  failed->set_error(Common::Error(Here(), file_errors::kNotFound));
  const Common::Error error = open(std::move(failed));
  EXPECT_EQ(error.Code(), resizer_errors::kReadFailed.code);
  EXPECT_EQ(error.Suberror().Code(), file_errors::kNotFound.code);
  EXPECT_EQ(open(std::make_unique<Archive>()).Code(), resizer_errors::kCorruptArchive.code);
}

// Opens and reads everything, and answers whether all of it worked.
bool ReadEverything(Bytes bytes) {
  std::unique_ptr<BackupImageReader> image;
  if (CreateBackupImageReader(std::make_unique<Archive>(std::move(bytes)), image)) return false;
  bool good = true;
  for (uint32_t item = 0; item < image->GetItemCount(); ++item) {
    if (image->GetItemKind(item) != ImageItemKind::kPartition) continue;
    std::unique_ptr<VirtualPartitionImage> disk;
    Common::Error status = image->OpenPartitionDisk(item, disk);
    if (!status) {
      constexpr uint64_t kMost = 64 << 10;
      const uint64_t count = std::min(SectorCount(*disk), kMost / disk->GetSectorSize());
      Bytes read(count * disk->GetSectorSize());
      disk->Io(status, IoOperation::kRead, 0, read.data(), count);
      disk->GetPhysicalPosition(disk->LastSector());
    }
    good = good && !status;
  }
  return good;
}

TEST(ImageReaderTest, HostileImagesEndInAnError) {
  const ChunkGeometry geometry(512, 2, 4, 0);
  ImageMaker maker;
  maker.AddSequential(geometry, Bytes(512 * 20, 1));
  PartitionItem& partition = maker.AddRandomAccess(geometry, Bytes(512 * 20, 1));
  const uint64_t header = partition.ranges[PartitionItem::kChunkIndex].offset;
  const uint64_t list = maker.file.size();
  const Bytes sound = maker.Finish();
  ASSERT_TRUE(ReadEverything(sound));

  // An image with blocks that does not tell their size.
  maker.info.block_size = 0;
  EXPECT_FALSE(ReadEverything(maker.Finish()));

  for (size_t size = 0; size < sound.size(); size += 7) {
    EXPECT_FALSE(ReadEverything({sound.begin(), sound.begin() + size})) << size;
    EXPECT_FALSE(ReadEverything({sound.end() - size, sound.end()})) << size;
  }

  std::mt19937 random(1);
  int failures = 0;
  constexpr int kRounds = 3000;
  for (int round = 0; round < kRounds; ++round) {
    Bytes bytes = sound;
    const uint64_t from = round % 3 == 0 ? 0 : round % 3 == 1 ? header : list;
    const uint64_t length = from == header ? 40 : bytes.size() - from;
    for (int i = 0; i < 1 + round % 4; ++i) bytes[from + random() % length] ^= 1 << random() % 8;
    failures += !ReadEverything(std::move(bytes));
  }
  EXPECT_GT(failures, kRounds / 4);
}

}  // namespace
}  // namespace resizer
