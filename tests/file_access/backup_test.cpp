// Backup and restore of real files, folders and links.
#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/capability.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <filesystem>
#include <map>

#include "file_access/backup/backup_context.h"
#include "file_access/backup/backup_file.h"
#include "file_access/backup/restore_file.h"
#include "file_access/posix_attributes.h"
#include "file_access/windows/winnt_dir.h"
#include "platform/backup_stream_id.h"
#include "platform/last_error.h"
#include "platform/paths.h"
#include "tests/fixtures/backup_records.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/temp_folder.h"

namespace {

namespace fs = std::filesystem;
using fixtures::BackupRecords;
using fixtures::RecordSink;
using fixtures::RecordSource;
using Kind = backup_record_kind;
using Bytes = std::vector<uint8_t>;

// Taking the error also clears it, so the object can be used for the next request.
uint32_t TakeCode(file_object& object) { return object.take_error().Code(); }

// Of a file that belongs to who runs the tests: only an administrator can give files away.
Bytes OwnFile(uint32_t mode) {
  return PosixAttributes{.user = geteuid(), .group = getegid(), .mode = mode, .link_target = {}}
      .ToBytes();
}

// Plays the user who is asked about errors: it notes the codes, gives one fixed answer and can
// cancel after a number of bytes.
struct Handler : backup_handler {
  std::vector<uint32_t> questions;
  answer next_answer = answer::retry;
  uint64_t total = 0;
  uint64_t cancel_after = ~uint64_t{0};

  void progress(uint64_t bytes) override { total = bytes; }
  bool cancelled() override { return total >= cancel_after; }
  answer on_error(const Common::Error& error, std::u16string_view) override {
    questions.push_back(error.Code());
    // The tenth question is answered with giving up, so an error that comes back after every retry
    // ends the test instead of running forever.
    return questions.size() < 10 ? next_answer : answer::give_up;
  }
};

class BackupTest : public testing::Test {
 protected:
  std::u16string Path(const fs::path& name) const {
    return platform::PathFromLinux((folder_.path() / name).native());
  }

  // Goes through calls_, so whatever a test has put there takes part. Without a handler nobody is
  // asked, and the tests expect the error itself as the result.
  Common::Error Backup(const fs::path& name, RecordSink& sink, backup_handler* handler = nullptr,
                       uint32_t flags = 0) {
    BackupRequest request;
    request.sink = &sink;
    request.handler = handler;
    request.flags = flags;
    return BackupFile(Path(name), request, calls_);
  }

  // The tests count fail_at over the bytes of all records together: after 4 bytes of attributes,
  // position 4 is the first byte of the next record.
  Common::Error Restore(const fs::path& name, const BackupRecords& records,
                        backup_handler* handler = nullptr, uint32_t flags = 0,
                        uint64_t fail_at = ~uint64_t{0}) {
    RecordSource source(records);
    source.fail_at = fail_at;
    RestoreRequest request;
    request.source = &source;
    request.handler = handler;
    request.flags = flags;
    request.name = u"entry";
    return RestoreFile(Path(name), request, calls_);
  }

  // 192 KB with data at 64 KB and at 128 KB.
  fs::path WriteSparse(const char* name) {
    const fs::path path = folder_.Write(name, {});
    // The writes land at 65536 and 131072, and the end is then moved to 196608. The ranges that
    // are never written can stay holes, which is what the tests of sparse files need.
    const int file = open(path.c_str(), O_WRONLY);
    EXPECT_EQ(pwrite(file, "first", 5, 1 << 16), 5);
    EXPECT_EQ(pwrite(file, "second", 6, 2 << 16), 6);
    EXPECT_EQ(ftruncate(file, 3 << 16), 0);
    close(file);
    return path;
  }

  // The system, with whatever a test puts in its place.
  struct Calls : platform::BackupCalls {
    std::function<std::unique_ptr<platform::BackupReader>(platform::File&)> read;
    std::function<std::unique_ptr<platform::BackupWriter>(std::unique_ptr<platform::BackupWriter>)>
        write;
    // Added to what the system tells, so a plain file can pass for an encrypted one.
    uint32_t more_attributes = 0;
    uint32_t refused_flags = 0;
    std::function<void()> opened;
    std::unique_ptr<platform::EncryptedFile> encrypted;
    uint32_t encrypted_flags = 0;

    bool GetFileAttributesExW(std::u16string_view path, platform::DirectoryEntry& entry) override {
      const bool found = BackupCalls::GetFileAttributesExW(path, entry);
      entry.attributes |= more_attributes;
      return found;
    }
    platform::FileHandle CreateFileW(std::u16string_view path, uint32_t access, uint32_t share,
                                     platform::Disposition how, uint32_t flags) override {
      // One flag in common is enough to refuse. An open without any of the refused flags still
      // reaches the system, so a test can close one way in and leave another.
      if (!(flags & refused_flags)) {
        auto file = BackupCalls::CreateFileW(path, access, share, how, flags);
        // Called after the open and before the caller gets the file, also when the open failed. A
        // test can act here as another process would at that moment.
        if (opened) opened();
        return file;
      }
      platform::SetLastError(platform::ERROR_ACCESS_DENIED);
      return nullptr;
    }
    std::unique_ptr<platform::BackupReader> BackupRead(platform::File& file) override {
      return read ? read(file) : BackupCalls::BackupRead(file);
    }
    std::unique_ptr<platform::BackupWriter> BackupWrite(platform::File& file,
                                                        std::u16string_view path) override {
      // The system's writer is made first and handed to the hook, which can wrap it and pass the
      // bytes on.
      auto writer = BackupCalls::BackupWrite(file, path);
      return write ? write(std::move(writer)) : std::move(writer);
    }
    std::unique_ptr<platform::EncryptedFile> OpenEncryptedFileRawW(std::u16string_view path,
                                                                   uint32_t flags) override {
      encrypted_flags = flags;
      // The file is moved out, so it serves a single open; the next one reaches the system unless
      // the test sets a new file.
      return encrypted ? std::move(encrypted) : BackupCalls::OpenEncryptedFileRawW(path, flags);
    }
  };

  const fixtures::TempFolder folder_;
  Calls calls_;
};

// --- Whole trees ---------------------------------------------------------------------------------

struct EntryState {
  mode_t mode;
  uid_t user;
  int64_t modified;  // links: made when they are restored, then set
  std::string content;
  // Tells a file with holes from one whose zeros were written out; the content is the same in
  // both.
  blkcnt_t blocks;
  bool operator==(const EntryState&) const = default;
};

std::map<std::string, EntryState> StateOf(const fs::path& root) {
  std::map<std::string, EntryState> states;
  const auto add = [&](const fs::path& path) {
    struct stat info;
    ASSERT_EQ(lstat(path.c_str(), &info), 0);
    // The root itself gets the name "." and is compared like the rest.
    EntryState& state = states[path.lexically_relative(root).native()];
    // The number of blocks stays 0 for folders and links, where only the kind, owner, mode, time
    // and target count.
    state = {info.st_mode, info.st_uid, info.st_mtim.tv_sec, {}, 0};
    if (S_ISLNK(info.st_mode)) state.content = fs::read_symlink(path).native();
    if (!S_ISREG(info.st_mode)) return;
    state.blocks = info.st_blocks;
    state.content.resize(info.st_size);
    std::ifstream(path, std::ios::binary).read(state.content.data(), info.st_size);
  };
  add(root);
  // Links to folders are listed but not entered, so their targets do not appear twice.
  for (const auto& entry : fs::recursive_directory_iterator(root)) add(entry.path());
  return states;
}

// Carries every entry of a folder over through the folders' own requests.
void CopyTree(i_dir& from, i_dir& to) {
  // Keeps all records of one entry in memory, then restores from them. A null entry stands for the
  // folder itself.
  const auto carry = [&](const file_identifier* entry, std::u16string_view name) {
    RecordSink sink;
    BackupRequest backup;
    backup.sink = &sink;
    backup.entry = entry;
    from.control(backup);
    ASSERT_EQ(TakeCode(from), 0u);
    RecordSource source(sink.records);
    RestoreRequest restore;
    restore.source = &source;
    restore.name = name;
    to.control(restore);
    ASSERT_EQ(TakeCode(to), 0u);
  };
  // The iterator tells its end by an error, so this loop has no other condition.
  for (std::unique_ptr<i_dir::iterator> entry(from.begin()); !entry->has_error(); entry->next()) {
    const std::unique_ptr<file_identifier> id(entry->identifier());
    carry(id.get(), entry->name());
    // The folder was carried over just before, so it exists in the target when open_dir asks for
    // it there.
    if (entry->kind() != object_kind::folder) continue;
    const std::unique_ptr<i_dir> inner(from.open_dir(id.get()));
    const std::unique_ptr<i_dir> copy(to.open_dir(entry->name()));
    CopyTree(*inner, *copy);
  }
  carry(nullptr, u"");  // once more, as its times changed
}

TEST_F(BackupTest, ATreeComesBackTheSame) {
  const fs::path tree = folder_.path() / "tree";
  folder_.Write("tree/plain", Bytes(200'000, 7));
  folder_.Write("tree/empty", {});
  WriteSparse("tree/sparse");
  // The name holds a byte that is no valid UTF-8 and a colon, which Windows keeps for streams.
  // Both have to survive the way through UTF-16 paths.
  folder_.Write("tree/inner/odd \xff:name", {1});
  folder_.Write("tree/read_only", {1, 2, 3});
  fs::create_directory_symlink("inner", tree / "to_folder");
  fs::create_symlink("../tree/plain", tree / "to_file");
  fs::create_symlink("/nowhere/at \xfe: all", tree / "dangling");
  chmod((tree / "plain").c_str(), 04751);
  chmod((tree / "read_only").c_str(), 0440);
  chmod((tree / "inner").c_str(), 01700);
  if (geteuid() == 0) {
    ASSERT_EQ(lchown((tree / "plain").c_str(), 1234, 99), 0);
  }
  // A change of owner clears the set-user-ID bit, so the mode is set once more.
  chmod((tree / "plain").c_str(), 04751);
  chmod(tree.c_str(), 0700);
  // The times come after all entries are made, as a new entry changes its folder's time. The empty
  // name at the end is the tree itself.
  for (const char* name : {"plain", "sparse", "to_file", "inner", ""}) {
    const timespec times[] = {{1'000'000'000, 0}, {1'100'000'000, 0}};
    // Without this flag the time meant for to_file would go to plain.
    ASSERT_EQ(utimensat(AT_FDCWD, (tree / name).c_str(), times, AT_SYMLINK_NOFOLLOW), 0);
  }
  fs::create_directory(folder_.path() / "copy");
  fs::create_directory_symlink("copy", folder_.path() / "way_to_copy");

  // The target folder is reached through a link, which must not be replaced or refused on the way.
  winnt_dir from(Path("tree") + u"\\"), to(Path("way_to_copy") + u"\\");
  CopyTree(from, to);
  const auto expected = StateOf(tree);
  // The tree itself, six entries with plain, empty, sparse, inner, the odd name and read_only, and
  // three links. The count makes sure that the comparison is not between two short lists.
  EXPECT_EQ(expected.size(), 10u);
  EXPECT_EQ(StateOf(folder_.path() / "copy"), expected);

  CopyTree(from, to);  // over what is there
  EXPECT_EQ(StateOf(folder_.path() / "copy"), expected);
}

TEST_F(BackupTest, FollowsALinkWhenAskedTo) {
  const fs::path file = folder_.Write("file", {1, 2, 3});
  const timespec times[] = {{1'000'000'000, 0}, {1'000'000'000, 0}};
  ASSERT_EQ(utimensat(AT_FDCWD, file.c_str(), times, 0), 0);
  fs::create_symlink("file", folder_.path() / "link");
  RecordSink followed, direct;
  ASSERT_FALSE(Backup("link", followed, nullptr, BackupRequest::kFollowLinks));
  ASSERT_FALSE(Backup("file", direct));
  ASSERT_EQ(followed.records.size(), 4u);
  for (int record : {0, 1, 2}) EXPECT_EQ(followed.records[record], direct.records[record]);
  ASSERT_FALSE(Restore("copy", followed.records));
  EXPECT_EQ(fs::last_write_time(folder_.path() / "copy"), fs::last_write_time(file));

  // Records of a file go through the link into its target, so the link is still there afterwards.
  ASSERT_FALSE(Restore("link", followed.records, nullptr, RestoreRequest::kFollowLinks));
  EXPECT_TRUE(fs::is_symlink(folder_.path() / "link"));

  // A link that is restored takes the place of the old one and leaves its target alone.
  RecordSink link;
  ASSERT_FALSE(Backup("link", link));
  fs::create_symlink("copy", folder_.path() / "other");
  ASSERT_FALSE(Restore("other", link.records, nullptr, RestoreRequest::kFollowLinks));
  EXPECT_EQ(fs::read_symlink(folder_.path() / "other"), "file");
  EXPECT_EQ(folder_.Read("copy"), (Bytes{1, 2, 3}));

  // Other systems tell it in one record only.
  const BackupRecords foreign = {{Kind::attributes, {0, 0, 0, 0}}, link.records[1]};
  ASSERT_FALSE(Restore("new", foreign));
  EXPECT_EQ(fs::read_symlink(folder_.path() / "new"), "file");
}

// Content, owner, mode and times go to the file behind the link, which itself stays as it is.
TEST_F(BackupTest, RestoresThroughALinkWhatItLeadsTo) {
  const fs::path source = folder_.Write("source", {1, 2, 3});
  const fs::path target = folder_.Write("target", {9});
  const fs::path link = folder_.path() / "link";
  fs::create_symlink("target", link);
  // Looks at the entry itself and not behind it, so the same function tells the state of the link
  // and of its target.
  const auto state_of = [](const fs::path& path) {
    struct stat info;
    EXPECT_EQ(lstat(path.c_str(), &info), 0);
    return std::tuple(info.st_mode & 07777, info.st_uid, info.st_mtim.tv_sec);
  };
  const auto link_before = state_of(link);
  // The target starts with another mode than the source, so equal modes later show that the
  // restore set them.
  chmod(target.c_str(), 0644);
  if (geteuid() == 0) {
    ASSERT_EQ(chown(source.c_str(), 1234, 99), 0);
  }
  chmod(source.c_str(), 0440);
  const timespec times[] = {{1'000'000'000, 0}, {1'100'000'000, 0}};
  ASSERT_EQ(utimensat(AT_FDCWD, source.c_str(), times, 0), 0);
  RecordSink file;
  ASSERT_FALSE(Backup("source", file));
  for (int run : {1, 2}) {  // the second one finds a read-only file
    ASSERT_FALSE(Restore("link", file.records, nullptr, RestoreRequest::kFollowLinks)) << run;
    EXPECT_EQ(folder_.Read("target"), (Bytes{1, 2, 3}));
    EXPECT_EQ(state_of(target), state_of(source));
    EXPECT_EQ(state_of(link), link_before);
  }

  // What comes without permissions leaves those that the file has.
  const BackupRecords bare = {{Kind::attributes, {0, 0, 0, 0}}, {Kind::plain_data, {4, 5}}};
  // The target still has 0440 from the runs before. Its content is replaced although nobody may
  // write to it, and the mode has to be the same afterwards.
  for (uint32_t flags : {0u, RestoreRequest::kNoSecurity}) {
    ASSERT_FALSE(Restore("link", bare, nullptr, flags | RestoreRequest::kFollowLinks));
    EXPECT_EQ(folder_.Read("target"), (Bytes{4, 5}));
    EXPECT_EQ(std::get<0>(state_of(target)), 0440u);
  }
}

TEST_F(BackupTest, ARestoreThroughALinkThatFailsOpensNothingToOthers) {
  const fs::path target = folder_.Write("target", {9});
  fs::create_symlink("target", folder_.path() / "link");
  const BackupRecords records = {{Kind::attributes, {0, 0, 0, 0}},
                                 {Kind::plain_data, Bytes(1000, 1)},
                                 {Kind::posix_attributes, OwnFile(0666)}};
  for (mode_t mode : {0444, 0644}) {
    // The attributes take bytes 0 to 3, the content 4 to 1003, and the permissions begin at 1004.
    // So the source fails inside the attributes, at the start and in the middle of the content,
    // and at the start and inside the permissions.
    for (uint64_t fail_at : {2, 4, 500, 1004, 1010}) {
      chmod(target.c_str(), mode);
      ASSERT_TRUE(Restore("link", records, nullptr, RestoreRequest::kFollowLinks, fail_at));
      ASSERT_TRUE(fs::is_symlink(folder_.path() / "link")) << fail_at;
      const auto now = static_cast<mode_t>(fs::status(target).permissions());
      // Either nothing was touched yet, or the file is closed to all but its owner. The 0666 of
      // the records must not show before the restore is complete.
      EXPECT_TRUE(now == mode || now == 0600) << std::oct << now << " at " << std::dec << fail_at;
    }
    // Somebody uses it: it stays as it is.
    chmod(target.c_str(), mode);
    const Bytes content = folder_.Read("target");
    // The handle stays open until the end of the loop body, so the restore finds the file in use.
    const auto user =
        platform::CreateFileW(Path("target"), platform::GENERIC_READ, platform::FILE_SHARE_ALL,
                              platform::Disposition::kOpenExisting, 0);
    ASSERT_TRUE(Restore("link", records, nullptr, RestoreRequest::kFollowLinks));
    EXPECT_EQ(static_cast<mode_t>(fs::status(target).permissions()), mode);
    EXPECT_EQ(folder_.Read("target"), content);
  }
}

TEST_F(BackupTest, CarriesCompression) {
  folder_.Write("plain", Bytes(1 << 20, 7));
  winnt_dir folder(Path("") + u"\\");
  // Asks the folder anew each time, so the answer is the present state of the file.
  const auto is_compressed = [&](std::u16string_view name) {
    const std::unique_ptr<i_dir::iterator> entry(folder.find(name));
    return (entry->attributes() & platform::FILE_ATTRIBUTE_COMPRESSED) != 0;
  };
  EXPECT_FALSE(is_compressed(u"plain"));

  CompressRequest request;
  request.compress = true;
  folder.control(request);
  if (folder.has_error()) {
    EXPECT_EQ(TakeCode(folder), file_errors::kNotSupported.code);
    GTEST_SKIP() << "this file system does not compress";
  }
  // Only files made after the request take over the folder's compression; the one that was there
  // keeps its state.
  folder_.Write("packed", Bytes(1 << 20, 7));
  EXPECT_TRUE(is_compressed(u"packed"));
  EXPECT_FALSE(is_compressed(u"plain"));

  // Both go to the same name, the compressed one first. The second restore therefore also has to
  // take the compression away again.
  for (const char* name : {"packed", "plain"}) {
    RecordSink sink;
    ASSERT_FALSE(Backup(name, sink));
    ASSERT_FALSE(Restore("copy", sink.records));
    EXPECT_EQ(is_compressed(u"copy"), name == std::string("packed"));
    EXPECT_EQ(folder_.Read("copy"), folder_.Read(name));
  }

  // The same request on an open file compresses one that exists already.
  const std::unique_ptr<rio_file> plain(folder.open_rw(u"plain", false));
  plain->control(request);
  EXPECT_FALSE(plain->has_error());
  EXPECT_TRUE(is_compressed(u"plain"));
}

TEST_F(BackupTest, RefusesWhatIsNoFile) {
  BackupRequest request;
  RecordSink sink;
  request.sink = &sink;
  EXPECT_TRUE(BackupFile(u"C:\\dev\\null", request));
  // Opening a pipe for reading waits for a writer, and there is none here. The kind has to be
  // found out before that, or the test would hang.
  ASSERT_EQ(mkfifo((folder_.path() / "pipe").c_str(), 0600), 0);
  EXPECT_TRUE(Backup("pipe", sink));
}

// --- Failures ------------------------------------------------------------------------------------

// Gives bytes as the system gives backup data, and fails once in the middle.
class FailingReader : public platform::BackupReader {
 public:
  FailingReader(const Bytes& bytes, uint64_t fail_at) : bytes_(bytes), fail_at_(fail_at) {}

  bool Read(void* buffer, uint32_t count, uint64_t& done) override {
    done = std::min<uint64_t>(count, bytes_.size() - position_);
    // Fails when fail_at_ lies within the bytes of this read. At position 10 with 20 bytes wanted
    // and fail_at_ 15, the caller gets 5 bytes and false. At the end of the data nothing is left
    // to fail, and the read gives 0 bytes and true.
    const bool fails = position_ <= fail_at_ && position_ + done > fail_at_;
    if (fails) done = fail_at_ - position_;
    if (done != 0) std::memcpy(buffer, bytes_.data() + position_, done);
    position_ += done;
    if (!fails) return true;
    // The failure comes once; a retry with the same reader gets past this place.
    fail_at_ = ~uint64_t{0};
    platform::SetLastError(platform::ERROR_IO_DEVICE);
    return false;
  }
  bool Seek(uint64_t distance, uint64_t& skipped) override {
    // Skips over the place of the failure without failing, which is how data that a backup leaves
    // out causes no error.
    position_ += distance;
    skipped = distance;
    return true;
  }
  // Starts over at the first byte, with a failure that has happened remaining spent.
  void Restart(platform::File&) override { position_ = 0; }

 private:
  // Belongs to the test and must live longer than the reader.
  const Bytes& bytes_;
  uint64_t fail_at_;
  uint64_t position_ = 0;
};

// Adds one stream as the system writes it: the header, the name in UTF-16 with the low byte first,
// then the content. The header gives the length of the name in bytes, two for each unit.
void Append(Bytes& bytes, platform::BackupStream id, std::u16string_view name, size_t size) {
  const platform::BackupStreamId header{
      .id = id, .size = size, .name_size = static_cast<uint32_t>(2 * name.size())};
  const Bytes encoded = header.ToBytes();
  bytes.insert(bytes.end(), encoded.begin(), encoded.end());
  for (char16_t unit : name) bytes.push_back(unit & 0xff), bytes.push_back(unit >> 8);
  // Each byte holds the low part of its own position in the data, so bytes that are lost, doubled
  // or moved after a retry show up in a comparison.
  for (size_t i = 0; i < size; ++i) bytes.push_back(static_cast<uint8_t>(bytes.size()));
}

TEST_F(BackupTest, ResumesToTheSameBytesWhereverSourceOrTargetFails) {
  folder_.Write("file", {1, 2, 3});
  Bytes data;
  Append(data, platform::BackupStream::security, u"", 30);
  Append(data, platform::BackupStream::object_id, u"id", 16);
  Append(data, platform::BackupStream::data, u"", 50);
  Append(data, platform::BackupStream::sparse_block, u"", 20);
  Append(data, platform::BackupStream::object_id, u"", 5);
  Append(data, platform::BackupStream::alternate_data, u":name:$DATA", 9);

  for (uint32_t flags : {0u, BackupRequest::kNoData, BackupRequest::kDataOnly}) {
    uint64_t fail_at = ~uint64_t{0};
    // fail_at is captured by reference, so each backup gets a reader that fails where the loop
    // stands now.
    calls_.read = [&](platform::File&) { return std::make_unique<FailingReader>(data, fail_at); };
    RecordSink whole;
    ASSERT_FALSE(Backup("file", whole, nullptr, flags));
    for (fail_at = 0; fail_at < data.size(); ++fail_at) {
      RecordSink resumed;
      Handler handler;
      ASSERT_FALSE(Backup("file", resumed, &handler, flags)) << fail_at;
      // With a handler that answers retry, the records must be those of a backup without failures:
      // nothing missing and nothing twice.
      ASSERT_EQ(resumed.records, whole.records) << fail_at;

      RecordSink broken;
      const Common::Error error = Backup("file", broken, nullptr, flags);
      // Without a handler the same failure ends the backup, unless it lay in skipped data. Then
      // nobody was asked in the first run either.
      const bool is_skipped = !error;  // the failure lay in data that was left out
      ASSERT_EQ(is_skipped, handler.questions.empty()) << fail_at;
    }
  }

  calls_.read = [&](platform::File&) { return std::make_unique<FailingReader>(data, ~0ull); };
  RecordSink whole;
  int parts = 0;
  // Refuses nothing and only counts how often the sink is asked, which gives the next loop its
  // range.
  whole.fail = [&](uint64_t) { return ++parts, false; };
  ASSERT_FALSE(Backup("file", whole));
  for (int failing = 0; failing < parts; ++failing) {
    RecordSink sink;
    Handler handler;
    // The count goes on across retries, so one call fails and the repeated one passes.
    sink.fail = [&, part = 0](uint64_t) mutable { return part++ == failing; };
    const Common::Error error = Backup("file", sink, &handler);
    // A failure either leads to a question and is overcome by the retry, or ends the backup
    // without one. An error after a question, or neither of the two, would be wrong.
    EXPECT_EQ(static_cast<bool>(error), handler.questions.empty()) << failing;
    EXPECT_TRUE(error || sink.records == whole.records) << failing;
  }
}

TEST_F(BackupTest, TellsThatTheFileChangedBetweenTwoAttempts) {
  const fs::path path = folder_.Write("file", {1, 2, 3});
  struct ChangingHandler : Handler {
    fs::path path;
    answer on_error(const Common::Error& error, std::u16string_view name) override {
      // The time changes while the question is open. The retry that follows must notice this, as
      // its bytes might belong to another version of the file.
      const timespec times[] = {{1, 0}, {1, 0}};
      utimensat(AT_FDCWD, path.c_str(), times, 0);
      return Handler::on_error(error, name);
    }
  } handler;
  handler.path = path;
  const Bytes data(10, 0);
  calls_.read = [&](platform::File&) { return std::make_unique<FailingReader>(data, 5); };
  RecordSink sink;
  EXPECT_EQ(Backup("file", sink, &handler).Code(), file_errors::kFileChanged.code);
  // The change is reported at once and not offered for another retry.
  EXPECT_EQ(handler.questions.size(), 1u);
}

TEST_F(BackupTest, FollowsTheHandler) {
  folder_.Write("file", Bytes(1000, 1));
  RecordSink sink;
  Handler handler;
  ASSERT_FALSE(Backup("file", sink, &handler));
  uint64_t total = 0;
  for (const auto& record : sink.records) total += record.bytes.size();
  // Progress counts the bytes of all records, not only those of the content.
  EXPECT_EQ(handler.total, total);

  handler = {};
  handler.cancel_after = 100;
  EXPECT_EQ(Backup("file", sink, &handler).Code(), file_errors::kCanceled.code);
  // Cancelling is the user's own wish, so no question follows.
  EXPECT_TRUE(handler.questions.empty());

  handler = {};
  handler.next_answer = backup_handler::answer::skip;
  // Skipping makes the backup of a missing file a success, and giving up makes it a cancellation.
  // Without a handler the caller gets the reason itself.
  EXPECT_FALSE(Backup("missing", sink, &handler));
  handler.next_answer = backup_handler::answer::give_up;
  EXPECT_EQ(Backup("missing", sink, &handler).Code(), file_errors::kCanceled.code);
  EXPECT_EQ(Backup("missing", sink).Code(), file_errors::kNotFound.code);
}

TEST_F(BackupTest, AsksAgainForTheLastRecordAlone) {
  folder_.Write("file", Bytes(1000, 1));
  RecordSink whole, sink;
  Handler handler;
  ASSERT_FALSE(Backup("file", whole));
  sink.refused = Kind::times;
  ASSERT_FALSE(Backup("file", sink, &handler));
  // One question and unchanged records: the refused record is made again, and those before it are
  // not sent a second time.
  EXPECT_EQ(handler.questions, std::vector{file_errors::kDeviceBusy.code});
  EXPECT_EQ(sink.records, whole.records);
}

TEST_F(BackupTest, ARestoreCutShortIsNeverASuccess) {
  folder_.Write("file", Bytes(100, 5));
  WriteSparse("sparse");
  for (const char* name : {"file", "sparse"}) {
    RecordSink sink;
    ASSERT_FALSE(Backup(name, sink));
    size_t total = 0;
    for (const auto& record : sink.records) total += record.bytes.size();
    // The first 200 bytes are tried one by one, which covers all of the small file's content.
    // Longer steps after that keep the number of restores low for the sparse file.
    for (size_t at = 0; at < total; at += at < 200 ? 1 : 9973) {
      ASSERT_TRUE(Restore("copy", sink.records, nullptr, 0, at)) << at;
    }
    // The failed restores leave nothing behind that stands in the way of a complete one.
    ASSERT_FALSE(Restore("copy", sink.records));
    EXPECT_EQ(folder_.Read("copy"), folder_.Read(name));
  }

  // A record that ends too early without telling so.
  RecordSink sink;
  ASSERT_FALSE(Backup("file", sink));
  for (auto& record : sink.records) {
    const Bytes whole = record.bytes;
    // Each record in turn is cut to every length from 1 byte up to one less than its own, and is
    // whole again before the next try.
    for (size_t size = 1; size < whole.size(); ++size) {
      record.bytes.resize(size);
      ASSERT_TRUE(Restore("copy", sink.records)) << size;
      record.bytes = whole;
    }
  }

  // No records at all count as success and make no file. Records that begin with something other
  // than the attributes are damaged, and these make no file either.
  EXPECT_FALSE(Restore("new", BackupRecords({})));
  EXPECT_EQ(Restore("new", BackupRecords({{Kind::times, Bytes(16)}})).Code(),
            file_errors::kFileCorrupted.code);
  EXPECT_FALSE(fs::exists(folder_.path() / "new"));
}

TEST_F(BackupTest, ARestoreTellsThatItsTargetFailed) {
  struct FailingWriter : platform::BackupWriter {
    std::unique_ptr<platform::BackupWriter> writer;
    uint64_t left;
    bool Write(const void* buffer, uint32_t count, uint64_t& done) override {
      done = 0;
      // Set before the check, so the caller finds this reason when no space is left and the real
      // writer is not called.
      platform::SetLastError(platform::ERROR_DISK_FULL);
      // The last write that still fits is cut short and succeeds: with 5 left and 20 wanted it
      // takes 5, and the next call fails.
      if (left == 0 || !writer->Write(buffer, std::min<uint64_t>(count, left), done)) return false;
      left -= done;
      return true;
    }
    bool Finish() override { return writer->Finish(); }
  };
  folder_.Write("file", Bytes(100, 5));
  RecordSink sink;
  ASSERT_FALSE(Backup("file", sink));
  // The content has 100 bytes, yet a space of 119 must still be too small, so what is written
  // around the content counts too.
  for (uint64_t space = 0; space < 120; ++space) {
    calls_.write = [&](std::unique_ptr<platform::BackupWriter> writer) {
      auto failing = std::make_unique<FailingWriter>();
      failing->writer = std::move(writer);
      failing->left = space;
      return failing;
    };
    const Common::Error error = Restore("copy", sink.records);
    // The outer error says that the restore failed, the inner one why.
    ASSERT_EQ(error.Code(), file_errors::kRecoverFailed.code) << space;
    ASSERT_EQ(error.Suberror().Code(), file_errors::kDiskFull.code) << space;
  }
}

TEST_F(BackupTest, RefusesDamagedBackupData) {
  using platform::BackupStream;
  const auto header = [](BackupStream id, uint64_t size, uint32_t name_size = 0) {
    return platform::BackupStreamId{.id = id, .size = size, .name_size = name_size}.ToBytes();
  };
  const auto with = [](Bytes bytes, const Bytes& more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
    return bytes;
  };
  // Target of 2 bytes at 0xfffe in a link's data; a link to nowhere; data of no link.
  const Bytes outside = {12, 0, 0, 0xa0, 12, 0, 0, 0, 0xfe, 0xff, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  const Bytes empty = {12, 0, 0, 0xa0, 12, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  const Bytes foreign = {19, 0, 0, 0x80, 12, 0, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 65, 0};
  // The first five are wrong in their framing: shorter than a header, a sparse block without room
  // for its 8-byte offset, sizes that overflow or are far too large with their names, and link
  // data beyond any sensible length. The last four have whole frames with bad content.
  const struct {
    Bytes data;
    bool copies;  // a backup does not look into links
  } cases[] = {
      {Bytes(7, 1), false},
      {header(BackupStream::sparse_block, 7), false},
      {header(BackupStream::data, ~uint64_t{0}, 100), false},
      {header(BackupStream::data, 1ull << 62, ~0u), false},
      {header(BackupStream::reparse_data, 100'000'000), false},
      {with(header(BackupStream::reparse_data, outside.size()), outside), true},
      {with(header(BackupStream::reparse_data, empty.size()), empty), true},
      {with(header(BackupStream::reparse_data, foreign.size()), foreign), true},
      {with(header(BackupStream::sparse_block, 8), Bytes(8, 0xff)), true},
  };
  folder_.Write("file", {});
  for (const auto& c : cases) {
    calls_.read = [&](platform::File&) { return std::make_unique<FailingReader>(c.data, ~0ull); };
    RecordSink sink;
    EXPECT_EQ(!Backup("file", sink), c.copies);
    // Restoring has to act on the content, so it refuses all cases, also those that a backup
    // passes on unread.
    EXPECT_TRUE(Restore("copy", {{Kind::attributes, {0, 0, 0, 0}}, {Kind::backup_data, c.data}}));
  }
}

// --- Permissions ---------------------------------------------------------------------------------

// Beside an access list, a mode's bits for the group are the most that anybody gets.
TEST_F(BackupTest, WithoutItsAccessListAFileGivesItsGroupNoMore) {
  // The owner and the user 1234 may do all, the owning group may only read, others nothing.
  const Bytes list = {2, 0,   0,   0,   1,   0,   7,  0, 255, 255, 255, 255, 2,   0,  7,
                      0, 210, 4,   0,   0,   4,   0,  4, 0,   255, 255, 255, 255, 16, 0,
                      7, 0,   255, 255, 255, 255, 32, 0, 0,   0,   255, 255, 255, 255};
  const auto mode = [&](const char* name) {
    struct stat info;
    EXPECT_EQ(stat((folder_.path() / name).c_str(), &info), 0);
    return info.st_mode & 07777;
  };

  // The name takes 24 bytes with its closing zero, and the list 44: 4 in front and 8 for each of
  // five entries.
  Bytes named_data = {24, 0, static_cast<uint8_t>(list.size()), 0, 0, 0, 0, 0, 0, 0};
  // The length is given because the view would otherwise end before the closing zero.
  constexpr std::string_view kName("system.posix_acl_access\0", 24);
  named_data.insert(named_data.end(), kName.begin(), kName.end());
  named_data.insert(named_data.end(), list.begin(), list.end());
  ASSERT_FALSE(Restore("from_volume", {{Kind::attributes, {0, 0, 0, 0}},
                                       {Kind::posix_attributes, OwnFile(0770)},
                                       {Kind::named_data, named_data}}));
  // The 7 for the group in 0770 is the mask of the list, not what the owning group may do. Its own
  // entry has 4, so without the list the mode has to be 0740; 0770 would let the group write.
  EXPECT_EQ(mode("from_volume"), 0740u);

  const fs::path file = folder_.Write("file", {1});
  if (setxattr(file.c_str(), "system.posix_acl_access", list.data(), list.size(), 0) != 0) {
    GTEST_SKIP() << "this file system has no access lists";
  }
  // Setting the list has put its mask in the place of the group's bits.
  EXPECT_EQ(mode("file"), 0770u);
  RecordSink sink;
  ASSERT_FALSE(Backup("file", sink));
  ASSERT_FALSE(Restore("copy", sink.records));
  EXPECT_EQ(mode("copy"), 0740u);
}

TEST_F(BackupTest, NobodyElseReadsAPrivateFileWhileItIsRestored) {
  struct Watcher : Handler {
    fs::path path;
    mode_t seen = 0;  // while there was content
    void progress(uint64_t) override {
      struct stat info;
      // Collects the bits of all modes the file had while it held content, so even a short opening
      // to others stays visible.
      if (stat(path.c_str(), &info) == 0 && info.st_size > 0) seen |= info.st_mode & 07777;
    }
  };
  const BackupRecords open_file = {{Kind::attributes, {0, 0, 0, 0}},
                                   {Kind::plain_data, Bytes(1000, 1)}};
  BackupRecords private_file = open_file;  // some systems tell the permissions last
  private_file.push_back({Kind::posix_attributes, OwnFile(0640)});
  folder_.Write("like_any_other", {});
  const auto mode_of = [](const fs::path& path) {
    return static_cast<mode_t>(fs::status(path).permissions());
  };
  // Depends on the mask of the process that runs the tests, so it is taken from a file made here.
  const mode_t usual = mode_of(folder_.path() / "like_any_other");
  for (const auto& [records, mode] : {std::pair(private_file, mode_t{0640}), {open_file, usual}}) {
    Watcher watcher;
    watcher.path = folder_.path() / "file";
    std::vector<int> opened_by_others;  // as soon as they may
    calls_.opened = [&] {
      if (!fs::exists(watcher.path) || !(mode_of(watcher.path) & 0044)) return;
      // A handle opened now would go on working after the mode is tightened. It is kept to see
      // later whether content arrives behind it.
      opened_by_others.push_back(open(watcher.path.c_str(), O_RDONLY));
    };
    ASSERT_FALSE(Restore("file", records, &watcher));
    EXPECT_EQ(watcher.seen & 0077, 0u);
    // Makes sure that the watcher saw the file with content at all; otherwise the check above
    // would prove nothing.
    EXPECT_NE(watcher.seen, 0u);
    EXPECT_EQ(mode_of(watcher.path), mode);
    for (const int file : opened_by_others) {
      char byte;
      // Whoever could open the file must find it empty, so the content may not go into a file that
      // others were able to open.
      EXPECT_EQ(read(file, &byte, 1), 0);
      close(file);
    }
    // The second round has to begin without a file, like the first.
    fs::remove(watcher.path);
  }
}

// --- What stands in the way ----------------------------------------------------------------------

TEST_F(BackupTest, NeverWritesThroughALinkOrOverAnotherKindOfEntry) {
  folder_.Write("file", {1, 2});
  folder_.Write("other", {9});
  folder_.Write("folder/inner", {3});
  fs::create_symlink("other", folder_.path() / "link");
  RecordSink file, folder;
  ASSERT_FALSE(Backup("file", file));
  ASSERT_FALSE(Backup("folder", folder));

  // Without the flag to follow, the link gives way to a new file and its target keeps its content.
  EXPECT_FALSE(Restore("link", file.records));
  EXPECT_EQ(folder_.Read("other"), Bytes{9});
  EXPECT_EQ(folder_.Read("link"), (Bytes{1, 2}));
  EXPECT_FALSE(fs::is_symlink(folder_.path() / "link"));

  // A folder is not replaced by a file, nor a file by a folder, and what the folder holds stays.
  EXPECT_TRUE(FindErrorCode(Restore("folder", file.records), file_errors::kAlreadyExists));
  EXPECT_TRUE(FindErrorCode(Restore("file", folder.records), file_errors::kAlreadyExists));
  EXPECT_EQ(folder_.Read("folder/inner"), Bytes{3});

  // A file in use is left alone, which is right when it holds the same already.
  auto reader =
      platform::CreateFileW(Path("other"), platform::GENERIC_READ, platform::FILE_SHARE_ALL,
                            platform::Disposition::kOpenExisting, 0);
  EXPECT_TRUE(FindErrorCode(Restore("other", file.records), file_errors::kLockFailed));
  EXPECT_EQ(folder_.Read("other"), Bytes{9});
  RecordSink same;
  ASSERT_FALSE(Backup("other", same));
  EXPECT_FALSE(Restore("other", same.records, nullptr, RestoreRequest::kNoSecurity));
}

// Links of Windows to volumes, network places and other drives, and what is no link at all.
TEST_F(BackupTest, WhatCannotBeALinkHereRemovesNothing) {
  constexpr uint8_t kMountPoint = 0x03, kSymbolicLink = 0x0c, kOther = 0x1a;  // the tags' last byte
  // Builds link data with the target as its only name, at offset 0. Its size must fit into one
  // byte, so a target may have up to 127 units.
  const auto link_to = [](uint8_t tag, std::u16string_view target) {
    const auto size = static_cast<uint8_t>(2 * target.size());
    Bytes reparse = {tag, 0, 0, 0xa0, 12, 0, 0, 0, 0, 0, size, 0, 0, 0, 0, 0};
    // Symbolic links have 4 more bytes for flags in front of the names; mount points have none.
    if (tag != kMountPoint) reparse.insert(reparse.end(), 4, 0);
    for (char16_t unit : target) reparse.push_back(unit & 0xff), reparse.push_back(unit >> 8);
    Bytes data;
    Append(data, platform::BackupStream::security, u"", 100);
    Append(data, platform::BackupStream::reparse_data, u"", reparse.size());
    // Append has made room with counting bytes, and the link data now goes over them. This must
    // happen before the next stream, while they are still the end of the data.
    std::ranges::copy_backward(reparse, data.end());
    Append(data, platform::BackupStream::data, u"", 0);
    return data;
  };
  folder_.Write("file", {1, 2});
  fs::create_symlink("nowhere", folder_.path() / "link");
  fs::create_directory(folder_.path() / "folder");
  fs::create_directory_symlink("folder", folder_.path() / "folder_link");
  const auto before = StateOf(folder_.path());
  // A link to a file, a link to a folder, and attributes that mention no link.
  const Bytes attributes[] = {{0, 4, 0, 0}, {0x10, 4, 0, 0}, {0, 0, 0, 0}};  // some tell of no link
  for (const Bytes& data :
       {link_to(kMountPoint, u"\\??\\Volume{12345678-0000-0000-0000-000000000000}\\"),
        link_to(kSymbolicLink, u"\\??\\UNC\\server\\share"),
        link_to(kSymbolicLink, u"\\??\\D:\\data"), link_to(kOther, u"\\??\\C:\\data")}) {
    for (const Bytes& kind : attributes) {
      for (const char* name : {"file", "link", "folder", "folder_link", "new"}) {
        const BackupRecords records = {{Kind::attributes, kind}, {Kind::backup_data, data}};
        EXPECT_TRUE(Restore(name, records)) << name;
        EXPECT_TRUE(Restore(name, records, nullptr, RestoreRequest::kFollowLinks)) << name;
        // The refusal has to come before anything is removed or made, so "new" must not appear
        // either.
        EXPECT_EQ(StateOf(folder_.path()), before) << name;
      }
    }
  }

  // A second name for the same file shows later that the link took the place of the name and did
  // not touch the content.
  fs::create_hard_link(folder_.path() / "file", folder_.path() / "other_name");
  // The drive C: stands for the root here. The second target is 12 units long with a closing zero,
  // which must not become part of the link.
  const std::pair<Bytes, const char*> links[] = {
      {link_to(kMountPoint, u"\\??\\C:"), "/"},
      {link_to(kSymbolicLink, std::u16string_view(u"\\??\\C:\\data\0", 12)), "/data"}};
  for (const auto& [data, target] : links) {
    for (const char* name : {"file", "link", "new"}) {
      ASSERT_FALSE(Restore(name, {{Kind::attributes, attributes[0]}, {Kind::backup_data, data}}));
      EXPECT_EQ(fs::read_symlink(folder_.path() / name), target);
    }
  }
  EXPECT_EQ(folder_.Read("other_name"), (Bytes{1, 2}));
}

TEST_F(BackupTest, AsksAboutWhatFilesHereCannotHold) {
  Bytes data;
  Append(data, platform::BackupStream::security, u"", 40);
  Append(data, platform::BackupStream::data, u"", 3);
  Append(data, platform::BackupStream::alternate_data, u":name:$DATA", 9);
  const BackupRecords records = {{Kind::attributes, {0x80, 0, 0, 0}}, {Kind::backup_data, data}};
  Handler handler;
  handler.next_answer = backup_handler::answer::skip;
  // Skipping drops the one stream that has no place here, while the 3 bytes of main content are
  // still restored. Without a handler the same records end in a cancellation.
  EXPECT_FALSE(Restore("file", records, &handler));
  EXPECT_EQ(handler.questions, std::vector{file_errors::kAlternateStreamNotSupported.code});
  EXPECT_EQ(folder_.Read("file").size(), 3u);
  EXPECT_EQ(Restore("file", records).Code(), file_errors::kCanceled.code);

  // A device of another system is not turned into an empty file.
  const Bytes device = {28, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0,
                        0,  0, 0, 0, 0, 0, 8, 0, 0, 0, 1, 0, 0, 0};
  EXPECT_TRUE(FindErrorCode(Restore("sda", BackupRecords({{Kind::attributes, {0, 0, 0, 0}},
                                                          {Kind::posix_attributes, device}})),
                            file_errors::kUnsupportedFileType));
}

TEST_F(BackupTest, AsksWhenTheOwnerCannotBeSet) {
  if (geteuid() != 0) GTEST_SKIP() << "only an administrator can become another user here";
  const fs::path path = folder_.Write("file", {1, 2});
  chmod(path.c_str(), 04755);
  // The other user must be able to make files here.
  chmod(folder_.path().c_str(), 0777);
  chmod(folder_.Write("of_another_user", {}).c_str(), 0666);
  RecordSink sink;
  ASSERT_FALSE(Backup("file", sink));
  // Only the effective user changes, so the process can go back to being root.
  ASSERT_EQ(seteuid(12345), 0);
  EXPECT_TRUE(
      FindErrorCode(Restore("of_another_user", sink.records), file_errors::kSecurityFailed));
  EXPECT_EQ(folder_.Read("of_another_user"), Bytes{});  // where others could have read it
  Handler handler;
  handler.next_answer = backup_handler::answer::skip;
  const Common::Error skipped = Restore("copy", sink.records, &handler);
  const Common::Error failed = Restore("other", sink.records);
  // The way back comes before the checks, so that one that ends the test does not leave the
  // process as the other user.
  ASSERT_EQ(seteuid(0), 0);
  EXPECT_FALSE(skipped);
  EXPECT_EQ(handler.questions, std::vector{file_errors::kSecurityFailed.code});
  // The mode was 04755. With another owner than the original, the program must not run as that
  // owner, so the set-user-ID bit is left out.
  EXPECT_EQ(fs::status(folder_.path() / "copy").permissions(), fs::perms(0755));
  EXPECT_TRUE(FindErrorCode(failed, file_errors::kSecurityFailed));
}

// A host that is an ordinary user, and what was there before.
TEST_F(BackupTest, WhatIsRefusedLeavesTheFileThatWasThere) {
  const bool is_root = geteuid() == 0;
  // As root the test takes on an ordinary user; otherwise the user who runs it is one already.
  const uid_t user = is_root ? 12345 : geteuid();
  const fs::path mine = folder_.Write("mine", {1, 2, 3}), theirs = folder_.Write("theirs", {4, 5});
  const fs::path read_only = folder_.Write("read_only", {6});
  chmod(mine.c_str(), 0644);
  chmod(theirs.c_str(), 0666);
  chmod(read_only.c_str(), 0444);
  if (is_root) {
    // The user owns two of the files, one of which is read-only. As root, the third stays root's
    // and is open for everybody to write, so different things stand in the way of each.
    for (const fs::path& file : {mine, read_only}) ASSERT_EQ(chown(file.c_str(), user, 99), 0);
  }

  folder_.Write("source/file", {7, 8, 9});
  fs::create_symlink("file", folder_.path() / "source/link");
  RecordSink file, link;
  // The backup leaves the owner out, so that of_another can put in one of its own.
  ASSERT_FALSE(Backup("source/file", file, nullptr, BackupRequest::kNoSecurity));
  ASSERT_FALSE(Backup("source/link", link, nullptr, BackupRequest::kNoSecurity));
  const auto of_another = [](BackupRecords records) {
    const PosixAttributes attributes{.user = 4321, .group = 99, .mode = 0644, .link_target = {}};
    // The attributes must remain the first record, so the owner goes in behind them.
    records.insert(records.begin() + 1, {Kind::posix_attributes, attributes.ToBytes()});
    return records;
  };
  Bytes security;
  Append(security, platform::BackupStream::security, u"", 40);
  const BackupRecords encrypted = {{Kind::attributes, {0, 0x40, 0, 0}},
                                   {Kind::backup_data, security},
                                   {Kind::encrypted_data, Bytes(100, 1)}};
  chmod(folder_.path().c_str(), 0555);  // no link can be made here
  // Taken after the change of mode, as the folder's own mode is part of the state.
  const auto before = StateOf(folder_.path());
  for (const BackupRecords& records : {of_another(file.records), link.records, encrypted}) {
    for (const char* name : {"mine", "theirs", "read_only"}) {
      ASSERT_EQ(seteuid(user), 0);
      const Common::Error error = Restore(name, records);
      if (is_root) {
        ASSERT_EQ(seteuid(0), 0);
      }
      EXPECT_TRUE(error) << name;
      EXPECT_EQ(StateOf(folder_.path()), before) << name;
    }
  }
  // Without this an ordinary user could not remove the entries of the folder again.
  chmod(folder_.path().c_str(), 0755);
}

// Like an administrator in a container, who may write to anybody's files.
TEST_F(BackupTest, WhoMayNotGiveFilesAwayIsAskedBeforeTheOldContentGoes) {
  if (geteuid() != 0) GTEST_SKIP() << "only an administrator can write to anybody's files";
  folder_.Write("source", {7, 8, 9});
  const fs::path old = folder_.Write("old", {1, 2, 3});
  ASSERT_EQ(chown(old.c_str(), 12345, 99), 0);
  RecordSink sink;
  ASSERT_FALSE(Backup("source", sink));
  const auto before = StateOf(folder_.path());

  __user_cap_header_struct header{.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
  // This version of the interface spreads the capabilities over two structures of 32 bits each, so
  // the call fills both.
  __user_cap_data_struct all[2], fewer[2];
  ASSERT_EQ(syscall(SYS_capget, &header, all), 0);
  std::copy(std::begin(all), std::end(all), fewer);
  // Only the effective set loses the right. It stays permitted, so the process can take it back
  // after the restore.
  fewer[0].effective &= ~(1u << CAP_CHOWN);
  rlimit handles;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &handles), 0);
  // A copy gets the lowest free number, which tells where the next handle will be.
  const int next = dup(0);
  close(next);
  // Also where none is left to find out with.
  for (const rlim_t most : {handles.rlim_cur, static_cast<rlim_t>(next) + 2}) {
    const rlimit limit{.rlim_cur = most, .rlim_max = handles.rlim_max};
    ASSERT_EQ(syscall(SYS_capset, &header, fewer), 0);
    // The hard limit stays as it was, so the old soft limit can be set again.
    setrlimit(RLIMIT_NOFILE, &limit);
    const Common::Error error = Restore("old", sink.records);
    setrlimit(RLIMIT_NOFILE, &handles);
    ASSERT_EQ(syscall(SYS_capset, &header, all), 0);
    EXPECT_TRUE(FindErrorCode(error, file_errors::kSecurityFailed));
    EXPECT_EQ(StateOf(folder_.path()), before);
  }
}

// As on NTFS, where all files are root's, but take any owner from anybody.
TEST_F(BackupTest, AnOrdinaryUserRestoresTwiceWhereFilesHaveNoOwners) {
  fixtures::DiskImage image(8 << 20);
  // The image's folder is opened to others because the ordinary user has to reach the volume
  // mounted inside it.
  if (geteuid() != 0 ||
      !image.Run("chmod 755 . && mkntfs -F -Q $img && mkdir mounted && ntfs-3g $img mounted")) {
    GTEST_SKIP() << "nobody can mount a volume here";
  }
  const fs::path mounted = fs::path(image.path()).parent_path() / "mounted";
  folder_.Write("file", {1, 2, 3});
  fs::create_symlink("file", folder_.path() / "link");
  for (const char* name : {"file", "link"}) {
    // The checks up to the unmounting do not end the test, so the volume is not left mounted after
    // a failure.
    EXPECT_EQ(lchown((folder_.path() / name).c_str(), 4321, 99), 0);
    RecordSink sink;
    EXPECT_FALSE(Backup(name, sink));
    // The first time makes the entry, the second finds it there and has to replace it.
    for (const int time : {1, 2}) {
      EXPECT_EQ(seteuid(12345), 0);
      const Common::Error error = Restore(mounted / name, sink.records);
      EXPECT_EQ(seteuid(0), 0);
      EXPECT_FALSE(error) << name << ", time " << time;
    }
  }
  EXPECT_TRUE(image.Run("umount mounted")) << image.output();
}

TEST_F(BackupTest, WhoMayNotLetAProgramRunAsItsOwnerIsAskedBeforeTheOldContentGoes) {
  if (geteuid() != 0) GTEST_SKIP() << "only an administrator can make another's program";
  const fs::path program = folder_.Write("program", {1, 2, 3});
  chmod(folder_.path().c_str(), 0755);
  // The owner comes before the mode, as a change of owner takes away the bits that this test is
  // about.
  ASSERT_EQ(chown(program.c_str(), 12345, 99), 0);
  // The program runs as its owner in the first round and as its group in the second. Everybody may
  // write to it, so the user 4321 could replace its content but, not being the owner, could not
  // set the mode again.
  for (const mode_t mode : {04777, 02777}) {
    ASSERT_EQ(chmod(program.c_str(), mode), 0);
    RecordSink sink;
    ASSERT_FALSE(Backup("program", sink));
    const auto before = StateOf(folder_.path());
    ASSERT_EQ(seteuid(4321), 0);
    const Common::Error error = Restore("program", sink.records);
    ASSERT_EQ(seteuid(0), 0);
    EXPECT_TRUE(FindErrorCode(error, file_errors::kSecurityFailed));
    EXPECT_EQ(StateOf(folder_.path()), before);
  }
}

// The system takes that right away when an ordinary user writes to a program.
TEST_F(BackupTest, NewContentDoesNotRunAsTheOwnerOfTheOld) {
  const fs::path program = folder_.Write("program", {1, 2, 3});
  // As root, the folder stays root's: the owner of the program can make no new file here, so the
  // new content has to go into the old one.
  chmod(folder_.path().c_str(), 0755);
  const bool is_root = geteuid() == 0;
  if (is_root) {
    ASSERT_EQ(chown(program.c_str(), 12345, 99), 0);
  }
  // The second mode gives even the owner no right to write, and the restore still has to succeed.
  for (const mode_t mode : {04755, 04555}) {
    ASSERT_EQ(chmod(program.c_str(), mode), 0);
    if (is_root) {
      ASSERT_EQ(seteuid(12345), 0);
    }
    const Common::Error error =
        Restore("program", {{Kind::attributes, {0, 0, 0, 0}}, {Kind::plain_data, {4, 5}}});
    if (is_root) {
      ASSERT_EQ(seteuid(0), 0);
    }
    EXPECT_FALSE(error);
    EXPECT_EQ(folder_.Read("program"), (Bytes{4, 5}));
    // The records bring no permissions, so nothing in them asks for the bit, and content of
    // unknown origin must not inherit it.
    EXPECT_EQ(fs::status(program).permissions() & fs::perms::set_uid, fs::perms::none);
  }
}

TEST_F(BackupTest, ALinkThatCannotBeMadeLeavesTheOneThatWasThere) {
  // 5000 units of two bytes; Linux allows a link's target fewer than 4096 bytes.
  const size_t size = 2 * 5000;  // longer than any path here
  Bytes link = {12, 0, 0, 0xa0, 0, 0, 0, 0, 0, 0, size & 0xff, size >> 8, 0, 0, 0, 0, 1, 0, 0, 0};
  for (size_t i = 0; i < size; i += 2) link.insert(link.end(), {'x', 0});
  Bytes data =
      platform::BackupStreamId{.id = platform::BackupStream::reparse_data, .size = link.size()}
          .ToBytes();
  data.insert(data.end(), link.begin(), link.end());
  fs::create_symlink("old", folder_.path() / "link");
  EXPECT_TRUE(Restore("link", {{Kind::attributes, {0, 4, 0, 0}}, {Kind::backup_data, data}}));
  // The old link is still there, so it may not be removed before the new one has been made.
  EXPECT_EQ(fs::read_symlink(folder_.path() / "link"), "old");
}

// --- Files that the system encrypted -------------------------------------------------------------

class RawFile : public platform::EncryptedFile {
 public:
  explicit RawFile(Bytes& bytes) : bytes_(bytes) {}

  uint32_t Read(const Export& take) override {
    // Hands out pieces of two bytes, so a record has to be put together from several. The number
    // of bytes must be even.
    for (size_t i = 0; i < bytes_.size(); i += 2) {
      // Anything but 0 from the callback stops the export and becomes its result.
      if (const uint32_t stop = take(std::span(bytes_).subspan(i, 2))) return stop;
    }
    return 0;
  }
  uint32_t Write(const Import& give) override {
    for (;;) {
      uint8_t piece[3];
      // Goes in with the room there is and comes back with the bytes that were given; 0 means the
      // end.
      uint32_t length = sizeof(piece);
      if (const uint32_t stop = give(piece, length)) return stop;
      if (length == 0) return 0;
      bytes_.insert(bytes_.end(), piece, piece + length);
    }
  }

 private:
  // Refers to the test's own bytes, which can still be looked at after the opened file is gone.
  Bytes& bytes_;
};

// What stands before the content may be longer than what a restore looks into first.
TEST_F(BackupTest, RestoresTheContentOfEncryptedFilesWhereverItStands) {
  Bytes data;
  Append(data, platform::BackupStream::security, u"", 300000);
  Append(data, platform::BackupStream::data, u"", 3);
  // The attributes say encrypted, but the content comes as ordinary backup data and is restored as
  // such.
  EXPECT_FALSE(Restore("file", {{Kind::attributes, {0, 0x40, 0, 0}}, {Kind::backup_data, data}}));
  EXPECT_EQ(folder_.Read("file").size(), 3u);
}

TEST_F(BackupTest, CarriesEncryptedFilesInTheirRawForm) {
  const fs::path path = folder_.Write("file", {7, 8, 9});
  // The file on disk is plain; only what the calls tell makes it an encrypted one.
  calls_.more_attributes = platform::FILE_ATTRIBUTE_ENCRYPTED;
  Bytes raw = {1, 2, 3, 4};
  const auto kinds = [](const RecordSink& sink) {
    std::vector<Kind> result;
    for (const auto& record : sink.records) result.push_back(record.kind);
    return result;
  };

  calls_.encrypted = std::make_unique<RawFile>(raw);
  RecordSink sink;
  ASSERT_FALSE(Backup("file", sink, nullptr, BackupRequest::kNoSecurity));
  EXPECT_EQ(kinds(sink), (std::vector{Kind::attributes, Kind::encrypted_data, Kind::times}));
  EXPECT_EQ(sink.records[1].bytes, raw);

  Bytes restored;
  calls_.encrypted = std::make_unique<RawFile>(restored);
  ASSERT_FALSE(Restore("file", sink.records));
  EXPECT_EQ(restored, raw);
  EXPECT_EQ(calls_.encrypted_flags, platform::BackupCalls::CREATE_FOR_IMPORT);
  // The import went into `restored`, so the file on disk keeps what it had.
  EXPECT_EQ(folder_.Read("file"), (Bytes{7, 8, 9}));

  for (uint32_t part : {1, 2}) {  // the record fails; then there is no such file
    RecordSink full;
    full.fail = [&, parts = 0u](uint64_t) mutable { return parts++ == part; };
    // In the second round no raw file is set, so the open reaches the system and fails before the
    // sink gets its third part.
    if (part == 1) calls_.encrypted = std::make_unique<RawFile>(raw);
    const Common::Error error = Backup("file", full, nullptr, BackupRequest::kNoSecurity);
    EXPECT_EQ(error.Code(), file_errors::kBackupFailed.code);
    EXPECT_EQ(error.IntegerField("Hints"), 3u);
    EXPECT_EQ(error.Suberror().Code(),
              part == 1 ? file_errors::kDiskFull.code : file_errors::kOpenFailed.code);
  }

  // Its content is wanted, and only the plain way in is open.
  calls_.refused_flags = platform::FILE_FLAG_BACKUP_SEMANTICS;
  RecordSink plain;
  ASSERT_FALSE(
      Backup("file", plain, nullptr, BackupRequest::kNoSecurity | BackupRequest::kDecrypted));
  EXPECT_EQ(kinds(plain), (std::vector{Kind::attributes, Kind::plain_data, Kind::times}));
  // Removes the added attribute and the refusal, so the restore below meets the system as it is.
  calls_ = {};
  ASSERT_FALSE(Restore("copy", plain.records));
  EXPECT_EQ(folder_.Read("copy"), (Bytes{7, 8, 9}));
}

}  // namespace
