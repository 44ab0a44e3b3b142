// Images whose partitions are prepared for writing, in archives of several volumes.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "encryption/key_recovery.h"
#include "fs_processors/errors.h"
#include "image_engine/list/image_list_reader.h"
#include "image_engine/streams/chunk_index.h"
#include "tests/image_engine/mounted_images.h"

namespace resizer {
namespace {

using namespace mounted_images;
using fixtures::Access;
using fixtures::Operation;
using testing::ElementsAre;

// --- Wherever a write fails ----------------------------------------------------------------------

using PlanFailure = void (*)(fixtures::DiskState& disk, int place);

// Lets the first `place` changes to the disk pass and fails those after them: with 2, the third is
// the first to fail. `left` goes on below zero, so the disk does not recover. Reading still works.
void FailFrom(fixtures::DiskState& disk, int place) {
  disk.fail = [left = place](const Access& access) mutable {
    switch (access.operation) {
      case Operation::kCreate:
      case Operation::kWrite:
      case Operation::kFlush:
      case Operation::kDelete:
      case Operation::kMove:
        return left-- > 0 ? Common::Error() : Common::Error(Here(), file_errors::kWriteFailed);
      default:
        return Common::Error();
    }
  };
}

// Reports no error itself. At write number `place`, counted from 0, it leaves room for half of
// that write's bytes, so the write is cut in the middle and the disk stays full.
void FillDisk(fixtures::DiskState& disk, int place) {
  disk.fail = [&disk, left = place](const Access& access) mutable {
    if (access.operation == Operation::kWrite && left-- == 0) disk.budget = access.count / 2;
    return Common::Error();
  };
}

// Changes an image as long as something fails, each time at a later place. Whoever opens it then
// must find one of the `sound` beginnings and be able to read all of it, whether the mounter ended
// in good order or was gone at once. Answers the archive of the run that succeeds.
Files FailEverywhere(const Files& start, PlanFailure plan, bool encrypted,
                     const Parameters& parameters, const std::vector<std::vector<Item>>& sound,
                     const std::function<void(BackupImageMounter&)>& change) {
  // An expected list may be followed by further items, for a change that got through adds its own
  // behind the old ones.
  const auto is_sound = [&](const Files& files) {
    const std::vector<Item> items = ReadItems(files, encrypted);
    return std::ranges::any_of(sound, [&](const std::vector<Item>& expected) {
      return items.size() >= expected.size() &&
             std::equal(expected.begin(), expected.end(), items.begin());
    });
  };
  // Has no upper limit. The loop ends with the first run in which nothing fails, or as soon as an
  // expectation is broken.
  for (int place = 0;; ++place) {
    SCOPED_TRACE(place);
    MemoryDir folder;
    folder.Restore(start);
    // Comes after Restore, so that setting up the files does not count.
    plan(folder.disk(), place);
    std::unique_ptr<BackupImageMounter> image;
    Files crash;
    try {
      image = Mount(folder, encrypted, parameters);
      change(*image);
    } catch (const Common::Error&) {
      // The mounter still exists here, as it was declared outside of the try block: these are the
      // files as they would be if the program ended now. What `change` itself opened has been
      // destroyed by the unwinding.
      crash = folder.Files();
    }
    // Here the mounter ends in order, but with the disk still failing. The failures are lifted
    // afterwards, for reading the files.
    image.reset();
    folder.disk().fail = nullptr;
    folder.disk().budget = ~uint64_t{0};

    const Files files = folder.Files();
    for (const auto& [name, bytes] : start) {
      // A file from the start is either unchanged or deleted. Just a resumed point in time may be
      // written on in place.
      EXPECT_TRUE(!files.contains(name) || files.at(name) == bytes || parameters.resume);
    }
    EXPECT_TRUE(is_sound(files));
    if (crash.empty() || testing::Test::HasFailure()) return files;
    EXPECT_TRUE(is_sound(crash));
  }
}

class InterruptedMount : public testing::TestWithParam<std::tuple<bool, bool>> {};

INSTANTIATE_TEST_SUITE_P(EncryptedAndPreserving, InterruptedMount,
                         testing::Values(std::tuple(false, false), std::tuple(false, true),
                                         std::tuple(true, false), std::tuple(true, true)));

TEST_P(InterruptedMount, LeavesTheImageAsItWas) {
  const bool encrypted = std::get<0>(GetParam());
  Parameters parameters;
  parameters.preserve = std::get<1>(GetParam());
  Bytes written(30 * kSector, 0xab);

  // The second time, it is the partitions of the new point in time that are prepared.
  Files files = MakeArchive(encrypted);
  // kCount is the index of the new point in time, followed by its disk and its partitions; kCount
  // + 2 is the partition made from kFat.
  for (const uint32_t first : {kFat, kCount + 2}) {
    SCOPED_TRACE(first);
    const std::vector<Item> old_items = ReadItems(files, encrypted);
    const auto change = [&](BackupImageMounter& image) {
      std::unique_ptr<VirtualPartitionImage> disk;
      Throw(image.OpenPartitionDisk(first, disk));
      Throw(image.OpenPartitionDisk(first == kFat ? kLast : first + 2, disk));
      Throw(Io(*disk, IoOperation::kWrite, 20, written));
      Throw(Io(*disk, IoOperation::kCommit, 0, written));
      disk.reset();
      Throw(image.Commit());
    };
    if (first == kFat) FailEverywhere(files, FillDisk, encrypted, parameters, {old_items}, change);
    // The archive of this run is the start of the next round.
    files = FailEverywhere(files, FailFrom, encrypted, parameters, {old_items}, change);
    if (HasFailure()) return;

    const std::vector<Item> items = ReadItems(files, encrypted);
    ASSERT_EQ(items.size(), old_items.size() + 5);
    // Nothing was written to this one. Opening it was enough: preparing a FAT partition for
    // writing repairs it.
    EXPECT_TRUE(items[old_items.size() + 2].sectors == Fat().repaired);
    Bytes expected = RawPartition(5).sectors;
    std::ranges::copy(written, expected.begin() + 20 * kSector);
    EXPECT_TRUE(items.back().sectors == expected);
  }
}

// --- Points in time ------------------------------------------------------------------------------

class ImageMounterTest : public testing::Test {
 protected:
  ImageMounterTest() { folder_.Restore(MakeArchive(false)); }

  // Writes `value` to the first sector.
  static void Write(BackupImageMounter& image, uint32_t item, uint8_t value) {
    std::unique_ptr<VirtualPartitionImage> disk;
    Throw(image.OpenPartitionDisk(item, disk));
    Bytes data(kSector, value);
    Throw(Io(*disk, IoOperation::kWrite, 0, data));
    // Commits the partition and not the image; the point in time appears when the caller commits
    // that.
    Throw(Io(*disk, IoOperation::kCommit, 0, data));
  }

  // Each in a volume of its own. The last one is made from the one before.
  void AddPointsInTime() {
    const auto image = Mount(folder_);
    for (const uint8_t value : {1, 2}) {
      Throw(image->AddDiskItem(Disk()));
      Throw(image->AddPartitionItem(RawPartition(1).info, {}));
      Write(*image, image->GetItemCount() - 1, value);
      Throw(image->Commit());
    }
    // Writes to a partition that is already committed, which starts a point in time built upon
    // that one.
    Write(*image, image->GetItemCount() - 1, 3);
    Throw(image->Commit());
  }

  std::vector<Item> Items() { return ReadItems(folder_.Files()); }

  // The kind of each item; for a partition, its source and first byte.
  static std::string Describe(const std::vector<Item>& items) {
    std::string text;
    for (const Item& item : items) {
      // The value of the kind picks the letter: 1 is t, for a point in time, then come disk,
      // group, partition and extra file. "p3:2" is a partition made from item 3 whose first byte
      // is 2.
      text += " tdgpf"[static_cast<uint32_t>(item.kind)];
      if (item.kind != ImageItemKind::kPartition) continue;
      text += std::to_string(item.source) + ":" + std::to_string(item.sectors[0]) + " ";
    }
    return text;
  }

  std::vector<std::u16string> Names() {
    std::vector<std::u16string> names;
    for (const auto& [name, bytes] : folder_.Files()) names.push_back(name);
    return names;
  }

  MemoryDir folder_;
};

TEST_F(ImageMounterTest, EachCommitMakesAPointInTime) {
  auto image = Mount(folder_);
  const Files before = folder_.Files();
  EXPECT_FALSE(image->Commit());
  EXPECT_EQ(folder_.Files(), before);

  // The commits of the partition make no point in time yet. The second write goes on in what the
  // first one prepared, so the count grows by just 1.
  Write(*image, kRaw, 1);
  Write(*image, kRaw, 2);  // goes on
  EXPECT_EQ(image->GetItemCount(), kCount + 1);
  EXPECT_FALSE(image->Commit());
  // The new point in time repeats the disk and the partition in front of the written one, item 2,
  // but not item 5 behind it.
  EXPECT_EQ(Describe(Items()), "tdp0:235 p0:0 fp0:0 tdp2:235 p3:2 ");

  // One partition of the oldest point in time and one of the newest, item 9, in a single commit.
  // The result is one point in time with two disks.
  Write(*image, kLast, 3);
  Write(*image, kCount + 3, 4);
  ASSERT_FALSE(image->SetText(u"Name"));
  EXPECT_FALSE(image->Commit());
  EXPECT_EQ(Describe(Items()),
            "tdp0:235 p0:0 fp0:0 tdp2:235 p3:2 tdp2:235 p3:0 p5:3 dp8:235 p9:4 ");

  image.reset();
  std::unique_ptr<BackupImageReader> reader;
  ASSERT_FALSE(CreateBackupImageReader(OpenArchive(folder_), reader));
  EXPECT_EQ(reader->GetName(), u"Name");
  EXPECT_EQ(reader->GetPitType(kCount), PointInTime::kMounted);
  EXPECT_EQ(reader->GetPitStoredBytes(kCount), 24 * kSector);
  EXPECT_EQ(reader->GetPitCumulativeBytes(kCount), 1000 + kSector);
}

TEST_F(ImageMounterTest, HandsAPartitionOutOnceUntilTheCommit) {
  const auto image = Mount(folder_);
  std::unique_ptr<VirtualPartitionImage> disk;
  std::unique_ptr<VirtualPartitionImage> second;
  Throw(image->OpenPartitionDisk(kRaw, disk));
  EXPECT_EQ(image->OpenPartitionDisk(kRaw, second).Code(), kInternalError);
  Bytes data(kSector, 1);
  Throw(Io(*disk, IoOperation::kWrite, 0, data));

  Throw(image->Commit());  // with what the partition has not committed itself
  EXPECT_EQ(Items().back().sectors[0], 1);
  // The commit of the image has finished the partition, so the old handle is refused, and a
  // further commit finds nothing to do.
  EXPECT_EQ(Io(*disk, IoOperation::kWrite, 0, data).Code(), kInternalError);
  const Files before = folder_.Files();
  EXPECT_FALSE(image->Commit());
  EXPECT_EQ(folder_.Files(), before);
}

TEST_F(ImageMounterTest, CountsWhatAPointInTimeHolds) {
  const auto sizes = [this] {
    std::unique_ptr<BackupImageReader> reader;
    Throw(CreateBackupImageReader(OpenArchive(folder_), reader));
    EXPECT_EQ(reader->GetPitLength(kCount), reader->GetLastPitLength());
    return std::tuple(reader->GetPitStoredBytes(kCount), reader->GetPitCumulativeBytes(kCount),
                      reader->GetPitLength(kCount));
  };
  Bytes data(kSectors * kSector, 1);
  const auto write = [&](uint32_t item, const Parameters& parameters) {
    const auto image = Mount(folder_, false, parameters);
    std::unique_ptr<VirtualPartitionImage> disk;
    for (int i = 0; i < 2; ++i) {
      // In the second pass `disk` still holds the partition when the call is made. This must work,
      // whereas a second pointer would be refused.
      Throw(image->OpenPartitionDisk(item, disk));
      Throw(Io(*disk, IoOperation::kWrite, 0, data));
    }
    Throw(image->Commit());
  };
  write(kRaw, {});
  const auto [stored, cumulative, length] = sizes();
  // Written twice in full, but counted once.
  EXPECT_EQ(stored, data.size());
  Parameters parameters;
  parameters.resume = true;
  // 77 is odd, so 256 successive bytes all differ. Such data takes more room than a run of ones,
  // and the length grows while the counts of data stay.
  for (uint8_t& byte : data) byte = static_cast<uint8_t>(&byte - data.data()) * 77;
  // This is the partition that the first call made from kRaw. With `resume`, its point in time is
  // written on.
  write(kCount + 3, parameters);
  EXPECT_EQ(std::get<0>(sizes()), stored);
  EXPECT_EQ(std::get<1>(sizes()), cumulative);
  EXPECT_GT(std::get<2>(sizes()), length);
}

TEST_F(ImageMounterTest, PointsInTimeCanBeDeleted) {
  AddPointsInTime();
  const Files start = folder_.Files();
  const std::vector<Item> all = Items();
  // The points in time are at 0, 6, 9 and 12. The partition at 14 was made from item 11, which
  // belongs to the one at 9.
  EXPECT_EQ(Describe(all), "tdp0:235 p0:0 fp0:0 tdp0:1 tdp0:2 tdp11:3 ");
  for (const bool preserve : {false, true}) {
    SCOPED_TRACE(preserve);
    folder_.Restore(start);
    Parameters parameters;
    parameters.preserve = preserve;
    const auto remove = [&](uint32_t item) {
      const auto image = Mount(folder_, false, parameters);
      const Common::Error error = image->DeletePit(item);
      EXPECT_FALSE(image->Commit());
      return error.Code();
    };
    EXPECT_EQ(remove(9), kInternalError);  // another one is built upon it
    EXPECT_EQ(remove(7), kInternalError);  // a disk
    EXPECT_EQ(folder_.Files(), start);

    EXPECT_EQ(remove(6), 0u);
    const std::vector<Item> rest = Items();
    // Three items are gone, so the source 11 has become 8. Of the volumes, a3 has been deleted
    // with its point in time, and a6 is new.
    EXPECT_EQ(Describe(rest), "tdp0:235 p0:0 fp0:0 tdp0:2 tdp8:3 ");
    EXPECT_THAT(Names(), ElementsAre(u"a.ext", u"a2.ext", u"a4.ext", u"a5.ext", u"a6.ext"));
    EXPECT_EQ(remove(9), 0u);
    EXPECT_EQ(Describe(Items()), "tdp0:235 p0:0 fp0:0 tdp0:2 ");
    EXPECT_THAT(Names(), ElementsAre(u"a.ext", u"a2.ext", u"a4.ext", u"a7.ext"));
    EXPECT_EQ(remove(0), 0u);
    EXPECT_EQ(Describe(Items()), "tdp0:2 ");
    EXPECT_THAT(Names(), ElementsAre(u"a4.ext", u"a7.ext", u"a8.ext"));
    EXPECT_EQ(remove(0), 0u);
    EXPECT_THAT(Names(), ElementsAre(u"a9.ext"));

    for (const PlanFailure plan : {FillDisk, FailFrom}) {
      // Both the old list and the new one are sound, as the failure may come after the new list
      // has taken effect.
      FailEverywhere(start, plan, false, parameters, {all, rest}, [](BackupImageMounter& image) {
        Throw(image.DeletePit(6));
        Throw(image.Commit());
      });
    }
  }
}

// Goes on in the volume that the last mounter made.
TEST_F(ImageMounterTest, ResumesThePointInTimeOfAnEarlierMounter) {
  Parameters parameters;
  parameters.preserve = true;
  {
    const auto image = Mount(folder_, false, parameters);
    Write(*image, kRaw, 1);
    Throw(image->Commit());
  }
  parameters.resume = true;
  const std::vector<Item> before = Items();
  std::vector<Item> after = before;
  std::fill_n(after[kCount + 3].sectors.begin(), kSector, uint8_t{2});
  for (const PlanFailure plan : {FillDisk, FailFrom}) {
    // The work is done on copies, so both plans start from the same files.
    const Files files = FailEverywhere(folder_.Files(), plan, false, parameters, {before, after},
                                       [](BackupImageMounter& image) {
                                         Write(image, kCount + 3, 2);
                                         Throw(image.Commit());
                                       });
    EXPECT_TRUE(ReadItems(files) == after);
    // Two volumes from the beginning and the one of the earlier mounter; resuming adds none.
    EXPECT_EQ(files.size(), 3u);
  }
  std::unique_ptr<VirtualPartitionImage> disk;  // of a point in time that no mounter made
  EXPECT_EQ(Mount(folder_, false, parameters)->OpenPartitionDisk(kRaw, disk).Code(),
            resizer_errors::kInvalidFormat.code);
}

// --- Refusals ------------------------------------------------------------------------------------

// Writes a partition's chunk index anew, as one whose chunks need other data to be read.
void Deduplicate(fixtures::MemoryFile& file, PartitionItem& partition) {
  ImageRange& range = partition.ranges[PartitionItem::kChunkIndex];
  // Keeps the table as it is and copies four records of the header, which must all be present.
  // Flag 212 is what makes the difference.
  ChunkIndex index = ReadChunkIndex(file, range);
  StoreWriter header;
  for (const uint16_t id : {2, 3, 4, 6}) header.Add(id, *index.header.Find(id));
  header.AddFlag(212);
  Bytes bytes = header.Sort();
  bytes.insert(bytes.begin(), static_cast<uint8_t>(bytes.size()));
  bytes.insert(bytes.end(), index.table.begin(), index.table.end());
  // Moves to the end of the stream too, where WriteExact goes on. The old index stays in the
  // stream, but the item no longer points to it.
  range = {file.seek_end(0), bytes.size()};
  WriteExact(file, bytes.data(), bytes.size());
}

TEST(ImageMounterRefusals, LeavePartitionsOutThatCannotBePrepared) {
  using Spoil = void (*)(fixtures::MemoryFile&, PartitionItem&);
  // The first case spoils nothing and shows that the way through a rewritten list works by itself.
  // In the third, the range begins at 2^40, far behind the end.
  const std::pair<Spoil, uint32_t> cases[] = {
      {[](auto&, PartitionItem&) {}, 0},
      {Deduplicate, resizer_errors::kDeduplicatedArchive.code},
      {[](auto&, PartitionItem& partition) {
         partition.ranges[PartitionItem::kKeptFiles] = {uint64_t{1} << 40, 10};
       },
       resizer_errors::kCorruptArchive.code},
      {[](auto&, PartitionItem& partition) { partition.info.kind = FileSystemKind::kNtfs; },
       resizer_errors::kInvalidFormat.code},
  };
  for (const auto& [spoil, code] : cases) {
    SCOPED_TRACE(code);
    auto file = std::make_unique<fixtures::MemoryFile>(MakeImage(false));
    ImageStreamInfo info;
    ImageListReader reader(*file, info);
    spoil(*file, *info.items.Get<PartitionItem>(kFat));
    ImageFileWriter writer(*file);
    writer.BeginAppend(*file);
    WriteImageList(writer, info);

    // The stream is moved into the mounter but stays at its address, so the reference holds while
    // the mounter keeps it.
    const Bytes& bytes = file->bytes();
    std::unique_ptr<BackupImageMounter> image;
    ASSERT_FALSE(CreateBackupImageMounter(std::move(file), image));
    std::unique_ptr<VirtualPartitionImage> disk;
    EXPECT_EQ(image->OpenPartitionDisk(kFat, disk).Code(), code);
    EXPECT_EQ(disk == nullptr, code != 0);
    EXPECT_FALSE(image->OpenPartitionDisk(kLast, disk));
    EXPECT_FALSE(image->Commit());
    std::unique_ptr<BackupImageReader> committed;
    ASSERT_FALSE(CreateBackupImageReader(std::make_unique<fixtures::MemoryFile>(bytes), committed));
    // The count is the same whether kFat could be prepared or not, so the items behind it keep
    // their places and the one made from kLast is at kCount + 4.
    EXPECT_EQ(committed->GetItemCount(), kCount + 5);
    EXPECT_FALSE(committed->OpenPartitionDisk(kCount + 4, disk));
    // `disk` was declared before `committed` and would otherwise outlive it.
    disk.reset();
  }
}

TEST(ImageMounterRefusals, KeepTheListWhole) {
  MemoryDir folder;
  folder.Restore(MakeArchive(true));
  const Files before = folder.Files();
  auto image = Mount(folder);  // without the key
  std::unique_ptr<VirtualPartitionImage> disk;
  EXPECT_EQ(image->OpenPartitionDisk(kFat, disk).Code(), resizer_errors::kEncryptionFailed.code);
  EXPECT_EQ(image->AddExtraFileItem({}).Code(), resizer_errors::kEncryptionFailed.code);
  EXPECT_FALSE(image->Commit());

  ASSERT_FALSE(image->OpenWithKey(TheKey().blob));
  EXPECT_TRUE(image->AddDiskItem({}));  // no reader would take it
  EncryptionParameters other_key;
  other_key.method = 1;
  EXPECT_EQ(image->SetEncryptionParameters(other_key).Code(), kInternalError);
  EXPECT_FALSE(image->Commit());
  // The files are compared after the mounter is gone, so its destructor is covered as well. The
  // refused calls must not leave anything half-done for a commit to write.
  image.reset();
  EXPECT_EQ(folder.Files(), before);
}

TEST(NewImageTest, IsReadWithItsKey) {
  auto file = std::make_unique<fixtures::MemoryFile>();
  const Bytes& bytes = file->bytes();
  std::unique_ptr<BackupImageMounter> image;
  ASSERT_FALSE(CreateBackupImageMounter(std::move(file), image));
  EncryptionParameters parameters;
  parameters.method = 3;
  parameters.recipients = {{{}, {u'p', u'w'}}};
  ASSERT_FALSE(image->SetEncryptionParameters(parameters));
  ASSERT_FALSE(image->AddDiskItem(Disk()));
  ASSERT_FALSE(image->AddPartitionItem(RawPartition(1).info, {}));
  Bytes data(kSectors * kSector, 7);
  // The first pass fills the partition with 7. At its end `data` becomes 8, and the second pass,
  // shortened to 5 sectors, writes that over the beginning.
  for (const uint64_t count : {kSectors, uint64_t{5}}) {
    std::unique_ptr<VirtualPartitionImage> disk;
    // Item 2 comes behind the point in time and the disk. The handle is released at the end of the
    // pass, so that the partition can be opened again.
    ASSERT_FALSE(image->OpenPartitionDisk(2, disk));
    data.resize(count * kSector);
    ASSERT_FALSE(Io(*disk, IoOperation::kWrite, 0, data));
    ASSERT_FALSE(Io(*disk, IoOperation::kCommit, 0, data));
    std::ranges::fill(data, uint8_t{8});
  }
  ASSERT_FALSE(image->Commit());

  std::unique_ptr<BackupImageReader> reader;
  ASSERT_FALSE(CreateBackupImageReader(std::make_unique<fixtures::MemoryFile>(bytes), reader));
  // The key is recovered with the password from what the image itself stores, so this also shows
  // that the protection info was written.
  Bytes protection_info;
  ASSERT_FALSE(reader->GetProtectionInfo(protection_info));
  std::unique_ptr<Crypto::RecoverKeyProcessor> processor;
  ASSERT_FALSE(CreateRecoverKeyProcessor(protection_info, processor));
  ASSERT_FALSE(processor->UnlockWithPassword(u"pw"));
  EncryptionKeyBlob key;
  ASSERT_FALSE(processor->GetKeyBlob(key));
  ASSERT_FALSE(reader->OpenWithKey(key));

  std::unique_ptr<VirtualPartitionImage> disk;
  ASSERT_FALSE(reader->OpenPartitionDisk(2, disk));
  Bytes expected(kSectors * kSector, 7);
  std::fill_n(expected.begin(), 5 * kSector, uint8_t{8});
  data.resize(expected.size());
  ASSERT_FALSE(Io(*disk, IoOperation::kRead, 0, data));
  EXPECT_TRUE(data == expected);
}

}  // namespace
}  // namespace resizer
