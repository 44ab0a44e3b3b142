// The folders, listings and files that a driver's volume shows to the rest of the library.
#include <gtest/gtest.h>

#include "file_access/posix_attributes.h"
#include "fs_drivers/adapters/posix_dir_reference.h"
#include "platform/backup_stream_id.h"
#include "tests/fixtures/backup_records.h"
#include "tests/fixtures/memory_driver.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fixtures/volume_model.h"

namespace {

using fixtures::MemoryDriver;

// Gives a test an empty volume in memory behind a driver of the given family, so that the same
// checks can be made under POSIX and Windows rules for names.
template <typename Family>
class DriverTest : public testing::Test {
 protected:
  // Opening a folder does not look whether it exists: a missing one shows only when it is listed
  // or used. Null comes back for a path that cannot belong to the volume, such as one on another
  // drive.
  std::unique_ptr<rio_dir> Folder(std::u16string_view path) { return driver->OpenDirectory(path); }

  // The disk is declared before the driver because the driver is built with it, and so it is also
  // destroyed after it.
  fixtures::RecordingDisk disk{100};
  std::shared_ptr<MemoryDriver<Family>> driver = std::make_shared<MemoryDriver<Family>>(disk);
};

using PosixDriverTest = DriverTest<FileSystemDriverPosix>;
using WindowsDriverTest = DriverTest<FileSystemDriverWindows>;

uint32_t TakeCode(file_object& object) { return object.take_error().Code(); }

// The library's open functions return raw pointers that the caller must delete. Null stays null,
// so EXPECT_TRUE(Own(...)) checks that something was opened and closes it at once.
template <typename Object>
std::unique_ptr<Object> Own(Object* object) {
  return std::unique_ptr<Object>(object);
}

// On a refusal the error stays in `folder`, where a test can take it afterwards.
std::u16string PathFrom(rio_dir& folder, std::u16string_view name) {
  const auto found = Own(folder.open_dir(name));
  return found ? *found->path() : u"refused";
}

// Nothing is put on the volume here, so these paths come from the names alone.
TEST_F(PosixDriverTest, NamesLeadThroughTheVolume) {
  const auto folder = Folder(u"/a/b");
  EXPECT_EQ(PathFrom(*folder, u"c"), u"/a/b/c/");
  EXPECT_EQ(PathFrom(*folder, u"../c"), u"/a/c/");
  // Four steps up from a depth of two stop at the root instead of failing.
  EXPECT_EQ(PathFrom(*folder, u"../../../.."), u"/");
  EXPECT_EQ(PathFrom(*folder, u"/x//./y/"), u"/x/y/");
  // Backslash and colon are ordinary characters in a POSIX name, so this is one folder below the
  // current one.
  EXPECT_EQ(PathFrom(*folder, u"C:\\x"), u"/a/b/C:\\x/");
  EXPECT_EQ(PathFrom(*folder, u""), u"refused");
  EXPECT_EQ(TakeCode(*folder), file_errors::kOpenFailed.code);

  // open_parent shortens the name it is given: the folders in it are followed and what remains is
  // the last part.
  std::u16string_view name = u"../c/file";
  EXPECT_EQ(*Own(folder->open_parent(name))->path(), u"/a/c/");
  EXPECT_EQ(name, u"file");
}

TEST_F(WindowsDriverTest, NamesLeadThroughTheVolume) {
  const auto folder = Folder(u"C:\\a\\b");
  // Windows drops dots and spaces at the end of a name, so both spellings have to mean the same
  // folder.
  EXPECT_EQ(PathFrom(*folder, u"c. "), u"C:\\a\\b\\c\\");
  EXPECT_EQ(PathFrom(*folder, u"..\\c/d"), u"C:\\a\\c\\d\\");
  EXPECT_EQ(PathFrom(*folder, u"..\\..\\.."), u"C:\\");
  // A path that begins with a slash starts at the root of the volume's own drive.
  EXPECT_EQ(PathFrom(*folder, u"/x"), u"C:\\x\\");
  EXPECT_EQ(PathFrom(*folder, u"c:\\x"), u"C:\\x\\");
  EXPECT_EQ(PathFrom(*folder, u"D:\\x"), u"refused");
  EXPECT_EQ(PathFrom(*folder, u"a*b"), u"refused");
  EXPECT_EQ(Folder(u"D:\\x"), nullptr);

  // The folder was opened as a\b and the file lies in A/B, so the opens below work only if case is
  // ignored.
  driver->File(u"A/B", u"X.TXT").bytes = {7};
  EXPECT_TRUE(Own(folder->open_file(u"X.TXT", true)));
  EXPECT_TRUE(Own(Folder(u"\\")->open_file(u"a\\b\\X.TXT", true)));
  EXPECT_FALSE(Own(folder->open_file(u"D:\\a\\b\\X.TXT", true)));
  EXPECT_EQ(TakeCode(*folder), file_errors::kOpenFailed.code);
}

TEST_F(PosixDriverTest, ComparesFoldersOfOneVolumeOnly) {
  using enum i_dir::relation;
  const auto a = Folder(u"/a"), b = Folder(u"/a/b"), ab = Folder(u"/ab"), root = Folder(u"/");
  EXPECT_EQ(a->compare(b.get()), other_is_below);
  EXPECT_EQ(root->compare(b.get()), other_is_below);
  // "/ab" begins with the same letters as "/a" but is not below it, so whole names must be
  // compared.
  EXPECT_EQ(a->compare(ab.get()), unrelated);
  // Only the way down has a relation of its own. A folder above counts as unrelated, so the order
  // of the two matters.
  EXPECT_EQ(b->compare(a.get()), unrelated);
  EXPECT_EQ(a->compare(Folder(u"/a").get()), same);
  // A second driver on the same disk is another volume, even where the paths are equal.
  const auto other = std::make_shared<MemoryDriver<FileSystemDriverPosix>>(disk);
  EXPECT_EQ(a->compare(other->OpenDirectory(u"/a").get()), unrelated);
}

TEST_F(PosixDriverTest, ListsFolders) {
  driver->Directory(u"a");
  driver->File(u"a", u"x").bytes.resize(9);
  driver->File(u"a", u"y");
  const auto folder = Folder(u"/a");

  const auto entry = Own(folder->begin());
  EXPECT_EQ(entry->name(), u"x");
  EXPECT_EQ(entry->size(), 9);
  EXPECT_EQ(entry->modified_time(), -5);
  EXPECT_EQ(entry->attributes(), i_dir::iterator::kNoValue);
  PhysicalLocationRequest location;
  // The request carries the entry in, and control() writes the answer into the same request.
  location.entry = entry.get();
  folder->control(location);
  EXPECT_EQ(location.sector, 42);
  EXPECT_EQ(Own(folder->open_file(entry.get(), true))->size(), 9);
  entry->next();
  EXPECT_EQ(entry->name(), u"y");
  entry->next();
  // The end of a listing is told as an error on the entry.
  EXPECT_EQ(TakeCode(*entry), file_errors::kEndOfFile.code);
  // Taking that error does not bring the entry back to life: it still names no file, and the
  // folder now gets the reason.
  EXPECT_FALSE(Own(folder->open_file(entry.get(), true)));
  EXPECT_EQ(TakeCode(*folder), file_errors::kEndOfFile.code);

  EXPECT_EQ(Own(Folder(u"/")->self_iterator())->file_id(), 77);
  EXPECT_EQ(Own(folder->self_iterator())->name(), u"a");
  // find() takes a name within the folder and not a path, so this fails although /a exists.
  EXPECT_FALSE(Own(folder->find(u"../a")));
  // A missing folder gives no iterator, while an empty one gives an iterator that has already
  // reached its end.
  EXPECT_FALSE(Own(Folder(u"/none")->begin()));
  driver->Directory(u"empty");
  EXPECT_EQ(TakeCode(*Own(Folder(u"/empty")->begin())), file_errors::kEndOfFile.code);
}

TEST_F(PosixDriverTest, StreamsKeepTheirPositionAndTheirErrors) {
  driver->File(u"", u"x").bytes.resize(100, 1);
  const auto folder = Folder(u"/");
  const auto file = Own(folder->open_rw(u"x", true));
  EXPECT_EQ(file->seek_end(-10), 90);
  uint8_t bytes[20] = {};
  uint64_t done = 0;
  // Position 90 of 100 leaves 10 bytes, so a request for 20 is met in part and is no error.
  file->read(bytes, 20, done);
  EXPECT_EQ(done, 10);
  EXPECT_EQ(file->seek_cur(0), 100);
  // The position is now 100, the end, so 20 bytes more make the file 120 long.
  file->write(bytes, 20, done);
  EXPECT_EQ(file->size(), 120);

  driver->File(u"", u"x").broken = true;
  file->read(bytes, 20, done);
  EXPECT_EQ(done, 0);
  driver->File(u"", u"x").broken = false;
  // Neither the repaired file nor a seek clears the error, so the next read still delivers
  // nothing.
  file->seek_set(0);
  file->read(bytes, 20, done);
  EXPECT_EQ(done, 0) << "the error stays until somebody takes it";
  EXPECT_EQ(TakeCode(*file), file_errors::kDeviceBusy.code);

  // The object behind a file opened for reading has a write method as well, but using it reports
  // kReadOnly.
  const auto reader = Own(dynamic_cast<rio_file*>(folder->open_file(u"x", true)));
  reader->write(bytes, 20, done);
  EXPECT_EQ(TakeCode(*reader), file_errors::kReadOnly.code);
}

// The second argument tells whether the opener puts up with writers. An open succeeds only if it
// agrees with those who have the file already and they agree with it.
TEST_F(PosixDriverTest, FilesAreSharedByThoseWhoAgree) {
  driver->File(u"", u"x").bytes = {1};
  const auto folder = Folder(u"/");
  {
    const auto reader = Own(folder->open_file(u"x", true));
    const auto writer = Own(folder->open_rw(u"x", true));
    EXPECT_TRUE(Own(folder->open_file(u"x", true)));
    // This reader does not allow writers, and one is open.
    EXPECT_FALSE(Own(folder->open_file(u"x", false)));
    EXPECT_FALSE(Own(folder->open_rw(u"x", false)));
  }
  {
    const auto reader = Own(folder->open_file(u"x", false));
    EXPECT_TRUE(Own(folder->open_file(u"x", false)));
    // The writer would share, but the reader that is open does not, and that is enough to refuse
    // it.
    EXPECT_FALSE(Own(folder->open_rw(u"x", true)));
    EXPECT_FALSE(Own(folder->create_file(u"x", true, nullptr)));
    EXPECT_EQ(driver->File(u"", u"x").bytes.size(), 1) << "refused before it was emptied";
  }
  const int flushes = driver->File(u"", u"x").flushes;
  // Creating a file that exists empties it, once no open reader objects.
  auto writer = Own(folder->create_file(u"x", false, nullptr));
  writer->flush();
  EXPECT_EQ(driver->File(u"", u"x").flushes, flushes + 1);
  // Closing a writer flushes again, even though nothing was written since the flush before.
  writer = nullptr;
  EXPECT_EQ(driver->File(u"", u"x").flushes, flushes + 2);
  EXPECT_TRUE(driver->File(u"", u"x").bytes.empty());
}

TEST_F(PosixDriverTest, AFileThatCannotBeStoredWhenItClosesIsStoredLater) {
  const auto folder = Folder(u"/");
  auto writer = Own(folder->create_file(u"x", false, nullptr));
  fixtures::MemoryFileObject& file = driver->File(u"", u"x");
  file.broken = true;
  // Closing has no way to report the failure, so the driver has to remember that the file is not
  // stored yet.
  writer = nullptr;
  DismountRequest flush;
  folder->control(flush);
  EXPECT_EQ(TakeCode(*folder), file_errors::kDeviceBusy.code);
  file.broken = false;
  // The first round stores the file and the second finds nothing left to do, so the count stays at
  // 1. The failed attempts were not counted.
  for (int i = 0; i < 2; ++i) {
    folder->control(flush);
    EXPECT_EQ(TakeCode(*folder), 0);
    EXPECT_EQ(file.flushes, 1);
  }
}

TEST_F(WindowsDriverTest, TheExactSpellingOfAPathWins) {
  driver->File(u"DATA/sub", u"file").bytes = {1};
  driver->File(u"data/SUB", u"file").bytes = {2};
  const auto root = driver->OpenRootDirectory();
  // This spelling fits neither path exactly, so a match without regard to case must do. What it
  // finds must not mislead the deletion below, whose spelling is exact.
  EXPECT_TRUE(Own(root->open_file(u"data\\sub\\file", true)));
  root->delete_file(u"data\\SUB\\file");
  EXPECT_EQ(TakeCode(*root), 0);
  EXPECT_TRUE(driver->Directory(u"data/SUB").files.empty());
  EXPECT_FALSE(driver->Directory(u"DATA/sub").files.empty());
}

TEST_F(WindowsDriverTest, FoldersAreTheSameWhereTheirNamesMeanOne) {
  using enum i_dir::relation;
  driver->Directory(u"data/sub");
  // Only "data" exists, so both spellings lead to it.
  const auto lower = Folder(u"C:\\data"), upper = Folder(u"C:\\DATA");
  const auto below = Folder(u"C:\\DATA\\sub");
  EXPECT_EQ(lower->compare(upper.get()), same);
  EXPECT_EQ(lower->compare(below.get()), other_is_below);

  // The next line changes the volume behind the driver's back, so paths that it remembers must go
  // first. After that both spellings exist as folders of their own, and the same comparisons have
  // other answers.
  driver->ClearPathMap();
  driver->Directory(u"DATA/sub");
  EXPECT_EQ(lower->compare(upper.get()), unrelated);
  EXPECT_EQ(lower->compare(below.get()), unrelated);
  EXPECT_EQ(upper->compare(below.get()), other_is_below);
}

TEST_F(PosixDriverTest, MovesAndRemovesFolders) {
  driver->Directory(u"a/b/c");
  const auto root = Folder(u"/");
  // The target lies inside the folder that is to move, which would cut it off from the root.
  root->move(u"a", u"a/b/c/a");
  EXPECT_EQ(TakeCode(*root), file_errors::kRenameFailed.code);
  Own(Own(root->open_dir(u"a/b/c"))->begin());  // the path is known now
  root->move(u"a/b", u"b");
  EXPECT_EQ(TakeCode(*root), 0);
  EXPECT_FALSE(Own(Folder(u"/a/b/c")->begin())) << "the old path is forgotten";

  root->remove_dir(u"b");
  EXPECT_EQ(TakeCode(*root), file_errors::kDeleteFailed.code) << "it is not empty";
  // The inner folder has to go first; then the outer one is empty and can follow.
  root->remove_dir(u"b/c");
  root->remove_dir(u"b");
  EXPECT_EQ(TakeCode(*root), 0);
  // Here the dot means the root itself, which cannot be removed.
  root->remove_dir(u".");
  EXPECT_EQ(TakeCode(*root), file_errors::kDeleteFailed.code);
}

TEST_F(PosixDriverTest, KeepsFewFoldersOpenAndFindsPathsAtOnce) {
  std::u16string path;
  // The path becomes /d/d/d and so on, 20 levels deep, well beyond the 8 folders that may be open
  // at once.
  for (int depth = 0; depth < 20; ++depth) path += u"/d";
  // The driver's model takes paths without the leading slash, so the first character is cut off.
  driver->Directory(path.substr(1)).files[u"x"] = std::make_shared<fixtures::MemoryFileObject>();
  EXPECT_TRUE(Own(Folder(path)->open_file(u"x", true)));
  EXPECT_LE(driver->opened, 8);
  // The second open of the same path must not raise this count: the whole way is known from the
  // first.
  const int lookups = driver->lookups;
  EXPECT_TRUE(Own(Folder(path)->open_file(u"x", true)));
  EXPECT_EQ(driver->lookups, lookups);
}

TEST_F(PosixDriverTest, OutlivesItsRootUntilTheLastFileCloses) {
  driver->File(u"", u"x").bytes = {5};
  auto root = driver->OpenRootDirectory();
  const auto file = Own(root->open_file(u"x", true));
  // After these two lines only the open file can keep the driver alive.
  root = nullptr;
  driver = nullptr;
  uint8_t byte = 0;
  uint64_t done = 0;
  file->read(&byte, 1, done);
  EXPECT_EQ(byte, 5);
}

TEST_F(WindowsDriverTest, TellsAboutItsVolume) {
  const auto root = driver->OpenRootDirectory();
  EXPECT_EQ(root->free_space().free, 2);
  EXPECT_EQ(root->volume_label(), u"LABEL");
  // The label belongs to the root, and a folder below it gives an empty one.
  EXPECT_EQ(Own(root->open_dir(u"a"))->volume_label(), u"");
  FileSystemNameRequest name;
  root->control(name);
  EXPECT_EQ(name.name, u"Memory");
  NocacheRequest nocache;
  root->control(nocache);
  ASSERT_TRUE(nocache.folder);
  EXPECT_EQ(nocache.folder->sector_size(), 512);
  // There is no file x yet, so opening an existing one fails and only the mode that may create
  // succeeds.
  EXPECT_FALSE(Own(nocache.folder->open_nocache(u"x", nocache_dir::mode::open_existing, true)));
  EXPECT_TRUE(Own(nocache.folder->open_nocache(u"x", nocache_dir::mode::open_or_create, true)));
}

TEST_F(PosixDriverTest, ALongLifeLeavesWhatItShould) {
  const auto root = driver->OpenRootDirectory();
  fixtures::VolumeModel model(*root, 1, 4000);
  model.Run(2000);
  model.Check();
}

// --- Backup records ------------------------------------------------------------------------------

using fixtures::RecordSink;
using fixtures::RecordSource;
using Records = fixtures::BackupRecords;

// Takes part in a backup for the user: it notes the progress, cancels after a set number of
// questions and gives up on any error.
struct Handler : backup_handler {
  uint64_t total = 0;
  int left = 100;  // pieces until the user cancels
  // `bytes` is a running total, so it replaces the old value and is not added.
  void progress(uint64_t bytes) override { total = bytes; }
  // The old value is compared and then lowered: with left = 2 the answers are no, no, yes. After
  // that the count is negative and the answer is no again.
  bool cancelled() override { return left-- == 0; }
  answer on_error(const Common::Error&, std::u16string_view) override { return answer::give_up; }
};

const std::vector<uint8_t> kContent = {1, 2, 3, 4, 5, 6, 7};

TEST_F(WindowsDriverTest, FilesTravelAsRecords) {
  driver->File(u"", u"x").bytes = kContent;
  const auto root = driver->OpenRootDirectory();
  const the_identifier entry(u"x");
  RecordSink sink;
  Handler handler;
  BackupRequest backup;
  backup.sink = &sink;
  backup.handler = &handler;
  backup.entry = &entry;
  root->control(backup);
  EXPECT_EQ(TakeCode(*root), 0);
  EXPECT_EQ(sink.records, (Records{{backup_record_kind::attributes, {0, 0, 0, 0}},
                                   {backup_record_kind::plain_data, kContent}}));
  // 4 bytes of attributes and 7 of content make 11.
  EXPECT_EQ(handler.total, 11);

  RecordSource source(sink.records);
  RestoreRequest restore;
  restore.source = &source;
  restore.name = u"y";
  root->control(restore);
  EXPECT_EQ(TakeCode(*root), 0);
  EXPECT_EQ(driver->File(u"", u"y").bytes, kContent);

  // The same request is used again, and now the third question is answered with yes.
  handler.left = 2;
  root->control(backup);
  EXPECT_EQ(TakeCode(*root), file_errors::kCanceled.code);
}

// A source is made anew for each call, so a test can restore the same records several times. The
// code is taken off the folder, and 0 means success.
uint32_t Restore(rio_dir& folder, std::u16string_view name, Records records) {
  RecordSource source(std::move(records));
  RestoreRequest request;
  request.source = &source;
  request.name = name;
  folder.control(request);
  return TakeCode(folder);
}

TEST_F(WindowsDriverTest, RestoreMakesAFolderWhenTheFirstRecordSaysSo) {
  const auto root = driver->OpenRootDirectory();
  const auto restore = [&](std::u16string_view name, Records records) {
    return Restore(*root, name, std::move(records));
  };
  // The bytes are little-endian, so this is 0x10, the Windows attribute of a directory. The
  // content that follows goes to the folder and not to a file.
  EXPECT_EQ(restore(u"D", {{backup_record_kind::attributes, {0x10, 0, 0, 0}},
                           {backup_record_kind::plain_data, kContent}}),
            0);
  EXPECT_TRUE(driver->tree[0].directories.contains(u"D"));
  EXPECT_EQ(driver->directory_data, kContent);

  EXPECT_EQ(restore(u"x", {}), file_errors::kFileCorrupted.code);
  // Attributes have 4 bytes, so a record of one is damage.
  EXPECT_EQ(restore(u"x", {{backup_record_kind::attributes, {0}}}),
            file_errors::kFileCorrupted.code);
  EXPECT_EQ(restore(u"a\\x", {}), file_errors::kNotFound.code);
  // None of the refused restores above left a file behind.
  EXPECT_TRUE(driver->tree[0].files.empty());
}

TEST_F(WindowsDriverTest, AnEncryptedFileIsRefusedBeforeAnOlderOneGoes) {
  const auto root = driver->OpenRootDirectory();
  driver->File(u"", u"old").bytes = kContent;
  // Builds one stream as Windows backup data has it: a header that tells the length, then that
  // many bytes.
  const auto stream = [](platform::BackupStream id, size_t size) {
    auto bytes = platform::BackupStreamId{.id = id, .size = size}.ToBytes();
    bytes.resize(bytes.size() + size, 1);
    return bytes;
  };
  // The attributes are 0x4000 in little-endian, which marks an encrypted file. Whether its content
  // is still enciphered shows only in the fourth record, so the two between must be held back
  // until then.
  Records records = {{backup_record_kind::attributes, {0, 0x40, 0, 0}},
                     {backup_record_kind::times, std::vector<uint8_t>(16)},
                     {backup_record_kind::backup_data, stream(platform::BackupStream::security, 9)},
                     {backup_record_kind::encrypted_data, {1, 2}}};
  for (const char16_t* name : {u"old", u"new"}) {
    EXPECT_EQ(Restore(*root, name, records), file_errors::kDecipherFailed.code);
  }
  // "old" is still the only file and has its content: the refusal came before anything was emptied
  // or created.
  EXPECT_EQ(driver->tree[0].files.size(), 1u);
  EXPECT_EQ(driver->File(u"", u"old").bytes, kContent);

  // Others bring what was deciphered.
  records.back() = {backup_record_kind::plain_data, {1, 2}};
  EXPECT_EQ(Restore(*root, u"plain", records), 0);
  records.back() = {backup_record_kind::backup_data, stream(platform::BackupStream::data, 3)};
  EXPECT_EQ(Restore(*root, u"backup", records), 0);
  // These are "old", "plain" and "backup".
  EXPECT_EQ(driver->tree[0].files.size(), 3u);
}

// A damaged archive may tell more of a file than there is memory.
TEST_F(WindowsDriverTest, LittleIsHeldBackBeforeTheContentOfAnEncryptedFile) {
  // 8 MiB of times come before any content. Holding them back without a limit would let an archive
  // decide how much memory is used.
  constexpr size_t kLength = 8 << 20;
  const auto root = driver->OpenRootDirectory();
  RecordSource source({{backup_record_kind::attributes, {0, 0x40, 0, 0}},
                       {backup_record_kind::times, std::vector<uint8_t>(kLength)}});
  source.fail_at = kLength;
  RestoreRequest request;
  request.source = &source;
  request.name = u"x";
  root->control(request);
  EXPECT_EQ(TakeCode(*root), file_errors::kReadFailed.code);
  EXPECT_TRUE(driver->tree[0].files.contains(u"x"));  // it took what came until then
}

TEST_F(WindowsDriverTest, RestoreMakesNoFileOfWhatIsNone) {
  const auto root = driver->OpenRootDirectory();
  driver->File(u"", u"old").bytes = kContent;
  // Makes the records of an object of the given kind, with `next` as the record behind its POSIX
  // attributes. That third record decides whether a link can be restored.
  const auto entry = [](object_kind kind, backup_record_kind next, std::vector<uint8_t> bytes) {
    const PosixAttributes posix{.kind = kind, .major = 8, .minor = 1, .link_target = u"target"};
    return Records{{backup_record_kind::attributes, {0, 0, 0, 0}},
                   {backup_record_kind::posix_attributes, posix.ToBytes()},
                   {next, std::move(bytes)}};
  };
  for (const object_kind kind :
       {object_kind::character_device, object_kind::block_device, object_kind::fifo,
        object_kind::socket, object_kind::file_symlink}) {
    // One name exists and the other does not, so a refusal must neither empty a file nor create
    // one.
    for (const char16_t* name : {u"old", u"new"}) {
      EXPECT_EQ(
          Restore(*root, name, entry(kind, backup_record_kind::times, std::vector<uint8_t>(16))),
          file_errors::kNotSupported.code);
    }
    EXPECT_EQ(driver->tree[0].files.size(), 1u);
    EXPECT_EQ(driver->File(u"", u"old").bytes, kContent);
  }

  // An empty file, and a link in the form that drivers take.
  Records file = entry(object_kind::file, backup_record_kind::times, {});
  // Without its last record the file has attributes but no content, and the end of the source must
  // still create it.
  file.pop_back();
  EXPECT_EQ(Restore(*root, u"file", file), 0);
  EXPECT_EQ(Restore(*root, u"link",
                    entry(object_kind::file_symlink, backup_record_kind::backup_data, {1, 2})),
            0);
  // These are "old", "file" and "link".
  EXPECT_EQ(driver->tree[0].files.size(), 3u);
}

}  // namespace
