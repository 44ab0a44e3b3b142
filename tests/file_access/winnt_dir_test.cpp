/*
 * Checks the folder object against real folders of the host: listing, opening, moving, linking,
 * comparing, volume data and control requests. Each fixture test gets a fresh temporary tree,
 * changes it from one side, standard library or folder object, and looks at it from the other.
 * Folders and iterators keep their own errors and return null or an iterator at its end, so a test
 * has to ask the right object. Expected errors are taken before the next step, as a kept one would
 * blur the result that follows.
 */
#include "file_access/windows/winnt_dir.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>

#include "file_access/join_path.h"
#include "kernel/errors/status.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace {

namespace fs = std::filesystem;

uint32_t TakeCode(file_object& object) { return object.take_error().Code(); }

// Makes a single read of at most 100 bytes, so it suits short contents only. A failed read gives
// whatever had arrived, possibly nothing.
std::string ReadAll(i_file& file) {
  std::string text(100, '\0');
  uint64_t done = 0;
  file.read(text.data(), text.size(), done);
  return text.substr(0, done);
}

// Gives a host path in the form that path() of a folder returns, with a backslash at its end, so
// that the two can be compared and names appended.
std::u16string FolderPath(const fs::path& path) {
  return JoinPath(u"", platform::PathFromLinux(path.native())).value();
}

// A temporary tree, looked at once through the standard library and once through the folder.
class WinntDir : public testing::Test {
 protected:
  WinntDir() {
    // mkdtemp replaces the six X in place, so the pattern has to be a string that can be written
    // to.
    std::string pattern = fs::temp_directory_path() / "folder_test_XXXXXX";
    root_ = mkdtemp(pattern.data());
    folder_ = std::make_unique<winnt_dir>(FolderPath(root_));
  }
  // Links are removed themselves and not followed, so the links and junctions that tests make lead
  // to no deletion elsewhere.
  ~WinntDir() override { fs::remove_all(root_); }

  // Replaces an existing file. The stream is a temporary and closes at the end of its statement,
  // so the content is there when the path is returned. The folder has to exist.
  fs::path Write(const fs::path& name, std::string_view content = "") {
    std::ofstream(root_ / name) << content;
    return root_ / name;
  }
  // A missing file reads as empty, so tests that a file is gone must ask fs::exists.
  std::string Read(const fs::path& name) {
    std::ifstream file(root_ / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // Takes ownership of the iterator. Null means that nothing was found, and the reason is then
  // kept in folder_.
  std::unique_ptr<i_dir::iterator> Find(std::u16string_view name) {
    return std::unique_ptr<i_dir::iterator>(folder_->find(name));
  }

  fs::path root_;
  std::unique_ptr<winnt_dir> folder_;
};

TEST_F(WinntDir, ListsAndOpensWhateverNamesAreThere) {
  // Names that differ only in case, hold characters with a meaning in Windows paths, end in a dot
  // or space, or are not valid UTF-8. Each file contains its own name, so the content tells which
  // file was really opened.
  const std::vector<std::string> names = {
      "plain.zar", ".hidden",  "Plain.ZAR",       "a:b*?\"<>|",  "dot at end.",
      "space ",    "\xc3\xbc", "\xff\xfe.",       "tab\tline\n", "~",
      "...",       "C:",       "\xf0\x9f\x92\xbe"};
  for (const std::string& name : names) Write(name, name);

  std::vector<std::string> contents;
  std::unique_ptr<i_dir::iterator> entry(folder_->begin());
  // The end of a listing is an error as well, kEndOfFile, so this one condition ends the loop.
  for (; !entry->has_error(); entry->next()) {
    const std::unique_ptr<ri_file> listed(folder_->open_file(entry.get(), true));
    ASSERT_TRUE(listed);
    contents.push_back(ReadAll(*listed));
    EXPECT_EQ(entry->size(), contents.back().size());

    const std::unique_ptr<file_identifier> identifier(entry->identifier());
    const std::unique_ptr<ri_file> identified(folder_->open_file(identifier.get(), true));
    ASSERT_TRUE(identified);
    EXPECT_EQ(ReadAll(*identified), contents.back());

    const auto found = Find(entry->name());
    ASSERT_TRUE(found);
    EXPECT_EQ(found->name(), entry->name());
    // The name must lead back to the same file: a search that ignored case could return Plain.ZAR
    // for plain.zar, and the id would show it.
    EXPECT_EQ(found->file_id(), entry->file_id());
  }
  EXPECT_THAT(contents, testing::UnorderedElementsAreArray(names));
}

TEST_F(WinntDir, ListsLongFoldersToTheirEnd) {
  std::set<std::u16string> expected;
  for (int i = 0; i < 3000; ++i) {
    const std::string name = "volume" + std::to_string(i);
    Write(name);
    expected.emplace(name.begin(), name.end());
  }
  // A multiset keeps a name that is listed twice, which a set would hide. Both containers are
  // sorted, so they can be compared in order.
  std::multiset<std::u16string> listed;
  const std::unique_ptr<i_dir::iterator> entry(folder_->begin());
  for (; !entry->has_error(); entry->next()) listed.emplace(entry->name());
  EXPECT_EQ(listed.size(), 3000);
  EXPECT_TRUE(std::ranges::equal(listed, expected));

  // The end stays the end, also for a caller that takes the error.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(TakeCode(*entry), file_errors::kEndOfFile.code);
    EXPECT_EQ(entry->name(), u"");
    entry->next();
  }
}

TEST_F(WinntDir, AnswersAnEmptyFolderWithAnIteratorAtItsEnd) {
  const std::unique_ptr<i_dir::iterator> entry(folder_->begin());
  // An empty folder still gives an iterator, and the end is noted there and not in the folder. A
  // missing folder gives null.
  ASSERT_TRUE(entry);
  EXPECT_FALSE(folder_->has_error());
  EXPECT_EQ(TakeCode(*entry), file_errors::kEndOfFile.code);
}

TEST_F(WinntDir, TellsWhatAnEntryIs) {
  const fs::path file = Write("file", std::string(5000, 'x'));
  fs::create_hard_link(file, root_ / "twin");
  fs::create_directory(root_ / "folder");
  fs::create_symlink("folder", root_ / "to_folder");
  fs::create_symlink(file, root_ / "to_file");
  fs::create_symlink("nowhere", root_ / "dangling");
  // A time before 1970 is negative when counted from there, so this checks that the sign survives
  // the conversion to milliseconds.
  const std::chrono::sys_time<std::chrono::seconds> landing(
      std::chrono::seconds(-14'182'940));  // 1969
  fs::last_write_time(file, fs::file_time_type::clock::from_sys(landing));

  const auto entry = Find(u"file");
  EXPECT_EQ(entry->size(), 5000);
  EXPECT_EQ(entry->link_count(), 2);
  EXPECT_TRUE(entry->owner_name().starts_with(u"S-1-"));
  EXPECT_EQ(entry->modified_time(), -14'182'940'000);
  // An entry that is no link has a view without data, which differs from a link with an empty
  // target.
  EXPECT_EQ(entry->link_target().data(), nullptr);
  // An iterator from find stands on one entry alone; it does not go on to the others in the
  // folder.
  entry->next();
  EXPECT_EQ(TakeCode(*entry), file_errors::kEndOfFile.code);

  // The target decides the kind of a link, and one that leads nowhere counts as a link to a file.
  // A relative target is given as it was stored.
  const struct {
    std::u16string name;
    object_kind kind;
    std::u16string target;
  } cases[] = {
      {u"file", object_kind::file, u""},
      {u"folder", object_kind::folder, u""},
      {u"to_folder", object_kind::folder_symlink, u"folder"},
      {u"to_file", object_kind::file_symlink, platform::PathFromLinux(file.native())},
      {u"dangling", object_kind::file_symlink, u"nowhere"},
  };
  for (const auto& c : cases) {
    const auto found = Find(c.name);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->kind(), c.kind);
    EXPECT_EQ(found->link_target(), c.target);
  }
}

TEST_F(WinntDir, ResolvesRelativeLinksFromTheFolderThatHoldsThem) {
  fs::create_directories(root_ / "a");
  fs::create_directories(root_ / "x");
  Write("x/archive.zar", "found");
  fs::create_directory_symlink("../x", root_ / "a/link");
  fs::create_symlink("../x/archive.zar", root_ / "a/file");

  const the_identifier file(u"file");
  const the_identifier archive(u"archive.zar");
  const struct {
    std::u16string folder;
    // The first case follows a link to a file, the second passes through a link to a folder, and
    // the third has no link. From a, "../x" is the x under the root, so all three must end there.
    const file_identifier* entry;
  } cases[] = {{u"a", &file}, {u"a\\link", &archive}, {u"x", &archive}};
  for (const auto& c : cases) {
    const std::unique_ptr<i_dir> start(folder_->open_dir(c.folder));
    const i_dir::place place = start->resolve(c.entry, 0);
    ASSERT_TRUE(place.folder && place.entry);
    EXPECT_EQ(*place.folder->path(), FolderPath(root_ / "x"));
    const std::unique_ptr<i_file> opened(place.folder->open_file(place.entry.get(), true));
    ASSERT_TRUE(opened);
    EXPECT_EQ(ReadAll(*opened), "found");
  }

  const std::unique_ptr<i_dir> link(folder_->open_dir(u"a\\link"));
  // Without an entry the folder itself is resolved, and the place has a folder but no entry.
  const i_dir::place self = link->resolve(nullptr, 0);
  EXPECT_EQ(*self.folder->path(), FolderPath(root_ / "x"));
  EXPECT_FALSE(self.entry);
}

TEST_F(WinntDir, RecordsWhyAFileDoesNotOpen) {
  Write("locked");
  fs::create_directory(root_ / "folder");
  // Opened without sharing and held to the end of the test, so that the case "locked" meets a
  // sharing violation.
  const std::unique_ptr<rio_file> owner(folder_->open_rw(u"locked", false));
  ASSERT_TRUE(owner);
  // Where status is 0 the host's result is not checked. A missing file and a missing folder on the
  // way to it differ: the first is kNotFound, the second kOpenFailed.
  const struct {
    std::u16string name;
    CodedMessage error;
    uint32_t status;
  } cases[] = {
      {u"missing", file_errors::kNotFound, platform::ERROR_FILE_NOT_FOUND},
      {u"missing\\file", file_errors::kOpenFailed, platform::ERROR_PATH_NOT_FOUND},
      {u"folder", file_errors::kAccessDenied, platform::ERROR_ACCESS_DENIED},
      {u"locked", file_errors::kLockFailed, platform::ERROR_SHARING_VIOLATION},
      {u"\\\\server\\share\\file", file_errors::kNetworkDisconnected, platform::ERROR_BAD_NETPATH},
      {u"locked:stream", file_errors::kAlternateStreamNotSupported, 0},
      {u"a*", file_errors::kOpenFailed, 0},
      {u"", file_errors::kOpenFailed, 0},
  };
  for (const auto& c : cases) {
    EXPECT_FALSE(std::unique_ptr<ri_file>(folder_->open_file(c.name, false)));
    const Common::Error error = folder_->take_error();
    EXPECT_EQ(error.Code(), c.error.code);
    if (c.status) {
      EXPECT_EQ(HostResult(error), c.status);
    }
  }

  // An identifier of another class of folders is refused, not misread.
  struct Foreign : file_identifier {
    file_identifier* clone() const override { return nullptr; }
  } foreign;
  // The casts give both list elements one type, which the loop needs. Null is refused with the
  // same error as a foreign identifier.
  for (const file_identifier* entry : {static_cast<const file_identifier*>(&foreign),
                                       static_cast<const file_identifier*>(nullptr)}) {
    EXPECT_FALSE(folder_->open_file(entry, true));
    EXPECT_EQ(TakeCode(*folder_), file_errors::kOpenFailed.code);
    EXPECT_FALSE(folder_->iterator_at(entry));
    EXPECT_EQ(TakeCode(*folder_), file_errors::kOpenFailed.code);
  }

  EXPECT_FALSE(Find(u"missing"));
  EXPECT_EQ(TakeCode(*folder_), file_errors::kNotFound.code);
  // find takes the name of an entry in this folder, so a path is an error of its own and not just
  // a name that was not found.
  EXPECT_FALSE(Find(u"folder\\x"));
  EXPECT_EQ(TakeCode(*folder_), file_errors::kOpenFailed.code);
  const std::unique_ptr<rio_dir> missing(folder_->open_dir(u"missing"));
  ASSERT_TRUE(missing);  // a folder object needs no folder
  EXPECT_FALSE(missing->begin());
  EXPECT_EQ(TakeCode(*missing), file_errors::kNotFound.code);
}

TEST_F(WinntDir, NeverLosesAFileThatIsInUseOrInTheWay) {
  Write("a", "first");
  Write("b", "second");
  // A move does not replace an existing file: it fails, and both contents stay.
  folder_->move(u"a", u"b");
  EXPECT_EQ(TakeCode(*folder_), file_errors::kAlreadyExists.code);
  EXPECT_EQ(Read("a") + Read("b"), "firstsecond");

  {
    // The open reader blocks deletion and also creation, which would otherwise empty the file. The
    // block ends its life, so that the move below can succeed.
    const std::unique_ptr<ri_file> reader(folder_->open_file(u"a", false));
    folder_->delete_file(u"a");
    EXPECT_EQ(TakeCode(*folder_), file_errors::kLockFailed.code);
    EXPECT_FALSE(folder_->create_file(u"a", false, nullptr));
    EXPECT_EQ(TakeCode(*folder_), file_errors::kLockFailed.code);
    EXPECT_EQ(Read("a"), "first");
  }

  folder_->move(u"a", u"c");
  folder_->delete_file(u"b");
  EXPECT_FALSE(folder_->has_error());
  EXPECT_EQ(Read("c"), "first");
  EXPECT_FALSE(fs::exists(root_ / "a") || fs::exists(root_ / "b"));
  folder_->delete_file(u"b");
  EXPECT_EQ(TakeCode(*folder_), file_errors::kNotFound.code);

  // The target name is refused because of the asterisk, although the host's file system would
  // accept it.
  folder_->move(u"c", u"a*");
  const Common::Error error = folder_->take_error();
  EXPECT_EQ(error.Code(), file_errors::kRenameFailed.code);
  EXPECT_EQ(HostResult(error), platform::ERROR_INVALID_NAME);
}

TEST_F(WinntDir, CreatesAndReplacesFiles) {
  Write("a", "a long older content");
  std::unique_ptr<rio_file> file(folder_->create_file(u"a", false, nullptr));
  ASSERT_TRUE(file);
  WriteExact(*file, "new", 3);
  // Closes the file before it is read from outside. The result is exactly "new", so the longer old
  // content was cut off and not just overwritten at its start.
  file.reset();
  EXPECT_EQ(Read("a"), "new");

  // Creating a file does not make the folders on the way to it.
  EXPECT_FALSE(folder_->create_file(u"missing\\a", false, nullptr));
  EXPECT_EQ(TakeCode(*folder_), file_errors::kCreateFailed.code);
}

TEST_F(WinntDir, MakesAndRemovesFoldersAndLinks) {
  folder_->create_dir(u"folder", nullptr);
  EXPECT_TRUE(fs::is_directory(root_ / "folder"));
  folder_->create_dir(u"folder", nullptr);
  EXPECT_EQ(TakeCode(*folder_), file_errors::kAlreadyExists.code);
  Write("folder/file", "kept");
  // A folder with content is not removed; the junctions below still find the file in it.
  folder_->remove_dir(u"folder");
  EXPECT_EQ(TakeCode(*folder_), file_errors::kDeleteFailed.code);

  // The new name comes first, then the existing file.
  folder_->hard_link(u"twin", u"folder\\file");
  EXPECT_FALSE(folder_->has_error());
  EXPECT_TRUE(fs::equivalent(root_ / "twin", root_ / "folder/file"));

  fs::create_directory(root_ / "empty");
  // A junction may take a free name or the place of an empty folder.
  for (std::u16string_view link : {u"new", u"empty"}) {
    folder_->create_junction(link, u"folder");
    EXPECT_FALSE(folder_->has_error());
    EXPECT_EQ(Read(fs::path(link) / "file"), "kept");
  }
  fs::create_directories(root_ / "full/content");
  // A folder with content and a file are both refused, and what they hold must remain.
  for (std::u16string_view taken : {u"full", u"twin"}) {
    folder_->create_junction(taken, u"full");
    EXPECT_EQ(TakeCode(*folder_), file_errors::kAlreadyExists.code);
  }
  EXPECT_TRUE(fs::exists(root_ / "full/content"));
  // An existing junction, unlike a real folder, is replaced: "new" led to "folder" and now shows
  // what is in "full".
  folder_->create_junction(u"new", u"full");
  EXPECT_FALSE(folder_->has_error());
  EXPECT_TRUE(fs::exists(root_ / "new/content"));

  folder_->delete_file(u"folder");
  EXPECT_EQ(TakeCode(*folder_), file_errors::kAccessDenied.code);
}

TEST_F(WinntDir, FindsItsWayBetweenFolders) {
  const std::u16string base = FolderPath(root_);
  std::u16string_view name = u"a/b\\archive.zar";
  // Both kinds of slash separate folders. The call cuts the folder part off the name it is given,
  // and the folders need not exist.
  const std::unique_ptr<rio_dir> parent(folder_->open_parent(name));
  EXPECT_EQ(*parent->path(), base + u"a\\b\\");
  EXPECT_EQ(name, u"archive.zar");
  // A name without a folder part stays as it is and gives the same folder.
  const std::unique_ptr<rio_dir> same(folder_->open_parent(name));
  EXPECT_EQ(*same->path(), base);
  EXPECT_EQ(name, u"archive.zar");

  const std::unique_ptr<winnt_dir> computer = winnt_dir::create_root();
  EXPECT_EQ(folder_->compare(same.get()), i_dir::relation::same);
  EXPECT_EQ(folder_->compare(parent.get()), i_dir::relation::other_is_below);
  // The relation is told in one direction only: a folder above this one counts as unrelated.
  EXPECT_EQ(parent->compare(folder_.get()), i_dir::relation::unrelated);
  EXPECT_EQ(computer->compare(folder_.get()), i_dir::relation::other_is_below);
  // Puts # in place of the last letter of the folder's name, which makes a neighbour with a path
  // of equal length. A long common beginning must not count as a relation.
  winnt_dir other_case(base.substr(0, base.size() - 2) + u"#\\");
  EXPECT_EQ(folder_->compare(&other_case), i_dir::relation::unrelated);

  const std::unique_ptr<rio_dir> temporary(folder_->open_special(object_kind::temporary));
  EXPECT_EQ(*temporary->path(), FolderPath(fs::temp_directory_path()));

  const auto order = [&](const char16_t* a, const char16_t* b) {
    const the_identifier first(a), second(b);
    return folder_->compare_names(&first, &second);
  };
  // By character code B comes before a, so this order compares letters without case first. Case
  // decides only between names that are otherwise equal.
  EXPECT_LT(order(u"a", u"B"), 0);
  EXPECT_GT(order(u"b", u"A"), 0);
  EXPECT_NE(order(u"a", u"A"), 0);  // two files here
  EXPECT_EQ(order(u"a", u"a"), 0);
}

TEST_F(WinntDir, StandsOnItselfAndOnDrives) {
  const std::unique_ptr<i_dir::iterator> self(folder_->self_iterator());
  ASSERT_TRUE(self);
  EXPECT_EQ(self->kind(), object_kind::folder);
  // The path ends in the name between two backslashes, hence the 2: for a name of 18 characters
  // the last 20 of the path are compared.
  EXPECT_EQ(u"\\" + std::u16string(self->name()) + u"\\",
            folder_->path()->substr(folder_->path()->size() - self->name().size() - 2));

  const std::unique_ptr<winnt_dir> computer = winnt_dir::create_root();
  const std::unique_ptr<i_dir::iterator> drive(computer->begin());
  ASSERT_TRUE(drive);
  EXPECT_EQ(drive->name(), u"C:");
  EXPECT_TRUE(IsFolderKind(drive->kind()));
  EXPECT_NE(drive->file_id(), 0);
  const std::unique_ptr<rio_dir> root(computer->open_dir(drive.get()));
  // The drive is listed as C: but its folder is C:\, as the backslash belongs to the path and not
  // to the name.
  EXPECT_EQ(*root->path(), u"C:\\");
  const std::unique_ptr<i_dir::iterator> root_self(root->self_iterator());
  EXPECT_EQ(root_self->name(), u"C:");
  drive->next();
  EXPECT_EQ(TakeCode(*drive), file_errors::kEndOfFile.code);
  EXPECT_FALSE(computer->find(u"Q:"));
  EXPECT_TRUE(computer->has_error());

  const std::unique_ptr<i_dir::iterator> top(computer->self_iterator());
  EXPECT_EQ(top->kind(), object_kind::computer);
  top->next();
  EXPECT_EQ(TakeCode(*top), file_errors::kEndOfFile.code);
}

TEST_F(WinntDir, DescribesItsVolume) {
  const fs::space_info expected = fs::space(root_);
  const i_dir::space space = folder_->free_space();
  // The total is fixed and can be compared exactly. Free space may change while the test runs, so
  // just its relations are checked; a file system may keep some of it back, which makes available
  // the smaller number.
  EXPECT_EQ(space.total, expected.capacity);
  EXPECT_GE(space.free, space.available);
  EXPECT_GT(space.free, 0);
  EXPECT_GE(folder_->sector_size(), 512);
  FileSystemNameRequest file_system;
  folder_->control(file_system);
  EXPECT_FALSE(folder_->has_error());
  EXPECT_NE(file_system.name, u"");

  const std::unique_ptr<winnt_dir> computer = winnt_dir::create_root();
  // The level above the drives belongs to no single volume, so it has no size to tell and reports
  // an error.
  EXPECT_EQ(computer->free_space().total, 0);
  EXPECT_EQ(TakeCode(*computer), file_errors::kReadFailed.code);
}

TEST_F(WinntDir, AnswersRequests) {
  const fs::path file = Write("file");
  SetEntryTimesRequest times;
  times.name = u"file";
  // The 123 milliseconds show that the time is not cut to whole seconds.
  times.modified = 1'000'000'000'123;
  folder_->control(times);
  EXPECT_FALSE(folder_->has_error());
  EXPECT_EQ(Find(u"file")->modified_time(), times.modified);

  EntrySecurityRequest security;
  Find(u"file")->control(security);
  SetEntrySecurityRequest restored;
  restored.name = u"file";
  // The request holds a view, so the bytes it is given must live until control returns.
  restored.security = security.security;
  folder_->control(restored);
  EXPECT_FALSE(folder_->has_error());
  const std::vector<uint8_t> unsupported = {1, 0, 0, 0, 99, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  restored.security = unsupported;
  folder_->control(restored);
  EXPECT_EQ(TakeCode(*folder_), file_errors::kNotSupported.code);
  // The first 4 bytes of the same data are too few to be read at all, which is damage and not a
  // lack of support.
  restored.security = restored.security.first(4);
  folder_->control(restored);
  EXPECT_EQ(TakeCode(*folder_), file_errors::kFileCorrupted.code);

  CredentialsRequest credentials;
  PendingRenameRequest rename;
  EncryptRequest encrypt;
  rename.name = encrypt.name = u"file";
  for (control_request* request :
       std::initializer_list<control_request*>{&credentials, &rename, &encrypt}) {
    folder_->control(*request);
    EXPECT_EQ(TakeCode(*folder_), file_errors::kNotSupported.code);
  }
  // The refused requests, a rename among them, must leave the file under its name.
  EXPECT_EQ(Find(u"file")->name(), u"file");
}

TEST_F(WinntDir, OpensFilesPastTheCache) {
  NocacheRequest request;
  folder_->control(request);
  ASSERT_TRUE(request.folder);
  EXPECT_FALSE(request.folder->open_nocache(u"file", nocache_dir::mode::create, false));
  EXPECT_EQ(TakeCode(*folder_), file_errors::kNotSupported.code);
  // Called for its effect: before the sector size has been asked for, opening fails with
  // kNotSupported. Errors of this object are kept in the folder it came from.
  request.folder->sector_size();
  // This mode does not create the file; the call after it, with mode::create, does.
  EXPECT_FALSE(request.folder->open_nocache(u"file", nocache_dir::mode::open_existing, false));
  EXPECT_EQ(TakeCode(*folder_), file_errors::kNotFound.code);
  EXPECT_TRUE(std::unique_ptr<rio_file>(
      request.folder->open_nocache(u"file", nocache_dir::mode::create, false)));
  EXPECT_TRUE(fs::exists(root_ / "file"));
}

// The answer is kept for the life of the process, so each case asks in one of its own.
TEST_F(WinntDir, KnowsTheCurrentFolderOfAnyLength) {
  fs::path deep = root_;
  // Three names of 200 characters each stay within the host's limit for one name, but together
  // they exceed the 260 characters of a classic Windows path.
  for (int i = 0; i < 3; ++i) deep /= std::string(200, 'd');
  fs::create_directories(deep);
  // The steps run in a child process, so the parent keeps its current folder. Leaving by exit
  // skips the fixture's destructor, so the tree stays for the parent.
  EXPECT_EXIT(
      {
        fs::current_path(deep);
        const auto current = OpenCurrentDirectory();
        exit(*current->path() == FolderPath(deep) && !current->has_error() ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
  // The child removes the folder it stands in, so no path can be found; the result is still an
  // object, but with an error, and it opens no relative name. A failed answer is not kept: back in
  // root_, the next call succeeds. The removal is real for the parent too, so this case has to
  // come last.
  EXPECT_EXIT(
      {
        fs::current_path(deep);
        fs::remove(deep);
        const auto nowhere = OpenCurrentDirectory();
        const bool failed = nowhere->has_error() && !nowhere->open_file(u"relative", true);
        fs::current_path(root_);
        exit(failed && *OpenCurrentDirectory()->path() == FolderPath(root_) ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}

}  // namespace
