// Changes of real folders, reported through the folder objects that watch them.
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <filesystem>
#include <functional>
#include <mutex>
#include <thread>

#include "file_access/join_path.h"
#include "file_access/union/list_union_dir.h"
#include "file_access/windows/winnt_dir.h"
#include "platform/paths.h"
#include "tests/fixtures/temp_folder.h"

namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// winnt_dir is given paths that end in a backslash here, and the paths it reports are compared in
// that form, so the separator is added after the conversion.
std::u16string FolderPath(const fs::path& path) {
  return platform::PathFromLinux(path.native()) + u"\\";
}

// Counts the reports and does with each folder what the test says.
class Receiver : public i_dir::notification {
 public:
  // Without an action of its own a receiver leaves the folder unarmed after a report, and the test
  // decides when to rearm.
  explicit Receiver(std::function<void(i_dir&)> then = [](i_dir&) {}) : then_(std::move(then)) {}

  // The action runs first and outside mutex_, so it may take as long as it likes and call back
  // into the folder. Since the count rises only afterwards, a thread that WaitFor lets go on finds
  // the action for that report finished.
  void notify(i_dir& changed) override {
    then_(changed);
    const std::lock_guard lock(mutex_);
    path_ = *changed.path();
    ++count_;
    reported_.notify_all();
  }

  // `count` is the total since the receiver was made, not the number of further reports. After ten
  // seconds without reaching it the result is false, so a lost report fails the test instead of
  // hanging it.
  bool WaitFor(int count) {
    std::unique_lock lock(mutex_);
    return reported_.wait_for(lock, 10s, [&] { return count_ >= count; });
  }
  int count() {
    const std::lock_guard lock(mutex_);
    return count_;
  }
  std::u16string path() {
    const std::lock_guard lock(mutex_);
    return path_;
  }

 private:
  const std::function<void(i_dir&)> then_;
  std::mutex mutex_;
  std::condition_variable reported_;
  int count_ = 0;
  std::u16string path_;
};

class FolderWatchTest : public testing::Test {
 protected:
  void Touch(const fs::path& name) { folder_.Write(name, {1}); }

  // Every change made so far has been looked at once another watch reports a later one.
  void Settle() {
    // A folder and receiver of its own keep this from using up the arming of watched_ or raising
    // the count under test. A failed assertion leaves only this function; the calling test goes
    // on.
    const fixtures::TempFolder other;
    winnt_dir watched(FolderPath(other.path()));
    const auto receiver = std::make_shared<Receiver>();
    watched.set_notification(receiver);
    other.Write("x", {1});
    ASSERT_TRUE(receiver->WaitFor(1));
  }

  // Must stay before watched_, which is built from its path and has to be destroyed before the
  // folder is deleted.
  const fixtures::TempFolder folder_;
  winnt_dir watched_{FolderPath(folder_.path())};
};

// An arming is used up by its first report: "b" is written while the folder is unarmed, so the
// count stays 1 until rearm, which then brings it to 2.
TEST_F(FolderWatchTest, ReportsOneChangeForEachArming) {
  const auto receiver = std::make_shared<Receiver>();
  watched_.set_notification(receiver);
  ASSERT_FALSE(watched_.has_error());
  Settle();
  EXPECT_EQ(receiver->count(), 0);

  Touch("a");
  ASSERT_TRUE(receiver->WaitFor(1));
  EXPECT_EQ(receiver->path(), *watched_.path());
  Touch("b");
  Settle();
  EXPECT_EQ(receiver->count(), 1);
  watched_.rearm();  // what happened meanwhile is reported now
  ASSERT_TRUE(receiver->WaitFor(2));
  watched_.rearm();
  fs::remove(folder_.path() / "a");
  ASSERT_TRUE(receiver->WaitFor(3));

  // Lets reports still under way arrive before the receiver is taken off, so that the final count
  // of 3 is exact.
  Settle();
  watched_.set_notification(nullptr);
  Touch("c");
  Settle();
  EXPECT_EQ(receiver->count(), 3);
  // Only the test's own pointer is left, which shows that the folder has dropped its reference.
  EXPECT_EQ(receiver.use_count(), 1);
}

// The receiver changes the watch from inside its own notification. On its first call `first` just
// rearms, on its second it puts `next` in its place and arms that, and `next` ends the watch on
// its only call.
TEST_F(FolderWatchTest, LetsTheReceiverGoOnEndOrHandOver) {
  const auto next =
      std::make_shared<Receiver>([](i_dir& changed) { changed.set_notification(nullptr); });
  const auto first = std::make_shared<Receiver>([&, calls = 0](i_dir& changed) mutable {
    if (++calls == 2) changed.set_notification(next);
    changed.rearm();
  });
  watched_.set_notification(first);
  Touch("a");
  ASSERT_TRUE(first->WaitFor(1));
  while (first->count() < 2) Touch("b"), std::this_thread::sleep_for(1ms);
  while (next->count() < 1) Touch("c"), std::this_thread::sleep_for(1ms);
  // Rearming a watch that has ended must not bring it back, so "d" reaches neither receiver.
  watched_.rearm();
  Touch("d");
  Settle();
  EXPECT_EQ(first->count(), 2);
  EXPECT_EQ(next->count(), 1);

  watched_.set_notification(first);  // a watch that has ended can start again
  Touch("e");
  EXPECT_TRUE(first->WaitFor(3));
}

// Removing the watched folder counts as a change. The folder made afterwards has the same path but
// is a new one, so rearm has to find it by path before "inner/a" can be reported.
TEST_F(FolderWatchTest, TellsThatTheFolderWentAndFindsItAgain) {
  const fs::path inner = folder_.path() / "inner";
  fs::create_directory(inner);
  winnt_dir watched(FolderPath(inner));
  const auto receiver = std::make_shared<Receiver>();
  watched.set_notification(receiver);
  fs::remove(inner);
  ASSERT_TRUE(receiver->WaitFor(1));
  Settle();
  fs::create_directory(inner);
  watched.rearm();
  Touch("inner/a");
  EXPECT_TRUE(receiver->WaitFor(2));
}

// The error is taken after set_notification, so the last check shows that rearm and the removal of
// the receiver add none of their own, even though no watch ever began.
TEST_F(FolderWatchTest, RefusesWhatCannotBeWatched) {
  const struct {
    std::u16string path;
    CodedMessage error;
  } cases[] = {{u"", file_errors::kOpenFailed},
               {FolderPath(folder_.path() / "missing"), file_errors::kNotFound},
               {u"\\\\server\\share\\", file_errors::kNetworkDisconnected}};
  for (const auto& c : cases) {
    winnt_dir folder(c.path);
    folder.set_notification(std::make_shared<Receiver>());
    EXPECT_EQ(folder.take_error().Code(), c.error.code);
    folder.rearm();
    folder.set_notification(nullptr);
    EXPECT_FALSE(folder.has_error());
  }
}

TEST_F(FolderWatchTest, AUnionReportsTheChangesOfItsMembers) {
  fs::create_directory(folder_.path() / "a");
  fs::create_directory(folder_.path() / "b");
  const auto open = [&](const char* name) {
    return std::make_unique<winnt_dir>(FolderPath(folder_.path() / name));
  };
  auto members = std::make_shared<dir_list>();
  members->push_back(open("a"));
  members->push_back(open("b"));
  auto both = std::make_unique<list_union_dir>(members);

  // Atomic because the receiver writes it during a notification while the test reads it.
  std::atomic<i_dir::relation> relation = i_dir::relation::unrelated;
  const auto receiver = std::make_shared<Receiver>([&](i_dir& changed) {
    // A second union of the same members compares as the same only if `changed` is the union
    // itself; a single member folder would show that the report was passed on unwrapped.
    list_union_dir same(members);
    relation = changed.compare(&same);
    changed.rearm();
  });
  both->set_notification(receiver);
  ASSERT_FALSE(both->has_error());
  Touch("b/x");
  ASSERT_TRUE(receiver->WaitFor(1));
  EXPECT_EQ(relation, i_dir::relation::same);
  Settle();
  // The receiver rearms each time, so one write may give several reports. The count is therefore
  // read after things have settled, not assumed to be 1.
  const int before = receiver->count();
  Touch("a/x");
  ASSERT_TRUE(receiver->WaitFor(before + 1));

  // `members` still holds the folders, so it is the end of the union, not of the folders, that has
  // to stop the reports.
  both.reset();
  Settle();
  const int last = receiver->count();
  Touch("a/y");
  Settle();
  EXPECT_EQ(receiver->count(), last);

  // One member that cannot be watched is enough for the union to report an error, here that of the
  // missing folder.
  members->push_back(open("missing"));
  list_union_dir broken(members);
  broken.set_notification(receiver);
  EXPECT_EQ(broken.take_error().Code(), file_errors::kNotFound.code);
}

// Three threads each make and drop 100 watches of one folder while a writer keeps changing it, all
// with one receiver that rearms during its notifications.
TEST_F(FolderWatchTest, BearsFoldersThatComeAndGoOnOtherThreads) {
  std::atomic<bool> stops = false;
  std::thread writer([&] {
    // The names repeat after ten files, so the folder stays small however long the writer runs.
    for (int i = 0; !stops; ++i) Touch("file" + std::to_string(i % 10));
  });
  const auto receiver = std::make_shared<Receiver>([](i_dir& changed) { changed.rearm(); });
  std::vector<std::thread> users;
  for (int i = 0; i < 3; ++i) {
    users.emplace_back([&] {
      for (int round = 0; round < 100; ++round) {
        winnt_dir folder(*watched_.path());
        folder.set_notification(receiver);
        folder.rearm();
        // Odd rounds end the watch explicitly; even rounds leave that to the destructor, possibly
        // in the middle of a report.
        if (round % 2) folder.set_notification(nullptr);
      }
    });
  }
  for (std::thread& user : users) user.join();
  watched_.set_notification(receiver);
  // Counted from now, since the threads have already raised the count. This must not be an ASSERT:
  // returning here would destroy `writer` unjoined, which ends the program.
  EXPECT_TRUE(receiver->WaitFor(receiver->count() + 3));
  stops = true;
  writer.join();
}

}  // namespace
