// What files on an NTFS volume have besides data: names, links, security, backups, encryption.
#include <algorithm>
#include <random>

#include "fs_drivers/ntfs/backup_object.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/encryption.h"
#include "fs_drivers/ntfs/folder_index.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/upcase.h"
#include "kernel/rounding.h"
#include "tests/fixtures/backup_records.h"
#include "tests/fs_drivers/ntfs/ntfs_volume.h"

namespace {

using namespace ntfs_volume;

// Runs an NTFS driver against small volumes and checks names, links, security descriptors,
// backups, encryption and the log. The tests work through the folder and file interfaces and their
// control requests; where those can't produce a state, they change records, index entries and
// attributes directly, inside the driver's Change. An error stays with the object that met it
// until it is taken, so a check that expects one takes it before the next step. The volume has to
// be let go before the image is examined or altered with outside tools, and mounted again before
// the driver is used further.
std::unique_ptr<i_dir::iterator> Entry(rio_dir& folder, const std::u16string& name) {
  std::unique_ptr<i_dir::iterator> entry(folder.find(name));
  EXPECT_TRUE(entry) << std::hex << folder.take_error().Code();
  return entry;
}

// The request carries the answer back: control fills in the same object that it is given. A
// failure isn't reported here, so callers see it only as a descriptor that differs from what they
// expect.
std::vector<uint8_t> SecurityOf(i_dir::iterator& entry) {
  EntrySecurityRequest request;
  entry.control(request);
  return request.security;
}

TEST_F(NtfsVolume, FilesHaveSeveralNames) {
  Make(4 << 20);
  Write(u"a long name.text", 3000, 3);
  root().create_dir(u"folder", nullptr);
  SetShortNameRequest request;
  request.name = u"a long name.text";
  request.short_name = u"ALONGN~1.TEX";
  root().control(request);
  ASSERT_FALSE(root().has_error()) << std::hex << TakeError();
  EXPECT_EQ(Entry(root(), u"a long name.text")->short_name(), u"ALONGN~1.TEX");
  EXPECT_TRUE(Read(u"alongn~1.tex") == Contents(3000, 3));
  // The request still holds the long name, so this replaces the short name that the file already
  // has. The old one must then lead nowhere, while the long name is found in any letter case.
  request.short_name = u"OTHER.TEX";
  root().control(request);
  EXPECT_EQ(Entry(root(), u"A LONG NAME.TEXT")->short_name(), u"OTHER.TEX");
  EXPECT_TRUE(Read(u"ALONGN~1.TEX").empty());
  // Here the file is addressed by its short name while that very name is being replaced, so it has
  // to be looked up before the change.
  request.name = u"OTHER.TEX";
  request.short_name = u"THIRD.TEX";
  root().control(request);
  EXPECT_EQ(Entry(root(), u"a long name.text")->short_name(), u"THIRD.TEX");

  root().hard_link(u"folder\\second", u"a long name.text");
  ASSERT_FALSE(root().has_error()) << std::hex << TakeError();
  // The file now has three names, the long one, its short one and the one in the folder, but the
  // link count is 2 because a short name is not a link of its own.
  EXPECT_EQ(Entry(root(), u"a long name.text")->link_count(), 2u);
  ExpectSound();
  // The short name goes with the long one, and the file stays.
  root().delete_file(u"a long name.text");
  EXPECT_FALSE(root().has_error());
  EXPECT_TRUE(Read(u"third.tex").empty());
  EXPECT_TRUE(Read(u"folder\\second") == Contents(3000, 3));
  ExpectSound();
}

TEST_F(NtfsVolume, DescriptorsAreStoredOnce) {
  Make(4 << 20);
  for (int i = 0; i < 6; ++i) Write(Numbered(u"file ", i), 100);
  const auto set = [&](int file, uint8_t right) {
    // The length depends on the value too: a right of 2 gives 200 + 4 * 2 = 208 bytes, each of
    // them 2. Descriptors for different rights thus differ in both size and content.
    std::vector<uint8_t> descriptor(200 + 4 * right, right);
    SetEntrySecurityRequest request;
    const std::u16string name = Numbered(u"file ", file);
    request.name = name;
    request.security = descriptor;
    root().control(request);
    EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
    EXPECT_TRUE(SecurityOf(*Entry(root(), name)) == descriptor);
  };
  // The rights come out as 1, 2, 3, 1, 2, 3, so six files share three descriptors, and the last
  // three files ask for ones that the volume already holds.
  for (int i = 0; i < 6; ++i) set(i, 1 + i % 3);
  ExpectSound();
  // File 4 got 1 + 4 % 3 = 2. Its descriptor is read again after the others were set, to show that
  // sharing did not mix them up.
  EXPECT_TRUE(SecurityOf(*Entry(root(), u"file 4")) == std::vector<uint8_t>(208, 2));
}

TEST_F(NtfsVolume, LinksLeadToFolders) {
  Make(4 << 20);
  for (const auto& [target, read] : std::map<std::u16string, std::u16string>{
           {u"D:\\some folder", u"D:\\some folder"}, {u"Volume{1}\\x", u"\\\\?\\Volume{1}\\x"}}) {
    root().create_junction(u"link", target);
    ASSERT_FALSE(root().has_error()) << std::hex << TakeError();
    const auto entry = Entry(root(), u"link");
    EXPECT_EQ(entry->kind(), object_kind::name_surrogate_folder);
    EXPECT_EQ(entry->link_target(), read);
    // Removing the link frees its name for the next target.
    root().remove_dir(u"link");
    EXPECT_FALSE(root().has_error());
  }
  root().create_junction(u"link", u"D:\\");
  volume_ = nullptr;
  EXPECT_EQ(image_->FindFaults(), "");
}

// Of files in the cloud, compressed by the system, and the like.
TEST_F(NtfsVolume, ReparsePointsOfOtherKindsHaveNoTarget) {
  Make(4 << 20);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  // A reparse point starts with a four-byte tag and a two-byte data length, both little-endian,
  // then two reserved bytes. The first has the tag 0x9000001a and 16 bytes of data, the second
  // 0x80000023 and none.
  const std::vector<uint8_t> points[] = {
      {0x1a, 0, 0, 0x90, 16, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16},
      {0x23, 0, 0, 0x80, 0, 0, 0, 0}};
  for (int i = 0; i < 2; ++i) {
    Write(Numbered(u"file ", i), 10);
    const auto record = driver.GetFileRecord(Entry(root(), Numbered(u"file ", i))->file_id());
    ntfs::NTFSFileObject(driver, record).SetReparsePoint(points[i]);
  }
  root().create_junction(u"link", u"D:\\");
  std::map<std::u16string, std::u16string> targets;
  const std::unique_ptr<i_dir::iterator> entry(root().begin());
  // Iteration ends with an error even when all went well. Whatever stopped it is compared with end
  // of file below, so a real failure halfway can't pass for a short folder.
  for (; !entry->has_error(); entry->next()) {
    targets.emplace(entry->name(), entry->link_target());
  }
  EXPECT_EQ(entry->take_error().Code(), file_errors::kEndOfFile.code);
  EXPECT_EQ(targets, (std::map<std::u16string, std::u16string>{
                         {u"file 0", u""}, {u"file 1", u""}, {u"link", u"D:\\"}}));
}

TEST_F(NtfsVolume, AnOpenFileOutlivesItsName) {
  Make(4 << 20);
  Write(u"file", 50'000, 3);
  // Measured after the file was written, so its clusters already count as used and have to come
  // back on top of this figure.
  const uint64_t free = root().free_space().free;
  std::unique_ptr<rio_file> file(root().open_rw(u"file", true));
  root().delete_file(u"file");
  EXPECT_FALSE(root().has_error());
  std::vector<uint8_t> bytes(50'000);
  uint64_t done = 0;
  file->read(bytes.data(), bytes.size(), done);
  EXPECT_TRUE(bytes == Contents(50'000, 3));
  // A flush while the file is open but nameless must cope with a record that no folder leads to
  // any more.
  volume_->driver->Flush();
  file = nullptr;
  // Space returns in whole clusters, so the gain may exceed the 50,000 bytes, but can't be less.
  EXPECT_GE(root().free_space().free, free + 50'000);
  Write(u"other", 10);
  ExpectSound();
}

TEST_F(NtfsVolume, TheSystemsFilesAreOutOfReach) {
  Make(4 << 20);
  Write(u"file", 10);
  // The answer is "not found" and not "access denied", just as for a name that doesn't exist.
  // Taking the error each time also clears it for the next call.
  for (const char16_t* name : {u"$MFT", u"$Secure", u"$Bitmap", u"$Extend\\$ObjId"}) {
    EXPECT_FALSE(root().open_file(name, true));
    EXPECT_EQ(TakeError(), file_errors::kNotFound.code);
    root().delete_file(name);
    EXPECT_EQ(TakeError(), file_errors::kNotFound.code);
    root().move(name, u"mine");
    EXPECT_EQ(TakeError(), file_errors::kNotFound.code);
  }
  // Who asks for it may read them, but not take them away.
  ntfs::HideSystemFilesRequest request;
  request.set = true;
  request.hide = false;
  volume_->driver->Control(request);
  EXPECT_FALSE(Read(u"$Bitmap").empty());
  root().delete_file(u"$Bitmap");
  EXPECT_EQ(TakeError(), file_errors::kNotFound.code);
  ExpectSound();
}

// The driver makes no such folder, but other systems do.
TEST_F(NtfsVolume, NamesThatDifferInLetterCaseAloneCanBeDeleted) {
  Make(8 << 20);
  root().create_dir(u"folder", nullptr);
  Write(u"folder\\file", 10);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  const auto folder = driver.GetFileRecord(Entry(root(), u"folder")->file_id());
  const std::unique_ptr<rio_dir> opened(root().open_dir(u"folder"));
  const auto file = driver.GetFileRecord(Entry(*opened, u"file")->file_id());
  // The driver's order treats names that differ only in case as equal, which would leave the 128
  // names below without a fixed place. The second comparison breaks such ties, so the index has
  // one strict order.
  const auto order = [&](std::span<const uint8_t> a, std::span<const uint8_t> b) {
    const auto by_name = ntfs::NameOrder(driver)(a, b);
    return by_name != 0 ? by_name
                        : ntfs::CompareNames(ntfs::NameOf(a.data()), ntfs::NameOf(b.data()), {});
  };
  ntfs::Index index(driver, *folder, ntfs::kFolderIndex, ntfs::index_root::kByFileName, order);
  std::vector<std::u16string> names;
  for (int i = 0; i < 128; ++i) {
    std::u16string name(u"abcdefg" + std::u16string(100, u'-'));
    // Each of the seven bits of i decides the case of one letter, as an upper-case letter is 32
    // below its lower-case form. For i = 5, binary 101, letters 0 and 2 change and the name starts
    // with AbCdefg. The 100 dashes make the keys long, so that the index outgrows the folder's
    // record.
    for (int letter = 0; letter < 7; ++letter) name[letter] -= (i >> letter & 1) * 32;
    std::vector<uint8_t> value = ntfs::MakeFileName(name);
    ntfs::file_name::kParent.Set(value.data(), folder->reference());
    // Index entries are padded to a multiple of 8 bytes. The entry length includes the padding,
    // while the key length set below is that of the bare file name value.
    std::vector<uint8_t> entry(RoundUp(ntfs::index_entry::kKey + value.size(), 8));
    ntfs::index_entry::kReference.Set(entry.data(), file->reference());
    ntfs::index_entry::kLength.Set(entry.data(), entry.size());
    ntfs::index_entry::kKeyLength.Set(entry.data(), value.size());
    std::ranges::copy(value, entry.begin() + ntfs::index_entry::kKey);
    // The folder's entry and the name in the file's record have to agree, so both are added in one
    // change.
    driver.Change([&] {
      index.Insert(entry);
      file->AddFileName(value);
    });
    names.push_back(name);
  }
  // A fixed seed gives the same shuffled order in each run, so a failure can be repeated.
  std::ranges::shuffle(names, std::mt19937(3));
  for (const std::u16string& name : names) {
    root().delete_file(u"folder\\" + name);
    ASSERT_FALSE(root().has_error()) << std::hex << TakeError();
    // After each deletion the whole index is walked again, and each key must sort strictly after
    // the one before. The previous key is copied, since the cursor moves on from it.
    ntfs::IndexCursor entry = index.First();
    for (std::vector<uint8_t> last; entry.valid(); entry.Next()) {
      ASSERT_TRUE(last.empty() || order(last, entry.key()) < 0);
      last.assign(entry.key().begin(), entry.key().end());
    }
  }
  root().delete_file(u"folder\\file");
  root().remove_dir(u"folder");
  EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
}

// Other systems keep what a name tells up to date in the folder only.
TEST_F(NtfsVolume, TheFolderKnowsMoreOfAFileThanItsName) {
  Make(4 << 20);
  Write(u"file", 100'000);
  root().create_junction(u"link", u"D:\\");
  root().create_dir(u"folder", nullptr);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  const auto record = [&](const char16_t* name) {
    return driver.GetFileRecord(Entry(root(), name)->file_id());
  };
  for (const char16_t* name : {u"file", u"link", u"folder"}) {
    using namespace ntfs::file_name;
    const std::vector<uint8_t> present = record(name)->FileNames().at(0);
    // The copy in the file's record loses its sizes, its reparse tag and the flag for it, while
    // the folder's entry keeps the true values. Setting the attributes afterwards must not carry
    // the stale ones from the record into the folder.
    std::vector<uint8_t> older = present;
    for (const auto& size : {kDataSize, kAllocatedSize}) size.Set(older.data(), 0);
    kReparseTag.Set(older.data(), 0);
    kAttributes.Set(older.data(), kAttributes.Get(older.data()) & ~kReparsePoint);
    driver.Change([&] { record(name)->ReplaceFileName(present, older); });
    root().set_attributes(name, kHidden);
    EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
    EXPECT_TRUE(Entry(root(), name)->is_hidden());
  }
  EXPECT_EQ(Entry(root(), u"file")->size(), 100'000u);
  EXPECT_EQ(Entry(root(), u"link")->kind(), object_kind::name_surrogate_folder);

  // Nor do they say of a folder anywhere else that it is one.
  const std::vector<uint8_t> target = {0x0c, 0, 0, 0xa0, 0, 0, 0, 0};
  // Zeros overwrite the four attribute bytes in the standard information, so nothing there marks
  // the record as a folder. The reparse point that follows, with tag 0xa000000c, must still be
  // seen as a link to a folder and not to a file.
  driver.Change([&] {
    const uint8_t none[4] = {};
    record(u"folder")
        ->Require(ntfs::AttributeType::kStandardInformation)
        .WriteAll(none, ntfs::standard_information::kAttributes.offset, sizeof(none));
  });
  ntfs::NTFSFileObject(driver, record(u"folder")).SetReparsePoint(target);
  EXPECT_EQ(Entry(root(), u"folder")->kind(), object_kind::folder_symlink);
  volume_ = nullptr;
  EXPECT_EQ(image_->FindFaults(), "");
}

TEST_F(NtfsVolume, AFileThatCouldNotBeStoredWhenItWasClosedIsStoredLater) {
  Make(4 << 20);
  root().create_dir(u"folder", nullptr);
  // Many long names make the folder's index large, so that updating the entry for the file takes
  // more work on the disk.
  for (int i = 0; i < 60; ++i) Write(Numbered(u"folder\\a name that takes some room ", i), 10);
  Write(u"folder\\file", 10'000);
  root().hard_link(u"file", u"folder\\file");
  // The size doubles as a counter: each pass adds one byte to the file, and the argument for the
  // failing read goes from 0 to 18. The failure thereby strikes at different steps of the closing.
  for (uint64_t size = 10'001; size < 10'020; ++size) {
    Mount();
    std::unique_ptr<rio_file> file(root().open_rw(u"file", true));
    file->seek_end(0);
    uint64_t done = 0;
    file->write("x", 1, done);
    volume_->disk.Fail(Fdisk::IoOperation::kRead, size - 10'001);
    // Closing has to store the new size, but the disk fails meanwhile. Once the disk is healed,
    // the flush must finish what was left undone.
    file = nullptr;
    volume_->disk.Heal();
    volume_->driver->Flush();
    const std::unique_ptr<rio_dir> folder(root().open_dir(u"folder"));
    // The file has two names in two folders, and the entries of both have to show the new size.
    EXPECT_EQ(Entry(root(), u"file")->size(), size);
    EXPECT_EQ(Entry(*folder, u"file")->size(), size);
  }
}

// What a file grows by are zeros, not what was deleted there.
TEST_F(NtfsVolume, NobodySeesWhatWasDeleted) {
  Make(4 << 20);
  // The deleted file took 2 MiB, half of the volume, so the new one is likely to be given clusters
  // that still hold its bytes.
  Write(u"secret", 2 << 20, 7);
  root().delete_file(u"secret");
  std::unique_ptr<rio_file> file(root().create_file(u"new", true, nullptr));
  file->set_size(1 << 20);
  // Only one byte is written, in the midst of the 1 MiB, so there is grown space both before and
  // after it that has to read as zeros.
  file->seek_set(500'000);
  uint64_t done = 0;
  file->write("x", 1, done);
  file = nullptr;
  std::vector<uint8_t> expected(1 << 20);
  expected[500'000] = 'x';
  EXPECT_TRUE(Read(u"new") == expected);
  ExpectSound();
  EXPECT_TRUE(Read(u"new") == expected);
}

// --- Backup -------------------------------------------------------------------------------------

fixtures::BackupRecords BackUp(rio_dir& folder, const std::u16string& name, uint32_t flags = 0) {
  // The request holds pointers to this name and to the sink, so both must live until control has
  // returned.
  const the_identifier entry(name);
  fixtures::RecordSink sink;
  BackupRequest request;
  request.sink = &sink;
  request.entry = &entry;
  request.flags = flags;
  folder.control(request);
  EXPECT_FALSE(folder.has_error()) << std::hex << folder.take_error().Code();
  return sink.records;
}

TEST_F(NtfsVolume, WhatIsBackedUpComesBack) {
  // A sparse file that ends in a hole, and one with another stream.
  ASSERT_NO_FATAL_FAILURE(Make(8 << 20));
  // The driver must let go of the image before the tools write to it; what it held in memory would
  // otherwise disagree with the disk.
  volume_ = nullptr;
  ASSERT_EQ(image_->Run("printf begin >head; ntfscp -f $img head plain; ntfscp -f $img head sparse;"
                        "seq 50000 >words; ntfscp -f -N stream $img words plain"),
            "");
  Mount();
  {
    const std::unique_ptr<rio_file> file(root().open_rw(u"sparse", true));
    SetFileTimesRequest times;
    times.modified = 1'000'000'000'000;
    times.created = 900'000'000'000;
    file->control(times);
    EXPECT_FALSE(file->has_error());
  }
  // The value 0x2 is the hidden attribute, which has to turn up on the restored file at the end.
  root().set_attributes(u"sparse", 0x2);
  for (const std::u16string name : {u"plain", u"sparse"}) {
    const fixtures::BackupRecords records = BackUp(root(), name);
    ASSERT_EQ(records.size(), 3u);
    fixtures::RecordSource source(records);
    RestoreRequest request;
    request.source = &source;
    const std::u16string restored = name + u" restored";
    request.name = restored;
    root().control(request);
    EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
    EXPECT_TRUE(Read(restored) == Read(name));
    // A backup of the restored file must equal the first one byte for byte. That also covers what
    // Read doesn't show, such as the second stream and the attributes.
    EXPECT_TRUE(BackUp(root(), restored) == records);
    EXPECT_EQ(Entry(root(), restored)->modified_time(), Entry(root(), name)->modified_time());
  }
  EXPECT_TRUE(Entry(root(), u"sparse restored")->is_hidden());
  volume_ = nullptr;
  // cmp prints nothing when its inputs are equal, so empty output means that the named stream came
  // back whole.
  EXPECT_EQ(image_->Run("ntfscat -f -n stream $img 'plain restored' | cmp - words"), "");
  EXPECT_EQ(image_->FindFaults(), "");
}

// Returns 0 on success. Taking the error clears it, so the same folder can be used for another
// restore after one that failed.
uint32_t Restore(rio_dir& folder, const std::u16string& name, fixtures::BackupRecords records) {
  fixtures::RecordSource source(std::move(records));
  RestoreRequest request;
  request.source = &source;
  request.name = name;
  folder.control(request);
  return folder.take_error().Code();
}

TEST_F(NtfsVolume, NothingOlderShowsThroughWhatComesBack) {
  ASSERT_NO_FATAL_FAILURE(Make(8 << 20));
  volume_ = nullptr;
  // The three files begin with far more data than the backups restored over them, and one has a
  // second stream besides. Anything not removed would show up in the comparisons.
  ASSERT_EQ(image_->Run("printf begin >head; ntfscp -f $img head sparse; seq 50000 >words;"
                        "for name in longer streams link; do ntfscp -f $img words $name; done;"
                        "ntfscp -f -N stream $img words streams"),
            "");
  Mount();
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  const fixtures::BackupRecords sparse = BackUp(root(), u"sparse");
  const fixtures::BackupRecords plain = {{backup_record_kind::attributes, {0, 0, 0, 0}},
                                         {backup_record_kind::plain_data, {'n', 'e', 'w'}}};
  const uint64_t link = Entry(root(), u"link")->file_id();
  const std::vector<uint8_t> target = {0x0c, 0, 0, 0xa0, 0, 0, 0, 0};
  ntfs::NTFSFileObject(driver, driver.GetFileRecord(link)).SetReparsePoint(target);

  for (const std::u16string name : {u"longer", u"streams", u"link"}) {
    EXPECT_EQ(Restore(root(), name, sparse), 0) << WideToUtf8(name);
    EXPECT_TRUE(BackUp(root(), name) == sparse) << WideToUtf8(name);
    // This goes over the sparse file just restored, so traces of that one have to vanish as well:
    // the content must be exactly the three new bytes.
    EXPECT_EQ(Restore(root(), name, plain), 0) << WideToUtf8(name);
    EXPECT_EQ(Read(name), (std::vector<uint8_t>{'n', 'e', 'w'}));
  }
  ExpectSound();
}

TEST_F(NtfsVolume, ABackupThatWasCutIsCorrupted) {
  Make(4 << 20);
  Write(u"file", 5000);
  const fixtures::BackupRecords whole = BackUp(root(), u"file");
  ASSERT_EQ(whole.size(), 3u);
  // In the first stream's header, in its data, and in the main data.
  for (const size_t kept : {10, 50, 4000}) {
    fixtures::BackupRecords cut = whole;
    cut[2].bytes.resize(kept);
    EXPECT_EQ(Restore(root(), u"restored", cut), file_errors::kFileCorrupted.code) << kept;
  }
  fixtures::BackupRecords cut = whole;
  cut[1].bytes.resize(10);
  EXPECT_EQ(Restore(root(), u"restored", cut), file_errors::kFileCorrupted.code);
}

// --- Encryption ---------------------------------------------------------------------------------

// Opens what was "encrypted" for the certificate "me" by turning it round.
class OneCertificate : public ntfs::CertificateStore {
 public:
  std::optional<std::vector<uint8_t>> Decrypt(std::span<const uint8_t> thumbprint,
                                              std::span<const uint8_t> encrypted) override {
    // Reversing is its own inverse, so turning the bytes round again yields what Encrypt started
    // from. For any other thumbprint there is no key.
    if (std::string(thumbprint.begin(), thumbprint.end()) != "me") return std::nullopt;
    return std::vector<uint8_t>(encrypted.rbegin(), encrypted.rend());
  }
};

void Append(std::vector<uint8_t>& bytes, std::initializer_list<uint32_t> numbers) {
  for (const uint32_t number : numbers) {
    // The address is taken after the resize, which may move the buffer. Each number is stored as
    // four little-endian bytes.
    bytes.resize(bytes.size() + 4);
    StoreLe(bytes.data() + bytes.size() - 4, number);
  }
}

// Makes the file `name` what Windows would have made of it by encrypting it with a key of zeros.
void Encrypt(ntfs::NTFSDriver& driver, rio_dir& root, const std::u16string& name,
             std::string_view thumbprint) {
  const uint64_t reference = Entry(root, name)->file_id();
  const auto file = driver.GetFileRecord(reference);
  ntfs::Stream& data = file->Require(ntfs::AttributeType::kData);
  std::vector<uint8_t> bytes = data.ReadAll(1 << 20);
  ASSERT_EQ(bytes.size() % 512, 0u);
  const std::vector<uint8_t> key(32);
  EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
  // Each 512-byte sector is encrypted by itself, with a vector made from its offset. A reader can
  // therefore decrypt from any sector on without those before it.
  for (uint64_t offset = 0; offset < bytes.size(); offset += 512) {
    uint8_t vector[16];
    StoreLe(vector, 0x5816657be9161312 + offset);
    StoreLe(vector + 8, 0x1989adbe44918961 + offset);
    int length = 0;
    EVP_EncryptInit_ex(context, EVP_aes_256_cbc(), nullptr, key.data(), vector);
    // Without padding, 512 bytes in give exactly 512 out, so encrypting in place can't run into
    // the next sector. It is set after each init, which chooses the cipher anew.
    EVP_CIPHER_CTX_set_padding(context, 0);
    EVP_EncryptUpdate(context, &bytes[offset], &length, &bytes[offset], 512);
  }
  EVP_CIPHER_CTX_free(context);

  std::vector<uint8_t> plain_key;
  Append(plain_key, {32, 0, 0x6610, 0});
  plain_key.insert(plain_key.end(), key.begin(), key.end());
  // The 16 header bytes and the 32 of the key are turned round together, as OneCertificate undoes
  // it for the whole block.
  std::ranges::reverse(plain_key);
  std::vector<uint8_t> keys;
  // The first number is the total size, which is known and filled in only at the end.
  Append(keys, {0, 2, 0, 0});
  keys.resize(0x40);
  // These land at 0x40, 0x44 and 0x48: the 0x48 is the offset of the third number, which is the
  // count of entries, here 1.
  Append(keys, {0x48, 0, 1});
  // The entry has 16 bytes of header, 20 of credential, 8 before the thumbprint, 4 for the
  // thumbprint with its padding and 48 of encrypted key, 96 in all. The credential thus starts at
  // 16 and the key at 48. The fixed numbers require a thumbprint of two characters.
  Append(keys, {16 + 20 + 8 + 4 + 48, 16, 48, 16 + 20 + 8 + 4});  // the entry
  Append(keys, {0, 0, 3, 0, 20});                                 // the credential
  Append(keys, {8, 2});                                           // the thumbprint
  keys.insert(keys.end(), thumbprint.begin(), thumbprint.end());
  keys.resize(keys.size() + 2);
  keys.insert(keys.end(), plain_key.begin(), plain_key.end());
  StoreLe<uint32_t>(keys.data(), keys.size());

  driver.Change([&] {
    // The encrypted bytes are stored before the attribute is marked as encrypted, so they are
    // written as they are. The flag is then set in the raw attribute, which is why its record must
    // be stored explicitly.
    data.WriteAll(bytes.data(), 0, bytes.size());
    file->Create(ntfs::AttributeType::kLoggedUtilityStream, u"$EFS").SetValue(keys);
    const auto place = file->Find(ntfs::AttributeType::kData, u"");
    ntfs::attribute::kFlags.Set(place->attribute.bytes(), ntfs::attribute::kEncrypted);
    file->Store(place->record);
  });
}

TEST_F(NtfsVolume, EncryptedFilesOpenWithTheirCertificate) {
  Make(4 << 20);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  OneCertificate certificate;
  Write(u"mine", 102'400, 3);
  Write(u"theirs", 102'400, 3);
  Encrypt(driver, root(), u"mine", "me");
  Encrypt(driver, root(), u"theirs", "us");

  std::unique_ptr<rio_file> theirs(root().open_rw(u"theirs", true));
  uint8_t byte = 0;
  uint64_t done = 0;
  // Opening succeeds without the certificate; it is the reading and writing that fail, each with
  // an error of its own.
  theirs->read(&byte, 1, done);
  EXPECT_EQ(theirs->take_error().Code(), file_errors::kAccessDenied.code);
  theirs->write(&byte, 1, done);
  EXPECT_EQ(theirs->take_error().Code(), file_errors::kNotSupported.code);

  theirs = nullptr;

  driver.UseCertificates(certificate);
  EXPECT_TRUE(Read(u"mine") == Contents(102'400, 3));
  std::unique_ptr<ri_file> mine(root().open_file(u"mine", true));
  std::vector<uint8_t> part(1000);
  // The offset is not at the start of a sector: 70,001 = 136 * 512 + 369. The 1000 bytes touch
  // sectors 136 to 138, so the first and the last are needed only in part.
  mine->seek_set(70'001);
  mine->read(part.data(), part.size(), done);
  const std::vector<uint8_t> whole = Contents(102'400, 3);
  EXPECT_TRUE(std::equal(part.begin(), part.end(), whole.begin() + 70'001));
  mine = nullptr;

  // Without the certificate, a backup takes the data as it is.
  const fixtures::BackupRecords raw = BackUp(root(), u"theirs");
  ASSERT_EQ(raw.size(), 4u);
  EXPECT_EQ(raw[3].kind, backup_record_kind::encrypted_data);
  const size_t keys = 0x48 + 4 + 96;
  // The 102,400 bytes go out as pieces of 65,536 and 36,864, each with 512 bytes ahead of it. The
  // key data takes 72 + 4 + 96 = 172 bytes, just what Encrypt built.
  EXPECT_EQ(raw[3].bytes.size(), 66 + keys + 42 + 512 + 65'536 + 512 + 36'864);
  // What it has grown by is no data of others.
  Write(u"secret", 500'000, 7);
  root().delete_file(u"secret");
  theirs.reset(root().open_rw(u"theirs", true));
  theirs->set_size(2 * 102'400);
  theirs = nullptr;
  const std::vector<uint8_t> grown = BackUp(root(), u"theirs")[3].bytes;
  // The file now has 204,800 bytes, three pieces of 65,536 and a last one of 8192. The range
  // checked is all the data of that last piece.
  EXPECT_TRUE(std::all_of(grown.end() - 8192, grown.end(), [](int each) { return each == 0; }));
  const auto decrypted = BackUp(root(), u"mine", BackupRequest::kDecrypted);
  ASSERT_EQ(decrypted.size(), 3u);
  EXPECT_TRUE(std::ranges::search(decrypted[2].bytes, whole));
}

TEST_F(NtfsVolume, HolesOfEncryptedFilesTakeNoMemory) {
  Make(4 << 20);
  Write(u"file", 102'400);
  auto& driver = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver);
  Encrypt(driver, root(), u"file", "us");
  // This is 16 TiB, or 2^32 clusters of 4096 bytes, in a single hole. The volume itself has only a
  // few megabytes, so the size exists in the run list alone.
  const uint64_t size = uint64_t{16} << 40;
  const auto file = driver.GetFileRecord(Entry(root(), u"file")->file_id());
  driver.Change([&] {
    using namespace ntfs::attribute;
    ntfs::RunList runs;
    runs.Append(ntfs::kHole, size / 4096);
    std::vector<uint8_t> data =
        ntfs::MakeNonResidentAttribute(ntfs::AttributeType::kData, {}, runs);
    kFlags.Set(data.data(), kEncrypted | kSparse);
    kCompressionUnit.Set(data.data(), 4);
    kDataSize.Set(data.data(), size);
    file->Remove(ntfs::AttributeType::kData);
    file->Create(ntfs::AttributeType::kData);
    EXPECT_TRUE(file->Replace(*file->Find(ntfs::AttributeType::kData, {}), data));
  });
  ntfs::BackupObject backup({driver, file}, BackupRequest::kNoSecurity);
  std::vector<uint8_t> block;
  for (int i = 0; i < 100; ++i) {
    // The size of a piece can change from one to the next, so the buffer is fitted before each
    // fetch, and each fetch must fill it.
    block.resize(backup.piece_size());
    EXPECT_EQ(backup.Fetch(block), block.size());
  }
  EXPECT_EQ(backup.record(), backup_record_kind::encrypted_data);
  // The hundredth piece is one of 512 bytes. However large the hole, the caller is never made to
  // hold it as a whole.
  EXPECT_EQ(block.size(), 512u);
}

// --- The log ------------------------------------------------------------------------------------

// A restart page with one client, as Windows leaves it on a volume that it did not unmount.
std::vector<uint8_t> RestartPage(uint16_t major_version, uint16_t sequence_count) {
  std::vector<uint8_t> page(4096);
  // The type of the value decides how many bytes are stored, which is why the calls below spell
  // out the types.
  const auto set = [&]<typename T>(size_t offset, T value) { StoreLe<T>(&page[offset], value); };
  std::copy_n("RSTR", 4, page.begin());
  set(0x04, uint16_t{0x1e});
  set(0x06, sequence_count);
  set(0x10, uint32_t{4096});
  set(0x14, uint32_t{4096});
  set(0x18, uint16_t{0x30});
  set(0x1a, uint16_t{1});
  set(0x1c, major_version);
  set(0x1e, uint16_t{5});  // update sequence
  // The last two bytes of each 512-byte sector repeat the update sequence number at 0x1e, which
  // shows that the page was written whole. The words they replace are zeros here, and so are their
  // saved copies after 0x1e.
  for (size_t end = 510; end < page.size(); end += 512) set(end, uint16_t{5});
  constexpr size_t kArea = 0x30, kClient = kArea + 0x30;
  set(kArea, uint64_t{1000});
  set(kArea + 0x08, uint16_t{1});
  set(kArea + 0x0a, uint16_t{0xffff});
  set(kArea + 0x0c, uint16_t{0});
  set(kArea + 0x10, uint32_t{67 - 23});
  set(kArea + 0x14, uint16_t{0x30 + 160});
  set(kArea + 0x16, uint16_t{0x30});
  set(kArea + 0x18, uint64_t{4 << 20});
  set(kClient, uint64_t{900});
  set(kClient + 8, uint64_t{800});
  set(kClient + 0x10, uint16_t{0xffff});
  set(kClient + 0x12, uint16_t{0xffff});
  set(kClient + 0x1c, uint32_t{8});
  for (int i = 0; i < 4; ++i) set(kClient + 0x20 + 2 * i, static_cast<uint16_t>("NTFS"[i]));
  return page;
}

TEST_F(NtfsVolume, TheFirstChangeEndsWhatTheLogWouldRepair) {
  // A page of 4096 bytes has eight sectors, and the count includes the sequence number itself: 1 +
  // 8 = 9. The count of 999 would reach far beyond the header.
  constexpr uint16_t kSound = 9;
  struct Case {
    uint16_t version;
    uint16_t sequence_count;
  };
  for (const auto& [version, sequence_count] : {Case{1, kSound}, Case{2, kSound}, Case{1, 999}}) {
    Make(8 << 20);
    const auto log = [&]() -> ntfs::Stream& {
      // The static pointer keeps the record alive after the lambda returns, as the stream it hands
      // out belongs to that record. Each call opens the record anew, which matters once the volume
      // has been mounted again.
      static std::shared_ptr<ntfs::BaseFileRecord> file;
      file = dynamic_cast<ntfs::NTFSDriver&>(*volume_->driver).OpenRecord(2);
      ntfs::Stream& stream = file->Require(ntfs::AttributeType::kData);
      return stream;
    };
    const std::vector<uint8_t> page = RestartPage(version, sequence_count);
    for (const uint64_t copy : {0, 4096}) log().WriteAll(page.data(), copy, page.size());
    // The log is looked at by a driver that mounts the volume with the page already in place.
    Mount();
    root().create_dir(u"folder", nullptr);
    std::vector<uint8_t> pages(8192);
    log().Read(pages.data(), 0, pages.size());
    if (version == 2 || sequence_count != kSound) {  // nobody knows what such a log will do
      EXPECT_EQ(TakeError(), file_errors::kReadOnly.code);
      // The refused change must leave the log just as it was found.
      EXPECT_TRUE(std::equal(page.begin(), page.end(), pages.begin()));
      continue;
    }
    EXPECT_FALSE(root().has_error());
    for (const size_t copy : {0, 4096}) {
      // The 1000 in the restart area has become 800, the client's second number, and both of the
      // client's numbers are now zero, in both copies of the page.
      EXPECT_EQ(LoadLe<uint64_t>(&pages[copy + 0x30]), 800u);
      EXPECT_EQ(LoadLe<uint64_t>(&pages[copy + 0x60]), 0u);
      EXPECT_EQ(LoadLe<uint64_t>(&pages[copy + 0x68]), 0u);
      // The rewritten page has the next update sequence number, 6 after 5, both in the header and
      // at the end of its last sector.
      EXPECT_EQ(LoadLe<uint16_t>(&pages[copy + 0x1e]), 6u);
      EXPECT_EQ(LoadLe<uint16_t>(&pages[copy + 4094]), 6u);
    }
  }
}

}  // namespace
