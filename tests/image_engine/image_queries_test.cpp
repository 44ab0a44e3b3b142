// What an image tells beside its data, and its file systems seen from outside.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fs_processors/errors.h"
#include "image_engine/reader/snapshot_emulation.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/image_engine/image_maker.h"
#include "tests/image_engine/mounted_images.h"

namespace resizer {
namespace {

using namespace image_maker;
using testing::ElementsAre;

// The notes of a partition's files end in their checksum.
Bytes FileNotes(std::string_view notes) {
  Bytes bytes(notes.begin(), notes.end());
  const uint32_t sum = Adler32Large(bytes);
  for (int i = 0; i < 4; ++i) bytes.push_back(static_cast<uint8_t>(sum >> 8 * i));
  return bytes;
}

TEST(ImageQueries, TellWhatWasStoredWithPointsInTimeAndPartitions) {
  using namespace std::string_view_literals;
  ImageMaker maker;
  PartitionItem& partition = maker.AddSequential({512, 1, 8, 0}, Bytes(512 * 8, 1));
  const auto add = [&](const Bytes& bytes) {
    maker.writer.OpenSegment();
    const ImageRange range{maker.writer.position(), bytes.size()};
    maker.writer.Write(bytes, DataClass::kMetadata);
    maker.writer.CloseSegment();
    return range;
  };
  const std::string text = "<made>by hand</made>";
  maker.info.items.Get<PointInTime>(0)->metadata =
      add(fixtures::Compress(compression::kZlib, Bytes(text.begin(), text.end())));
  partition.ranges[PartitionItem::kFileList] =
      add(FileNotes("one\0\xc3\xa9\0\2\0ab"
                    "two\0\0\0\0"sv));
  StoreWriter properties;
  properties.Add(0x8013, Bytes{'v', '1'});
  partition.ranges[PartitionItem::kProperties] = add(properties.Sort());
  maker.AddSequential({512, 1, 8, 0}, Bytes(512 * 8, 1)).ranges[PartitionItem::kFileList] =
      add(FileNotes("one\0two\0\3\0ab"sv));
  const auto image = OpenImage(maker.Finish());

  std::string read = "old";
  EXPECT_FALSE(image->ReadPitMetadata(0, read));
  EXPECT_EQ(read, text);
  EXPECT_EQ(image->ReadPitMetadata(1, read).Code(), kInternalError);
  std::vector<StoredFileNote> notes;
  EXPECT_FALSE(image->ReadPartitionFileList(1, notes));
  EXPECT_THAT(notes, ElementsAre(StoredFileNote{u"one", u"\u00e9", {'a', 'b'}},
                                 StoredFileNote{u"two", u"", {}}));
  EXPECT_EQ(image->ReadPartitionFileList(2, notes).Code(), resizer_errors::kCorruptArchive.code);
  EXPECT_EQ(image->ReadPartitionFileList(0, notes).Code(), resizer_errors::kInvalidFormat.code);
  EXPECT_FALSE(image->ReadPartitionProperty(1, read));
  EXPECT_EQ(read, "v1");
  EXPECT_FALSE(image->ReadPartitionProperty(2, read));
  EXPECT_EQ(read, "");
}

TEST(ImageQueries, TellTheVolumesOfAPointInTime) {
  using namespace mounted_images;
  fixtures::MemoryDir folder;
  folder.Restore(MakeArchive(false));
  {
    const auto mounter = Mount(folder);
    std::unique_ptr<VirtualPartitionImage> disk;
    ASSERT_FALSE(mounter->OpenPartitionDisk(kRaw, disk));
    disk.reset();
    ASSERT_FALSE(mounter->Commit());
  }
  std::unique_ptr<BackupImageReader> image;
  ASSERT_FALSE(CreateBackupImageReader(OpenArchive(folder), image));
  std::vector<ArchiveVolume> first, second;
  EXPECT_FALSE(image->GetPitVolumes(0, first));
  EXPECT_FALSE(image->GetPitVolumes(kCount, second));
  ASSERT_EQ(first.size(), 2u);
  ASSERT_EQ(second.size(), 1u);
  EXPECT_EQ(first[0].start, 0u);
  EXPECT_EQ(first[1].start, first[0].size);
  EXPECT_EQ(second[0].start, first[1].start + first[1].size);
  EXPECT_EQ(second[0].number, 2u);
}

TEST(ImageQueries, LookIntoFileSystems) {
  using mounted_images::Fat;
  ImageMaker maker;
  PartitionItem& item = maker.AddSequential({512, 1, 24, 0}, Fat().repaired);
  item.info = Fat().info;
  item.info.valid = false;
  maker.AddSequential({512, 1, 24, 0}, Bytes(512 * 24 * 3, 7));
  const Bytes bytes = maker.Finish();
  auto file = std::make_unique<Archive>(bytes, 1 << 20);
  std::unique_ptr<BackupImageReader> image;
  ASSERT_FALSE(CreateBackupImageReader(std::move(file), image));

  PartitionInfo info;
  CancelFlag cancel = true;
  info.cancel = &cancel;
  EXPECT_EQ(image->AnalyzePartitionItem(1, info).Code(), resizer_errors::kCanceled.code);
  cancel = false;
  EXPECT_FALSE(image->AnalyzePartitionItem(1, info));
  EXPECT_EQ(info.cancel, &cancel);
  EXPECT_TRUE(info.valid);
  PartitionInfo same;
  PartitionDescriptor descriptor;
  EXPECT_FALSE(image->GetPartition(1, same, descriptor));
  EXPECT_TRUE(same.valid);
  EXPECT_EQ(same.free_blocks, info.free_blocks);

  EXPECT_EQ(image->FilterPartitionFiles(1, nullptr, 0).Code(), kInternalError);
  std::vector<std::unique_ptr<VirtualPartitionImage>> disks;
  EXPECT_FALSE(image->OpenPartitionDisks(std::array{1u, 2u}, nullptr, disks));
  ASSERT_EQ(disks.size(), 2u);
  EXPECT_EQ(disks[1]->LastSector(), 24u * 3 - 1);
  EXPECT_FALSE(image->PrefetchPartitionMetadata(std::array{1u, 2u}));
  EXPECT_TRUE(image->PrefetchPartitionMetadata(std::array{0u}));
}

// A backup may have taken all sectors, and an analysis is the first to find where the file system
// ends.
TEST(ImageQueries, PartitionsMayGoOnBehindTheirFileSystems) {
  using mounted_images::Fat;
  const ChunkGeometry geometry(512, 1, 24, 0);
  Bytes sectors = Fat().repaired;
  sectors.resize(sectors.size() + 3 * geometry.chunk_bytes(), 7);
  ImageMaker maker;
  for (const bool random_access : {false, true}) {
    PartitionItem& item = random_access ? maker.AddRandomAccess(geometry, sectors)
                                        : maker.AddSequential(geometry, sectors);
    item.info = Fat().info;
    item.info.valid = false;
    item.info.file_system_sectors = item.info.sector_count = sectors.size() / 512;
    if (!random_access) AddDigests(maker, item, geometry, sectors);
  }
  const auto image = OpenImage(maker.Finish());
  for (const uint32_t item : {1, 2}) {
    SCOPED_TRACE(item);
    PartitionInfo info;
    ASSERT_FALSE(image->AnalyzePartitionItem(item, info));
    ASSERT_EQ(info.file_system_sectors, Fat().info.file_system_sectors);
    std::unique_ptr<VirtualPartitionImage> disk;
    EXPECT_FALSE(image->OpenPartitionDisk(item, disk));

    fixtures::RecordingDisk target(info.file_system_sectors);
    PartitionInfo place;
    PartitionInfoFromSnapshotDrive(place, &target);
    EXPECT_FALSE(image->RestorePartitionSectors(item, place, {}));
    EXPECT_TRUE(target.Read(0, info.file_system_sectors) == Fat().repaired);
  }
  EXPECT_FALSE(image->CheckArchive({}));
}

TEST(SnapshotEmulation, OnlyReads) {
  fixtures::RecordingDisk disk(10);
  disk.Write(9, Bytes(512, 4));
  SnapshotEmulation volume(disk);
  Bytes sector(512);
  Common::Error status;
  volume.Io(status, IoOperation::kRead, 9, sector.data(), 1);
  EXPECT_FALSE(status);
  EXPECT_EQ(sector[5], 4);
  volume.Io(status, IoOperation::kRead, 9, nullptr, 1);  // an announcement
  EXPECT_FALSE(status);
  volume.Io(status, IoOperation::kCommit, 0, nullptr, 0);
  EXPECT_EQ(status.Code(), kInternalError);
  std::vector<Fdisk::SectorRange> changed;
  volume.GetChangedBlocks(status, "", {0, 10}, changed);
  EXPECT_EQ(status.Code(), snapshot_errors::kChangedBlockTracking.code);
  volume.GetVolumeList(status);
  EXPECT_EQ(status.Code(), snapshot_errors::kVolumeList.code);
}

}  // namespace
}  // namespace resizer
