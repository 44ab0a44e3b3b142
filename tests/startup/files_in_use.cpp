// Uses folders in every way that keeps something for later, and leaves a watch running for the
// unloading to end. Works in the current folder.
#include <condition_variable>
#include <mutex>

#include "file_access/control_requests.h"
#include "file_access/shell/win32_shell_dir.h"
#include "file_access/windows/winnt_dir.h"
#include "tests/fixtures/backup_records.h"

namespace {

// Passes the first change report to a waiting thread. The flag is never reset, so a report that
// comes before Wait is not lost.
class Receiver : public i_dir::notification {
 public:
  void notify(i_dir& changed) override {
    // Rearming comes first and outside the lock, so the watch is on again before the waiting
    // thread can go on.
    changed.rearm();
    const std::lock_guard lock(mutex_);
    reported_ = true;
    wake_.notify_all();
  }
  bool Wait() {
    std::unique_lock lock(mutex_);
    return wake_.wait_for(lock, std::chrono::seconds(10), [this] { return reported_; });
  }

 private:
  std::mutex mutex_;
  std::condition_variable wake_;
  bool reported_ = false;
};

// Backs up "file" into records in memory and restores them as "copy". The backup's error is taken
// before the restore starts, so each result belongs to its own request.
bool CopyThroughRecords(winnt_dir& folder) {
  fixtures::RecordSink sink;
  const the_identifier file(u"file");
  BackupRequest backup;
  backup.sink = &sink;
  backup.entry = &file;
  folder.control(backup);
  fixtures::RecordSource source(sink.records);
  RestoreRequest restore;
  restore.source = &source;
  restore.name = u"copy";
  const bool saved = !folder.take_error();
  folder.control(restore);
  return saved && !folder.take_error();
}

}  // namespace

// Gives 1 only if each step ends as expected, which for the journal request means an error. The
// folder is static, so it and its watch outlive the call and end with the library.
extern "C" int UseFiles() {
  static const std::unique_ptr<winnt_dir> folder = OpenCurrentDirectory();
  const auto receiver = std::make_shared<Receiver>();
  folder->set_notification(receiver);
  const bool watches = !folder->take_error();
  // The watch must be set before this, as the new file is the change that Wait expects within ten
  // seconds.
  delete folder->create_file(u"file", false, nullptr);
  const bool reported = receiver->Wait();
  const bool copied = CopyThroughRecords(*folder);
  folder->delete_file(u"file");
  folder->delete_file(u"copy");

  ChangeJournalRequest journal;
  folder->control(journal);
  const bool has_no_journal = static_cast<bool>(folder->take_error());
  const std::unique_ptr<win32_shell_dir> desktop = CreateShellRoot();
  const std::unique_ptr<i_dir> place(desktop->open_dir(*folder->path()));
  return watches && reported && copied && has_no_journal && place != nullptr;
}
