// Damaged NTFS volumes: whatever is wrong on them, calls end, and write nothing outside.
#include <random>

#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/mft.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/index.h"
#include "tests/fs_drivers/ntfs/ntfs_volume.h"

namespace {

using namespace ntfs_volume;

// Reads all that can be read. Folders may lead to themselves, so it only goes down so far.
void ReadEverything(rio_dir& folder, int depth) {
  // A failed begin gives null, so the loop below tests the pointer before it asks for anything.
  const std::unique_ptr<i_dir::iterator> entry(folder.begin());
  std::vector<uint8_t> buffer(100'000);
  // An index that is damaged may lead back to records already listed. The limit of 300 entries
  // ends such a listing, and the depth ends folders that contain themselves.
  for (int count = 0; entry && !entry->has_error() && count < 300; entry->next(), ++count) {
    const std::u16string name(entry->name());
    // The results are dropped. These calls are here so that the code behind them parses what is
    // damaged.
    entry->short_name();
    entry->link_count();
    entry->link_target();
    if (IsFolderKind(entry->kind())) {
      const std::unique_ptr<rio_dir> inner(folder.open_dir(name));
      if (inner && depth > 0) ReadEverything(*inner, depth - 1);
    } else if (const std::unique_ptr<ri_file> file{folder.open_file(name, true)}) {
      uint64_t done = 0;
      file->read(buffer.data(), buffer.size(), done);
    }
  }
}

// Round i creates a file, deletes number 3i and moves number 3i + 1 into the folder. Number 3i + 2
// stays, so the reading that follows still meets old files beside changed ones. Errors are not
// looked at, as a damaged volume may refuse any of this.
void ChangeEverything(rio_dir& root) {
  const std::vector<uint8_t> bytes(3000, 1);
  for (int i = 0; i < 12; ++i) {
    const std::unique_ptr<rio_file> file(root.create_file(Numbered(u"new ", i), true, nullptr));
    uint64_t done = 0;
    if (file) file->write(bytes.data(), bytes.size(), done);
    root.delete_file(Numbered(u"file ", 3 * i));
    root.move(Numbered(u"file ", 3 * i + 1), Numbered(u"folder\\moved ", i));
  }
  root.create_dir(u"folder\\new", nullptr);
  const std::unique_ptr<rio_file> file(root.open_rw(u"large", true));
  // The file shrinks from 200,000 bytes, so the driver has to free clusters by a run list that may
  // be damaged.
  if (file) file->set_size(5000);
}

TEST_F(NtfsVolume, DamageIsAnErrorAndNothingElse) {
  Make(2 << 20, 512);
  root().create_dir(u"folder", nullptr);
  for (int i = 0; i < 40; ++i) {
    // Sizes go from 0 to 1560 bytes, so some contents fit into a file record and others need
    // clusters.
    Write(Numbered(u"file ", i), i * 40);
    Write(Numbered(u"folder\\inner ", i), i);
  }
  Write(u"large", 200'000);
  // The volume has to be closed before its sectors are read past the driver, or changes still in
  // memory would be missing from the copy.
  volume_ = nullptr;
  constexpr uint64_t kSectors = (2 << 20) / 512, kBefore = 100, kBehind = 5000;
  const std::vector<uint8_t> sound = fixtures::RecordingDisk(image_->path()).Read(0, kSectors);
  std::vector<uint64_t> records;  // of files and indexes
  // A step of one sector finds records wherever they begin, since each starts on a sector border.
  // Sectors that only continue a record lack the magic and are passed over.
  for (uint64_t offset = 0; offset < sound.size(); offset += 512) {
    const std::string_view magic(reinterpret_cast<const char*>(&sound[offset]), 4);
    if (magic == "FILE" || magic == "INDX") records.push_back(offset);
  }
  ASSERT_GT(records.size(), 100u);

  for (uint32_t seed = 0; seed < 30; ++seed) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::vector<uint8_t> damaged = sound;
    // Mostly the first records, without which nothing works, or all of them a little.
    const size_t range = seed % 3 == 0 ? 12 : records.size();
    // With the first 12 records, 2 + 12 / 8 = 3 bytes change. With, say, 160 records it is 22
    // bytes spread over all of them.
    for (size_t i = 0; i < 2 + range / 8; ++i) {
      const uint64_t record = records[random() % range];
      // An offset below 500 stays within the record's first sector and clear of its last two
      // bytes, where NTFS keeps the number that reveals torn writes. So the damage reaches the
      // parsing code instead of being caught by that check. One byte in four becomes 0xff, which
      // gives extreme lengths and offsets more often than chance would.
      damaged[record + random() % 500] = random() % 4 ? random() : 0xff;
    }
    // There are sectors on both sides of the volume, so a write that misses it in either direction
    // lands on the disk and is seen.
    fixtures::RecordingDisk disk(kBefore + kSectors + kBehind);
    disk.Write(kBefore, damaged);
    {
      const auto root = TryMountFileSystem(disk, kBefore, kSectors);
      if (!root) continue;
      ReadEverything(*root, 3);
      ChangeEverything(*root);
      ReadEverything(*root, 3);
    }
    // By now the root is gone, so whatever was written while it closed counts as well.
    EXPECT_TRUE(disk.WroteOnlyWithin({{kBefore, kSectors}}));
  }
}

TEST_F(NtfsVolume, NamesEndWithinTheirEntry) {
  Make(4 << 20);
  root().create_dir(u"folder", nullptr);
  Write(u"folder\\x", 1);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  driver.Change([&] {
    const std::unique_ptr<i_dir::iterator> folder(root().find(u"folder"));
    const auto record = driver.GetFileRecord(folder->file_id());
    const auto place = record->Find(ntfs::AttributeType::kIndexRoot, ntfs::kFolderIndex);
    const auto entry = ntfs::FirstEntry(place->attribute.value().data() + ntfs::index_root::kNode);
    // The entry was made for a name of one character. A length of 255 claims 510 bytes and reaches
    // past the entry's end.
    ntfs::file_name::kLength.Set(entry.bytes() + ntfs::index_entry::kKey, 255);
    record->Store(place->record);
  });
  const std::unique_ptr<rio_dir> folder(root().open_dir(u"folder"));
  ASSERT_TRUE(folder);
  const std::unique_ptr<i_dir::iterator> entry(folder->begin());
  // The first entry is already the bad one, so the error comes from begin and is found on the
  // folder.
  EXPECT_EQ(folder->take_error().Code(), file_errors::kFileCorrupted.code);
}

TEST_F(NtfsVolume, ADamagedFileCanBeDeleted) {
  Make(4 << 20);
  Write(u"damaged", 50'000);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  const uint64_t id = std::unique_ptr<i_dir::iterator>(root().find(u"damaged"))->file_id();
  driver.Change([&] {
    const auto record = driver.GetFileRecord(id);
    const auto place = record->Find(ntfs::AttributeType::kData, u"");
    // Even with clusters of 512 bytes, 50,000 bytes take only 98 of them. A last cluster number of
    // 1000 therefore contradicts the run list.
    ntfs::attribute::kLastVcn.Set(place->attribute.bytes(), 1000);
    record->Store(place->record);
  });
  Mount();
  root().delete_file(u"damaged");
  EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
  EXPECT_FALSE(root().open_file(u"damaged", true));
  auto& mft = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver).mft();
  // The record is read directly from the MFT, since no name leads to it any longer. Deleting must
  // have released it although its runs could not be trusted.
  std::vector<uint8_t> record = mft.Read(ntfs::RecordNumber(id));
  EXPECT_FALSE(ntfs::FileRecord(record).in_use());
}

// The runs of its clusters take several records.
TEST_F(NtfsVolume, ADamagedRecordHidesOnlyThePartOfAFileThatItLeadsTo) {
  Make(4 << 20, 512);
  Write(u"file", 1024);
  Write(u"other", 1024);
  // Growing in turns keeps the clusters of each file apart, so nearly every append adds a run and
  // the list outgrows one record.
  AppendInTurn(u"file", u"other", 1000);
  const std::vector<uint8_t> whole = Read(u"file");
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  uint64_t hidden_from = 0, hidden_to = 0;
  driver.Change([&] {
    const auto record =
        driver.GetFileRecord(std::unique_ptr<i_dir::iterator>(root().find(u"file"))->file_id());
    const std::vector<uint64_t> pieces = record->PiecesOf(ntfs::AttributeType::kData, u"");
    // With more than three pieces, the one at index 1 has readable pieces before and behind it.
    // This ends only the lambda when it fails.
    ASSERT_GT(pieces.size(), 3u);
    // Pieces are given by their first cluster, and a cluster has 512 bytes here. If they began at
    // 0, 100 and 220, bytes 51,200 up to 112,640 would be hidden.
    hidden_from = pieces[1] * 512;
    hidden_to = pieces[2] * 512;
    const auto place = record->Find(ntfs::AttributeType::kData, u"", pieces[1]);
    std::vector<uint8_t> zeros(1024);
    // Zeros leave no magic, so the record is no longer recognised as one, while the base record
    // that refers to it stays intact.
    driver.mft().Write(place->record, zeros);
  });
  Mount();
  EXPECT_EQ(std::unique_ptr<i_dir::iterator>(root().find(u"file"))->link_count(), 1u);
  const std::unique_ptr<ri_file> file(root().open_file(u"file", true));
  ASSERT_TRUE(file);
  for (uint64_t position = 0; position < whole.size(); position += 512) {
    uint8_t bytes[512];
    uint64_t done = 0;
    // The position is set for every read, so a read that failed does not decide where the next one
    // begins. One read is one cluster and never spans two pieces.
    file->seek_set(position);
    file->read(bytes, sizeof(bytes), done);
    const bool is_hidden = position >= hidden_from && position < hidden_to;
    // Taking the error also clears it, so each position is judged by itself.
    EXPECT_EQ(file->take_error().Code(), is_hidden ? file_errors::kFileCorrupted.code : 0)
        << position;
    EXPECT_TRUE(is_hidden || std::equal(bytes, bytes + done, &whole[position])) << position;
  }
}

// As an interrupted change leaves it.
TEST_F(NtfsVolume, ANameThatTheFileDoesNotKnowCanBeDeleted) {
  Make(4 << 20);
  Write(u"file", 5000);
  root().hard_link(u"stale", u"file");
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  driver.Change([&] {
    const std::unique_ptr<i_dir::iterator> entry(root().find(u"stale"));
    const auto record = driver.GetFileRecord(entry->file_id());
    // Only the file's record loses the name. The entry in the root's index stays and still leads
    // to the file.
    record->RemoveFileName(record->FileNames().back());
  });
  Mount();
  root().delete_file(u"stale");
  EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
  // Deleting the stale name must not touch the contents, which the file's other name still
  // reaches.
  EXPECT_TRUE(Read(u"file") == Contents(5000, 1));
  ExpectSound();
}

// An interrupted change leaves a name twice, and somebody else deletes the file.
TEST_F(NtfsVolume, ANameWithoutAFileCanBeDeleted) {
  Make(4 << 20);
  Write(u"file", 5000);
  Write(u"other", 5000);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  driver.Change([&] {
    for (const char16_t* name : {u"file", u"other"}) {
      const std::unique_ptr<i_dir::iterator> entry(root().find(name));
      // The records become free while both names stay in the root's index, each now leading to a
      // record without its file.
      driver.GetFileRecord(entry->file_id())->Free();
    }
  });
  Write(u"new", 3000);  // takes one of the records
  Mount();
  for (const char16_t* name : {u"file", u"other"}) {
    root().delete_file(name);
    EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
  }
  // One of the old names led to the record that this file now has. Deleting that name must not
  // take the new file with it.
  EXPECT_TRUE(Read(u"new") == Contents(3000, 1));
  ExpectSound();
}

// A host was killed between a record and its copy.
TEST_F(NtfsVolume, TheNextChangeRenewsTheMirror) {
  Make(4 << 20);
  Write(u"file", 5000);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  const uint8_t other = 0xff;
  driver.OpenRecord(ntfs::system_record::kMirror)
      ->Require(ntfs::AttributeType::kData)
      .WriteAll(&other, 100, 1);
  volume_ = nullptr;
  // Makes sure that the damage is really there and is noticed, without which the check at the end
  // would prove nothing.
  EXPECT_NE(image_->FindFaults(), "");
  Mount();
  Write(u"file", 6000);
  ExpectSound();
}

}  // namespace
