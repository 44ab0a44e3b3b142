// Partitions, disks and files of an image, put where somebody wants them.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <functional>
#include <map>

#include "encryption/create_protection.h"
#include "fs_processors/errors.h"
#include "fs_processors/progress.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/image_engine/image_maker.h"

namespace resizer {
namespace {

using namespace image_maker;
using fixtures::RecordingDisk;
using fixtures::SectorRange;
using testing::ElementsAre;

constexpr uint32_t kSector = 512;

// The place borrows the disk, which must outlive it. Start and count are in the disk's own
// sectors.
PartitionPlace PlaceAt(RecordingDisk& disk, uint64_t start, uint64_t count) {
  PartitionPlace place;
  place.drive = &disk;
  place.sector_size = disk.GetSectorSize();
  place.start_sector = start;
  place.sector_count = count;
  return place;
}

// Each unit is a sector number in four little-endian bytes and then 512 bytes holding its lowest
// byte: sector 3 gives 03 00 00 00, then 03 throughout. The number is cut to 32 bits, so
// 0x1'0000'0002 is stored as 2.
Bytes DiskChunk(uint64_t first, uint64_t count) {
  Bytes units;
  for (uint64_t sector = first; sector < first + count; ++sector) {
    Bytes unit(4 + kSector, static_cast<uint8_t>(sector));
    StoreLe(unit.data(), static_cast<uint32_t>(sector));
    units.insert(units.end(), unit.begin(), unit.end());
  }
  return fixtures::Compress(compression::kZlib, units);
}

// A disk of so many sectors, of which the chunks hold some; each chunk begins with one of
// `sectors`.
DiskItem MakeDisk(ImageMaker& maker, const std::vector<Bytes>& chunks,
                  const std::vector<uint64_t>& sectors, uint64_t sector_count) {
  // The chunks go into the maker's file at once, so this has to run before Finish(); the caller
  // still has to append the returned item.
  StoreWriter header;
  header.AddNumber(2, kSector);
  header.AddNumber(4, uint32_t{8});
  maker.writer.BeginAppend(maker.file);
  DiskItem disk;
  disk.chunk_index = StoreChunks(maker.writer, header, chunks, sectors);
  disk.descriptor.sector_size = kSector;
  // A count of 0 would wrap around here.
  disk.descriptor.last_sector = sector_count - 1;
  disk.descriptor.sectors_per_track = 63;
  disk.descriptor.highest_head = 254;
  return disk;
}

// One image holds a partition for each case and is built twice, in clear and encrypted.
TEST(ImageRestore, PartitionsComeBackAsTheyWere) {
  struct Case {
    ChunkGeometry geometry;
    uint32_t compression;
    bool random_access;
    uint32_t target_sector;
  };
  const Case cases[] = {{{512, 8, 16, 0}, compression::kFast, false, 512},
                        {{512, 1, 30, 17}, compression::kStored, false, 512},
                        {{4096, 3, 5, 14}, compression::kZlib + 9, false, 512},
                        {{512, 8, 9, 8}, compression::kFast, false, 4096},
                        {{512, 4, 9, 0}, compression::kFast, true, 512}};
  EncryptionKeyBlob key;
  Bytes protection_info;
  EncryptionParameters parameters;
  parameters.method = 1;
  parameters.recipients = {{{}, {u'p', u'w'}}};
  // An error counts as true when it is set, so ASSERT_FALSE and EXPECT_FALSE ask for success.
  ASSERT_FALSE(CreateProtectionHeader(parameters, key, protection_info));
  for (const bool encrypted : {false, true}) {
    ImageMaker maker(encrypted ? &key : nullptr);
    if (encrypted) maker.info.protection_info = protection_info;
    // These 488 sectors of 512 bytes do not fill the chunks evenly: the first case has 8 * 16 =
    // 128 to a chunk, so three are full and the last holds 104.
    const Bytes sectors = MakeSectors(4096 * 61, 7);
    for (const Case& each : cases) {
      each.random_access ? maker.AddRandomAccess(each.geometry, sectors)
                         : maker.AddSequential(each.geometry, sectors, each.compression);
    }
    const auto image = OpenImage(maker.Finish());
    if (encrypted) {
      ASSERT_FALSE(image->OpenWithKey(key));
    }
    // The added items are numbered from 1, so case i is item 1 + i.
    for (uint32_t i = 0; i < std::size(cases); ++i) {
      SCOPED_TRACE(i);
      const uint32_t size = cases[i].target_sector;
      // Counted in sectors of the target: 488 of 512 bytes or 61 of 4096.
      const uint64_t count = sectors.size() / size;
      RecordingDisk disk(count + 20, size);
      disk.Write(count + 5, Bytes(size, 0xee));  // the neighbour
      EXPECT_FALSE(image->RestorePartitionSectors(1 + i, PlaceAt(disk, 5, count), {}));
      EXPECT_TRUE(disk.Read(5, count) == sectors);
      EXPECT_TRUE(disk.WroteOnlyWithin({{5, count}}));

      // One sector too few must be noticed before the first write, or the disk would be left half
      // overwritten.
      disk.ForgetWrites();
      EXPECT_EQ(image->RestorePartitionSectors(1 + i, PlaceAt(disk, 5, count - 1), {}).Code(),
                resizer_errors::kResizeImpossible.code);
      EXPECT_TRUE(disk.writes().empty());
      disk.Fail(IoOperation::kWrite, 1);
      EXPECT_EQ(image->RestorePartitionSectors(1 + i, PlaceAt(disk, 5, count), {}).Code(),
                resizer_errors::kWriteFailed.code);
    }
  }
}

// A backup sector by sector takes what lies behind a file system, too.
TEST(ImageRestore, WhatLiesBehindTheFileSystemComesBack) {
  // Chunks have 2 * 8 = 16 sectors. The zeros, sectors 100 to 119, begin and end inside a chunk,
  // and a restore must leave alone what the disk has there.
  Bytes sectors(kSector * 160, 7);
  std::fill_n(sectors.begin() + kSector * 100, kSector * 20, uint8_t{0});  // not in the backup
  ImageMaker maker;
  for (int i = 0; i < 2; ++i) {
    PartitionInfo& info = maker.AddSequential({kSector, 2, 8, 0}, sectors).info;
    // The whole length moves to sector_count before the file system shrinks to 45, which ends it
    // in the middle of a block and of a chunk.
    info.sector_count = info.file_system_sectors;
    info.file_system_sectors = 45;
  }
  const auto image = OpenImage(maker.Finish());
  // 131 cuts through the chunk of sectors 128 to 143, and 45 leaves room for the file system and
  // nothing behind it.
  for (const uint64_t count : {160, 131, 45}) {  // the place may be smaller than the partition was
    SCOPED_TRACE(count);
    Bytes expected = sectors;
    std::fill_n(expected.begin() + kSector * 100, kSector * 20, uint8_t{1});
    std::fill(expected.begin() + kSector * count, expected.end(), uint8_t{1});
    // Both items hold the same sectors, but they were stored separately, so restoring the changes
    // from item 1 to item 2 must leave the disk just as the full restore does.
    const std::function<Common::Error(const PartitionPlace&)> restores[] = {
        [&](auto& place) { return image->RestorePartitionSectors(1, place, {}); },
        [&](auto& place) { return image->RestorePartitionChanges(2, 1, place, {}); }};
    for (const auto& restore : restores) {
      RecordingDisk disk(160);
      disk.Write(0, Bytes(sectors.size(), 1));
      EXPECT_FALSE(restore(PlaceAt(disk, 0, count)));
      EXPECT_TRUE(disk.Read(0, 160) == expected);
    }
  }
}

// A device with a cache tells only at a commit what it could not store.
TEST(ImageRestore, ReportsWhatADeviceCouldNotStore) {
  ImageMaker maker;
  const Bytes sectors(kSector * 160, 7);
  for (int i = 0; i < 2; ++i) {
    PartitionInfo& info = maker.AddSequential({kSector, 2, 8, 0}, sectors).info;
    info.sector_count = info.file_system_sectors;
  }
  maker.info.items.AppendItem(ImageItem(MakeDisk(maker, {DiskChunk(3, 8)}, {3}, 160)));
  const auto image = OpenImage(maker.Finish());
  RecordingDisk disk(160);
  PartitionInfo target;
  static_cast<PartitionPlace&>(target) = PlaceAt(disk, 0, 160);
  target.file_system_sectors = 160;
  const std::function<Common::Error()> restores[] = {
      [&] { return image->RestorePartitionSectors(1, target, {}); },
      [&] { return image->RestorePartitionChanges(2, 1, target, {}); },
      [&] { return image->RestorePartitionTo(1, target, {}, nullptr); },
      [&] { return image->FixupRestoredPartition(1, target, {}); },
      [&] { return image->CopyDisk(3, disk, {}); },
  };
  for (const auto& restore : restores) {
    SCOPED_TRACE(&restore - restores);
    // The writes go through and the commit fails, so a restore that ignores its outcome would
    // report success. The same call on the healed disk shows that nothing else was wrong.
    disk.Fail(IoOperation::kCommit);
    EXPECT_EQ(restore().Code(), resizer_errors::kWriteFailed.code);
    disk.Heal();
    EXPECT_FALSE(restore());
  }
}

// Checks that progress never runs backward. `last` is not reset, so each operation needs an object
// of its own.
struct Reports : ProgressCallback {
  void Report(uint32_t position, uint32_t, uint64_t, uint64_t) override {
    EXPECT_GE(position, last);
    last = position;
    if (cancel && position > 300) *cancel = true;
  }
  std::atomic<uint32_t> last = 0;
  CancelFlag* cancel = nullptr;
};

TEST(ImageRestore, ReportsAndStops) {
  ImageMaker maker;
  const Bytes sectors(kSector * 4000, 0x5c);
  maker.AddSequential({kSector, 8, 64, 0}, sectors);
  const auto image = OpenImage(maker.Finish());
  RecordingDisk disk(4000);
  PartitionPlace place = PlaceAt(disk, 0, 4000);
  Reports reports;
  ResizeParameters parameters;
  parameters.progress = &reports;
  EXPECT_FALSE(image->RestorePartitionSectors(1, place, parameters));
  EXPECT_EQ(reports.last, 1000u);

  // The flag is set before the restore begins and travels in the place, not in the parameters. One
  // write may still slip through before it is noticed.
  CancelFlag cancel = true;
  place.cancel = &cancel;
  disk.ForgetWrites();
  EXPECT_EQ(image->RestorePartitionSectors(1, place, {}).Code(), resizer_errors::kCanceled.code);
  EXPECT_LE(disk.writes().size(), 1u);
  EXPECT_EQ(image->CheckArchive({.cancel = &cancel}).Code(), resizer_errors::kCanceled.code);
}

// An empty list makes it fail, as a tracker does that cannot answer.
struct Tracker : Fdisk::ChangeBlockTracker {
  void GetChangedBlocks(Common::Error& status, const std::string& property,
                        const Fdisk::SectorRange&, std::vector<Fdisk::SectorRange>& out) override {
    EXPECT_EQ(property, "id");
    out = changed;
    status = {};
    if (changed.empty()) status = Common::Error(Here(), snapshot_errors::kChangedBlockTracking);
  }
  std::vector<Fdisk::SectorRange> changed;
};

TEST(ImageRestore, WritesOnlyWhatTheTargetLacks) {
  const ChunkGeometry geometry(kSector, 2, 8, 0);
  Bytes sectors = MakeSectors(kSector * 16 * 10, 3);
  std::fill_n(sectors.begin() + kSector * 16 * 6, kSector * 16, uint8_t{0});  // chunk 6 is absent
  std::fill_n(sectors.begin() + kSector * 16 * 4, kSector * 32, uint8_t{9});  // 4 and 5 are whole
  ImageMaker maker;
  PartitionItem& item = maker.AddSequential(geometry, sectors);
  item.info.sector_count = item.info.file_system_sectors;
  // The digests let a restore compare a chunk with what the disk already has, so they are taken
  // after the last change to `sectors`.
  AddDigests(maker, item, geometry, sectors);
  const auto image = OpenImage(maker.Finish());

  RecordingDisk disk(1000);
  disk.Write(100, sectors);
  // Spoils sector 83 of the partition, which lies in chunk 5 with sectors 80 to 95.
  disk.Write(100 + 16 * 5 + 3, Bytes(kSector, 1));
  const auto restore = [&](Tracker* tracker) {
    PartitionInfo target;
    static_cast<PartitionPlace&>(target) = PlaceAt(disk, 100, 160);
    disk.ForgetWrites();
    ResizeParameters parameters;
    parameters.incremental_restore = true;
    EXPECT_FALSE(image->RestorePartitionTo(1, target, parameters, tracker));
    EXPECT_TRUE(disk.Read(100, 160) == sectors);
    return disk.writes();
  };
  // One wrong sector costs its whole chunk, the 16 sectors from 100 + 80 on. The next run finds no
  // difference and writes nothing.
  EXPECT_THAT(restore(nullptr), ElementsAre(SectorRange{100 + 16 * 5, 16}));
  EXPECT_THAT(restore(nullptr), ElementsAre());
  Tracker tracker;
  // A failing tracker does not fail the restore, which still finds that the disk already matches.
  EXPECT_THAT(restore(&tracker), ElementsAre());  // it knows nothing
  // Ranges count from the start of the partition and need no order. Sectors 96 to 99 lie in chunk
  // 6, which has nothing to write. Sector 79 is the last of chunk 4, which is written again
  // although the disk already matches: the tracker's report takes the place of the comparison.
  tracker.changed = {{16 * 6, 4}, {16 * 5 - 1, 1}};
  EXPECT_THAT(restore(&tracker), ElementsAre(SectorRange{100 + 16 * 4, 16}));
}

// Item 2 grows out of the chunk index of item 1 with a single sector changed, so both share the
// other chunks, and a restore of the changes can leave those alone.
TEST(ImageRestore, WritesOnlyTheChangesSinceAnOlderItem) {
  ImageMaker maker;
  Bytes sectors(kSector * 160, 7);
  const ChunkGeometry geometry(kSector, 2, 8, 0);
  const PartitionItem older = maker.AddSequential(geometry, sectors);

  maker.info.block_size = kBlockSize;
  maker.writer.BeginAppend(maker.file);
  maker.writer.PadToMultiple(kBlockSize);
  BlockStorage blocks(maker.file);
  blocks.SetBlockSize(kBlockSize);
  FreeBlockList free_blocks(blocks, kNoBlock);
  ChunkIndex index = ReadChunkIndex(maker.file, older.ranges[PartitionItem::kChunkIndex]);
  const auto stream =
      RandomAccessStream::Import({maker.file, blocks, 160}, index,
                                 {free_blocks, maker.writer, maker.file, compression::kFast});
  std::fill_n(sectors.begin() + kSector * 50, kSector, uint8_t{8});
  Common::Error status;
  // Sector 50 lies in chunk 50 / 16 = 3, sectors 48 to 63. The commit comes before header_range()
  // is used, so that the new item includes this write.
  stream->Io(status, IoOperation::kWrite, 50, &sectors[kSector * 50], 1);
  stream->Io(status, IoOperation::kCommit, 0, nullptr, 0);
  ASSERT_FALSE(status);
  maker.AddPartition(stream->header_range(), geometry, sectors);
  const auto image = OpenImage(maker.Finish());

  RecordingDisk disk(160);
  ASSERT_FALSE(image->RestorePartitionSectors(1, PlaceAt(disk, 0, 160), {}));
  disk.ForgetWrites();
  EXPECT_FALSE(image->RestorePartitionChanges(2, 1, PlaceAt(disk, 0, 160), {}));
  EXPECT_THAT(disk.writes(), ElementsAre(SectorRange{48, 16}));
  EXPECT_TRUE(disk.Read(0, 160) == sectors);
  // An item cannot serve as its own older item.
  EXPECT_EQ(image->RestorePartitionChanges(1, 1, PlaceAt(disk, 0, 160), {}).Code(),
            resizer_errors::kCorruptIndex.code);
  EXPECT_FALSE(image->CheckArchive({}));
  EXPECT_FALSE(image->CheckItems(std::array{2u}, {}));
}

// --- Disks and files -----------------------------------------------------------------------------

TEST(ImageRestore, DisksHaveTheSectorsThatWereTaken) {
  ImageMaker maker;
  // Lies beyond 32 bits with a lower half of 2, so the number stored in its chunk looks like that
  // of sector 2.
  const uint64_t far = 0x1'0000'0002;
  DiskItem item = MakeDisk(maker, {DiskChunk(3, 8), DiskChunk(11, 2), DiskChunk(far, 4)},
                           {3, 11, far}, far + 11);
  item.descriptor.stored_sectors = 14;
  maker.info.items.AppendItem(ImageItem(item));
  maker.info.items.AppendItem(ImageItem(DiskItem{item.descriptor, {}}));
  const auto image = OpenImage(maker.Finish());
  EXPECT_EQ(image->OpenDisk(0), nullptr);
  const auto disk = image->OpenDisk(1);
  ASSERT_NE(disk, nullptr);

  // Compares the data only after a successful read, by the first byte of each sector, which
  // DiskChunk took from its number.
  const auto read = [&](uint64_t first, uint64_t count) {
    Bytes data(count * kSector);
    Common::Error status;
    disk->Io(status, IoOperation::kRead, first, data.data(), count);
    for (uint64_t i = 0; i < count && !status; ++i) {
      EXPECT_EQ(data[i * kSector], static_cast<uint8_t>(first + i));
    }
    return status.Code();
  };
  EXPECT_EQ(read(3, 10), 0u);
  EXPECT_EQ(read(10, 1), 0u);
  EXPECT_EQ(read(far + 1, 3), 0u);
  // One sector that was not taken fails the whole read: 2 lies before the first chunk, 13 and far
  // + 4 behind the end of one. The last start shares its lower half with `far`, so the upper half
  // must count too.
  for (const auto& [first, count] :
       {std::pair<uint64_t, uint64_t>{2, 1}, {12, 2}, {far + 3, 2}, {2, 2}, {0x2'0000'0002, 1}}) {
    EXPECT_EQ(read(first, count), resizer_errors::kSectorNotInBackup.code) << first;
  }

  RecordingDisk target(far + 11);
  EXPECT_FALSE(image->CopyDisk(1, target, {}));
  EXPECT_THAT(target.writes(),
              ElementsAre(SectorRange{3, 8}, SectorRange{11, 2}, SectorRange{far, 4}));
  EXPECT_EQ(target.Read(12, 1)[7], 12);
  EXPECT_EQ(image->CopyDisk(2, target, {}).Code(), kInternalError);  // nothing was taken of it
  EXPECT_FALSE(image->CheckArchive({}));
}

TEST(ImageRestore, FilesReadFromAnyPosition) {
  ImageMaker maker;
  const Bytes data = MakeSectors(2500, 5);
  std::vector<Bytes> records;
  for (size_t at = 0; at < data.size(); at += 1000) {
    records.push_back(fixtures::Compress(
        compression::kZlib, std::span(data).subspan(at, std::min<size_t>(1000, 2500 - at))));
  }
  StoreWriter header;
  // The size that the data is cut into above; the last record holds just 500 bytes.
  header.AddNumber(4, uint32_t{1000});
  maker.writer.BeginAppend(maker.file);
  ExtraFileItem item;
  item.descriptor = {u"file", data.size()};
  item.chunk_index = StoreChunks(maker.writer, header, records);
  maker.info.items.AppendItem(ImageItem(item));
  maker.info.items.AppendItem(ImageItem(ExtraFileItem{}));
  const auto image = OpenImage(maker.Finish());
  EXPECT_EQ(image->OpenExtraFile(0), nullptr);
  EXPECT_EQ(image->OpenExtraFile(2)->size(), 0u);
  const auto file = image->OpenExtraFile(1);
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(file->size(), 2500u);
  // In turn: everything, two bytes across the joint at 1000, five asked for where one is left, and
  // one at the very end, where none is. Running past the end shortens `done` and is no error.
  for (const auto& [from, count] : {std::pair{0, 2500}, {999, 2}, {2499, 5}, {2500, 1}}) {
    Bytes read(count);
    uint64_t done = 0;
    file->seek_set(from);
    file->read(read.data(), count, done);
    ASSERT_EQ(done, std::min<uint64_t>(count, 2500 - from));
    EXPECT_TRUE(std::equal(read.begin(), read.begin() + done, data.begin() + from));
  }
  EXPECT_FALSE(file->has_error());
  EXPECT_FALSE(image->CheckArchive({}));
}

// --- Damage --------------------------------------------------------------------------------------

// Uses whatever there is, and answers whether the check found nothing.
bool UseEverything(Bytes bytes) {
  // Calls may fail on a damaged image, so their errors are dropped; what matters is that they
  // return. The answer comes from opening the image and from the check at the end.
  std::unique_ptr<BackupImageReader> image;
  if (CreateBackupImageReader(std::make_unique<Archive>(std::move(bytes)), image)) return false;
  RecordingDisk disk(100);
  // Items of the wrong kind are handed to these calls as well, and in the last round item + 1 is
  // past the end.
  for (uint32_t item = 0; item < image->GetItemCount(); ++item) {
    PartitionInfo target;
    static_cast<PartitionPlace&>(target) = PlaceAt(disk, 0, 100);
    ResizeParameters parameters;
    parameters.incremental_restore = true;
    image->RestorePartitionTo(item, target, parameters, nullptr);
    image->RestorePartitionChanges(item + 1, item, PlaceAt(disk, 0, 100), {});
    image->CopyDisk(item, disk, {});
    std::vector<StoredFileNote> notes;
    std::string text;
    image->ReadPartitionFileList(item, notes);
    image->ReadPitMetadata(item, text);
    image->PrefetchPartitionMetadata(std::array{item});
    if (const auto file = image->OpenExtraFile(item)) {
      uint64_t done;
      Bytes read(3000);
      file->read(read.data(), read.size(), done);
    }
  }
  Archive output;
  ImageFileWriter writer(output);
  ImageStreamInfo info;
  image->ClonePits({.writer = writer, .output = output, .info = info}, std::array{0u}, {});
  return !image->CheckArchive({});
}

TEST(ImageDamage, EndsInAnError) {
  const ChunkGeometry geometry(kSector, 2, 4, 0);
  const Bytes sectors = MakeSectors(kSector * 40, 5);
  ImageMaker maker;
  AddDigests(maker, maker.AddSequential(geometry, sectors), geometry, sectors);
  maker.AddRandomAccess(geometry, sectors);
  maker.info.items.AppendItem(
      ImageItem(MakeDisk(maker, {DiskChunk(3, 8), DiskChunk(11, 2)}, {3, 11}, 100)));
  // Finish() appends behind this position, so damage from here on hits what it wrote, not the
  // chunks.
  const uint64_t list = maker.file.bytes().size();
  const Bytes sound = maker.Finish();
  ASSERT_TRUE(UseEverything(sound));

  std::mt19937 random(1);
  int found = 0;
  constexpr int kRounds = 60;
  for (int round = 0; round < kRounds; ++round) {
    Bytes bytes = sound;
    // Even rounds may hit any byte, odd ones the part behind `list`. Each flips one to four bits,
    // as round % 4 is 0 to 3.
    const uint64_t from = round % 2 == 0 ? 0 : list;
    for (int i = 0; i < 1 + round % 4; ++i) {
      bytes[from + random() % (bytes.size() - from)] ^= 1 << random() % 8;
    }
    found += !UseEverything(std::move(bytes));
  }
  // More than 15 of the 60 rounds must be noticed. Asking for all would be too much, since two
  // flips can cancel each other out.
  EXPECT_GT(found, kRounds / 4);
}

}  // namespace
}  // namespace resizer
