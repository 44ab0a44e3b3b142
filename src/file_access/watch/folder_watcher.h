// The one thread that waits for changes of all watched folders; folder_watch.h is its interface.
#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "file_access/watch/folder_watch.h"
#include "platform/folder_changes.h"

// One watched folder. The watcher's lock guards everything that changes.
class WatchRegistration {
 public:
  WatchRegistration(std::u16string path, FolderWatch::OpenFolder open)
      : path_(std::move(path)), open_(std::move(open)) {}

 private:
  friend class FolderWatcher;

  const std::u16string path_;
  const FolderWatch::OpenFolder open_;
  std::shared_ptr<i_dir::notification> receiver_;  // null once the watch has ended
  platform::FolderChanges::Id place_ = platform::FolderChanges::kNone;
  bool armed_ = true;
  bool changed_ = false;  // since the last report
};

class FolderWatcher {
 public:
  using Receiver = std::shared_ptr<i_dir::notification>;

  static FolderWatcher& Instance();
  ~FolderWatcher();

  // Null, with the last error set, when the folder cannot be watched.
  std::shared_ptr<WatchRegistration> Start(const std::u16string& path, Receiver receiver,
                                           FolderWatch::OpenFolder open);
  bool SetReceiver(WatchRegistration& watch, const Receiver& receiver);  // false: it has ended
  void Rearm(WatchRegistration& watch);
  void End(WatchRegistration& watch);

 private:
  bool StartThread();
  void Forget(const WatchRegistration& watch);
  void Run();
  void Mark(const std::vector<platform::FolderChanges::Id>& changed,
            const std::vector<platform::FolderChanges::Id>& gone);
  void ReportDue();

  // Outlives the watcher: folders that are released after it still ask whether their watch goes on.
  static constinit std::mutex mutex_;
  std::vector<std::shared_ptr<WatchRegistration>> watches_;
  std::unique_ptr<platform::FolderChanges> changes_;  // while the thread runs
  std::thread thread_;
};
