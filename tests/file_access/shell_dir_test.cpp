// Real folders, seen through the tree that begins at the user's desktop.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <filesystem>
#include <mutex>

#include "file_access/control_requests.h"
#include "file_access/shell/win32_shell_dir.h"
#include "file_access/windows/winnt_dir.h"
#include "platform/paths.h"
#include "tests/fixtures/temp_folder.h"

namespace {

namespace fs = std::filesystem;
using testing::UnorderedElementsAre;

uint32_t TakeCode(file_object& object) { return object.take_error().Code(); }

// Gives each test a temporary home folder, so that the user's places found through the environment
// lie in it and not in the real home.
class ShellDirTest : public testing::Test {
 protected:
  // desktop_ is already made when this body runs, still under the old environment. The tests work
  // because the places are looked up when they are asked for, not when the root is created.
  ShellDirTest() {
    for (const char* name :
         {"HOME", "XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_DESKTOP_DIR", "XDG_DOCUMENTS_DIR"}) {
      const char* value = getenv(name);
      // The value is copied before unsetenv, after which the pointer from getenv may no longer be
      // used.
      if (value) environment_.emplace_back(name, value);
      unsetenv(name);
    }
    setenv("HOME", home_.path().c_str(), 1);
  }
  ~ShellDirTest() override {
    // HOME is removed first, so that it stays unset if it was not set before the test.
    unsetenv("HOME");
    for (const auto& [name, value] : environment_) setenv(name.c_str(), value.c_str(), 1);
  }

  // Without a name the result ends in a backslash, as appending an empty path adds a separator.
  // With a name it does not, so expected folder paths add one.
  std::u16string Path(const fs::path& name = {}) const {
    return platform::PathFromLinux((home_.path() / name).native());
  }

  static std::unique_ptr<i_dir> Open(i_dir& from, std::u16string_view name) {
    return std::unique_ptr<i_dir>(from.open_dir(name));
  }

  // The end of a listing arrives as the error kEndOfFile. Any other error, or no iterator at all,
  // fails the test, so a listing cut short is not taken for a complete one.
  static std::vector<std::u16string> Names(i_dir& folder) {
    std::vector<std::u16string> names;
    std::unique_ptr<i_dir::iterator> entry(folder.begin());
    for (; entry && !entry->has_error(); entry->next()) names.emplace_back(entry->name());
    EXPECT_TRUE(entry && TakeCode(*entry) == file_errors::kEndOfFile.code);
    return names;
  }

  const fixtures::TempFolder home_;
  std::vector<std::pair<std::string, std::string>> environment_;
  const std::unique_ptr<win32_shell_dir> desktop_ = CreateShellRoot();
};

TEST_F(ShellDirTest, LeadsFromTheDesktopToRealFolders) {
  home_.Write("folder/inner/file", {1});
  EXPECT_EQ(Names(*desktop_), std::vector{std::u16string(platform::kComputerName)});
  // The desktop shows the documents folder only once it exists, so the same root object now lists
  // two entries.
  fs::create_directory(home_.path() / "Documents");
  EXPECT_EQ(Names(*desktop_).size(), 2u);
  EXPECT_EQ(*desktop_->path(), u"");

  std::unique_ptr<i_dir::iterator> entry(desktop_->begin());
  EXPECT_EQ(entry->kind(), object_kind::computer);
  EXPECT_EQ(entry->display_name(), u"Computer");
  std::unique_ptr<i_dir> folder(desktop_->open_dir(entry.get()));
  EXPECT_EQ(Names(*folder), std::vector{std::u16string(u"C:")});
  EXPECT_EQ(*folder->path(), u"");

  // Down to the home folder, entry by entry.
  const std::u16string home = Path();
  // Takes one part of the path per round: for "C:\tmp\x\" the starts are 0, 3 and 7, and 9 ends
  // the loop. This needs the closing backslash; without it find would return npos, and adding 1
  // would start again at 0.
  for (size_t at = 0; at < home.size(); at = home.find(u'\\', at) + 1) {
    entry.reset(folder->find(home.substr(at, home.find(u'\\', at) - at)));
    ASSERT_TRUE(entry);
    // The kinds are ordered, so this accepts a drive as well as a plain folder.
    EXPECT_GE(entry->kind(), object_kind::folder);
    const std::unique_ptr<file_identifier> id(entry->identifier());
    // The new folder is opened before reset deletes the old one, which is still needed for the
    // call.
    folder.reset(folder->open_dir(id.get()));
    ASSERT_TRUE(folder);
  }
  EXPECT_EQ(*folder->path(), home);
  EXPECT_THAT(Names(*folder), UnorderedElementsAre(u"folder", u"Documents"));

  const auto inner = Open(*folder, u"folder\\inner");
  EXPECT_EQ(*inner->path(), Path("folder/inner") + u"\\");
  EXPECT_EQ(*Open(*inner, u"..")->path(), Path("folder") + u"\\");
  // The comparison has a direction: it tells when the other folder lies below, but the reverse
  // question gives only `unrelated`.
  EXPECT_EQ(folder->compare(inner.get()), i_dir::relation::other_is_below);
  EXPECT_EQ(inner->compare(folder.get()), i_dir::relation::unrelated);
  EXPECT_EQ(inner->compare(Open(*inner, u".").get()), i_dir::relation::same);
  EXPECT_EQ(folder->compare(Open(*inner, u"..\\..").get()), i_dir::relation::same);
  // The desktop is the top of the tree, and ".." from there stays where it is.
  EXPECT_EQ(desktop_->compare(Open(*desktop_, u"..").get()), i_dir::relation::same);
  EXPECT_EQ(desktop_->compare(inner.get()), i_dir::relation::other_is_below);

  // Files are the business of the same folder on disk.
  EXPECT_FALSE(inner->open_file(u"file", true));
  EXPECT_EQ(TakeCode(*inner), file_errors::kNotSupported.code);
  const std::unique_ptr<i_dir> on_disk(inner->reopen());
  EXPECT_TRUE(std::unique_ptr<i_file>(on_disk->open_file(u"file", true)));
  // The total size is compared, because the free part may change between the two calls.
  EXPECT_EQ(inner->free_space().total, on_disk->free_space().total);
}

TEST_F(ShellDirTest, DescribesEntries) {
  home_.Write("file", std::vector<uint8_t>(5000));
  home_.Write("folder/inner/x", {});
  fs::create_symlink("folder/inner/x", home_.path() / "link");
  // The target does not exist, which tests an entry that can be listed but not followed.
  fs::create_symlink("nowhere", home_.path() / "broken");
  const auto home = Open(*desktop_, Path());
  const auto find = [&](std::u16string_view name) {
    return std::unique_ptr<i_dir::iterator>(home->find(name));
  };
  const auto file = find(u"file");
  EXPECT_EQ(file->size(), 5000u);
  EXPECT_EQ(file->kind(), object_kind::file);
  EXPECT_EQ(file->level(), 0u);
  const std::unique_ptr<i_dir> on_disk(home->reopen());
  EXPECT_EQ(file->modified_time(),
            std::unique_ptr<i_dir::iterator>(on_disk->find(u"file"))->modified_time());
  // An entry found by name stands alone and has no successor, unlike one from begin().
  file->next();
  EXPECT_EQ(TakeCode(*file), file_errors::kNotSupported.code);
  // The level tells how much lies below: 0 for a file, 1 for a folder without subfolders, 2 for
  // one that has some. "inner" holds only a file and so gets 1.
  EXPECT_EQ(find(u"folder")->level(), 2u);
  EXPECT_EQ(find(u"folder\\inner")->level(), 1u);
  EXPECT_EQ(find(u"link")->kind(), object_kind::shortcut);
  EXPECT_EQ(std::unique_ptr<i_dir::iterator>(home->self_iterator())->kind(), object_kind::folder);

  // resolve returns a folder and an entry in it; joined, they give the path reached. A link leads
  // to its target, while a broken link and an ordinary file lead to themselves.
  const auto resolve = [&](std::u16string_view name) {
    const std::unique_ptr<file_identifier> id(find(name)->identifier());
    const i_dir::place place = home->resolve(id.get(), 0);
    const std::unique_ptr<i_dir::iterator> entry(place.folder->iterator_at(place.entry.get()));
    return *place.folder->path() + std::u16string(entry->name());
  };
  EXPECT_EQ(resolve(u"link"), Path("folder/inner/x"));
  EXPECT_EQ(resolve(u"broken"), Path("broken"));
  EXPECT_EQ(resolve(u"file"), Path("file"));

  // An entry's list leads back to it from any folder.
  const std::unique_ptr<file_identifier> id(file->identifier());
  // The list describes the way from the desktop, not from the home folder, which is why desktop_
  // can find the entry again.
  const platform::ItemIdList list = dynamic_cast<win32_shell_dir&>(*home).item_id_list(id.get());
  const i_dir::place place = desktop_->parse_display_name(list);
  EXPECT_EQ(*place.folder->path(), Path());
  EXPECT_EQ(std::unique_ptr<i_dir::iterator>(place.folder->iterator_at(place.entry.get()))->name(),
            u"file");
  // A damaged list gives a place without a folder, and the error is left on the object that was
  // asked.
  EXPECT_FALSE(desktop_->parse_display_name({1, 0}).folder);
  EXPECT_EQ(TakeCode(*desktop_), file_errors::kOpenFailed.code);

  // So does an identifier made from one, in the desktop.
  auto& shell_home = dynamic_cast<win32_shell_dir&>(*home);
  platform::ItemIdList item;
  ASSERT_TRUE(shell_home.shell_folder()->ParseDisplayName(u"file", item));
  // The flag says where the list starts: false goes with the item parsed inside the home folder,
  // true with the list that begins at the desktop. Both identifiers must then work from the
  // desktop.
  for (const auto& made :
       {shell_home.make_identifier(item, false), desktop_->make_identifier(list, true)}) {
    const std::unique_ptr<i_dir::iterator> entry(desktop_->iterator_at(made.get()));
    EXPECT_EQ(entry->name(), u"file");
  }
  EXPECT_FALSE(shell_home.make_identifier({1, 0}, true));
  EXPECT_EQ(TakeCode(*home), file_errors::kOpenFailed.code);
}

TEST_F(ShellDirTest, TellsWhatDoesNotOpen) {
  home_.Write("file", {});
  const auto home = Open(*desktop_, Path());
  // A missing name, a name below a missing folder and a drive that does not exist must fail alike,
  // for opening as well as for finding.
  for (std::u16string_view name : {u"missing", u"missing\\x", u"Q:\\"}) {
    EXPECT_FALSE(Open(*home, name));
    EXPECT_TRUE(home->has_error());
    EXPECT_FALSE(home->find(name));
    EXPECT_TRUE(home->has_error());
  }
  EXPECT_FALSE(Open(*home, u"file"));
  EXPECT_TRUE(home->has_error());

  // The identifier is made while the file exists and used after its removal, so iterator_at has to
  // look at the disk again instead of relying on what was stored.
  const std::unique_ptr<i_dir::iterator> entry(home->find(u"file"));
  const std::unique_ptr<file_identifier> id(entry->identifier());
  fs::remove(home_.path() / "file");
  EXPECT_FALSE(home->iterator_at(id.get()));
  EXPECT_EQ(TakeCode(*home), file_errors::kNotFound.code);

  // Bytes that are no items.
  const std::vector<uint8_t> blobs[] = {{}, {0}, {1, 0}, {9, 0, 0, 0}, {4, 0, 65, 0}, {0, 0, 0}};
  for (const std::vector<uint8_t>& blob : blobs) {
    const the_identifier damaged(u"file", blob);
    EXPECT_FALSE(home->open_dir(&damaged));
    EXPECT_EQ(TakeCode(*home), file_errors::kOpenFailed.code);
  }
}

TEST_F(ShellDirTest, KnowsTheUsersPlaces) {
  fs::create_directory(home_.path() / "Documents");
  // "none" stands for a folder that did not open, because an empty path is a real result: the
  // computer has one.
  const auto special = [&](i_dir& from, object_kind kind) {
    const std::unique_ptr<i_dir> folder(from.open_special(kind));
    return folder ? *folder->path() : u"none";
  };
  EXPECT_EQ(special(*desktop_, object_kind::computer), u"");
  EXPECT_EQ(special(*desktop_, object_kind::documents), Path("Documents") + u"\\");
  EXPECT_EQ(special(*desktop_, object_kind::desktop), u"none");
  EXPECT_EQ(special(*desktop_, object_kind::network), u"none");
  EXPECT_EQ(special(*desktop_, object_kind::network_server), u"none");
  // One check after three refusals, so this is the error that the last of them left.
  EXPECT_EQ(TakeCode(*desktop_), file_errors::kNotSupported.code);

  // A folder on disk can open the user's places too, wherever it lies itself.
  winnt_dir on_disk(u"C:\\");
  EXPECT_EQ(special(on_disk, object_kind::roaming_application_data), Path(".config") + u"\\");
  // The test never made this folder, so opening the place has created it.
  EXPECT_TRUE(fs::is_directory(home_.path() / ".config"));
  // With neither HOME nor the XDG variables there is nothing to derive the place from, and opening
  // must fail with an error.
  unsetenv("HOME");
  EXPECT_EQ(special(on_disk, object_kind::local_application_data), u"none");
  EXPECT_TRUE(on_disk.has_error());
}

TEST_F(ShellDirTest, ReportsChanges) {
  struct Receiver : i_dir::notification {
    std::mutex mutex;
    std::condition_variable reported;
    std::vector<std::u16string> paths;
    void notify(i_dir& changed) override {
      // The receiver must be given the shell folder it was set on, not a folder on disk that does
      // the watching for it.
      EXPECT_TRUE(dynamic_cast<win32_shell_dir*>(&changed));
      const std::lock_guard lock(mutex);
      paths.push_back(*changed.path());
      reported.notify_all();
    }
  };
  const auto receiver = std::make_shared<Receiver>();
  const auto home = Open(*desktop_, Path());
  home->set_notification(receiver);
  EXPECT_FALSE(home->has_error());
  home_.Write("file", {});
  // Taken only after the write, so the report may already be there. wait_for checks the condition
  // before it sleeps, and an early report is not missed.
  std::unique_lock lock(receiver->mutex);
  ASSERT_TRUE(receiver->reported.wait_for(lock, std::chrono::seconds(10),
                                          [&] { return !receiver->paths.empty(); }));
  // Exactly one path, as the receiver does not rearm.
  EXPECT_EQ(receiver->paths, std::vector{Path()});

  // The desktop has an empty path and so no folder on disk that could be watched.
  desktop_->set_notification(receiver);
  EXPECT_EQ(TakeCode(*desktop_), file_errors::kOpenFailed.code);
}

}  // namespace
