#include "file_access/watch/folder_watcher.h"

#include <algorithm>
#include <new>
#include <system_error>

#include "platform/last_error.h"

using platform::FolderChanges;

constinit std::mutex FolderWatcher::mutex_;

FolderWatcher& FolderWatcher::Instance() {
  static FolderWatcher instance;
  return instance;
}

FolderWatcher::~FolderWatcher() {
  std::vector<Receiver> released;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& watch : watches_) released.push_back(std::move(watch->receiver_));
    watches_.clear();
    if (changes_) changes_->Wake();
  }
  if (thread_.joinable()) thread_.join();
}

bool FolderWatcher::StartThread() {
  if (changes_) return true;
  if (thread_.joinable()) thread_.join();  // it has let go of everything
  changes_ = FolderChanges::Create();
  if (!changes_) return false;
  try {
    thread_ = std::thread([this] { Run(); });
    return true;
  } catch (const std::system_error&) {
    changes_.reset();
    platform::SetLastError(platform::ERROR_NOT_ENOUGH_MEMORY);
    return false;
  }
}

std::shared_ptr<WatchRegistration> FolderWatcher::Start(const std::u16string& path,
                                                        Receiver receiver,
                                                        FolderWatch::OpenFolder open) {
  auto watch = std::make_shared<WatchRegistration>(path, std::move(open));
  watch->receiver_ = std::move(receiver);
  const std::lock_guard lock(mutex_);
  if (!StartThread()) return nullptr;
  watches_.push_back(watch);
  watch->place_ = changes_->Add(path);
  if (watch->place_ != FolderChanges::kNone) return watch;
  Forget(*watch);
  return nullptr;
}

bool FolderWatcher::SetReceiver(WatchRegistration& watch, const Receiver& receiver) {
  Receiver replaced = receiver;  // released when the lock is, for its destructor may come back here
  const std::lock_guard lock(mutex_);
  if (!watch.receiver_) return false;
  std::swap(watch.receiver_, replaced);
  return true;
}

void FolderWatcher::Rearm(WatchRegistration& watch) {
  const std::lock_guard lock(mutex_);
  if (!watch.receiver_) return;
  watch.armed_ = true;
  // A folder that was deleted may have been made again.
  if (watch.place_ == FolderChanges::kNone) watch.place_ = changes_->Add(watch.path_);
  if (watch.changed_) changes_->Wake();
}

void FolderWatcher::End(WatchRegistration& watch) {
  Receiver released;
  const std::lock_guard lock(mutex_);
  released.swap(watch.receiver_);
  if (!released) return;
  changes_->Remove(watch.place_);
  Forget(watch);
}

void FolderWatcher::Forget(const WatchRegistration& watch) {
  std::erase_if(watches_, [&](const auto& each) { return each.get() == &watch; });
  if (watches_.empty()) changes_->Wake();  // the thread ends then
}

void FolderWatcher::Run() {
  std::vector<FolderChanges::Id> changed, gone;
  for (;;) {
    try {
      changes_->Wait(changed, gone);
    } catch (const std::bad_alloc&) {
      changed.assign(1, FolderChanges::kAll);
    }
    {
      const std::lock_guard lock(mutex_);
      if (watches_.empty()) return changes_.reset();
      Mark(changed, gone);
    }
    ReportDue();
  }
}

void FolderWatcher::Mark(const std::vector<FolderChanges::Id>& changed,
                         const std::vector<FolderChanges::Id>& gone) {
  const auto contains = [](const auto& ids, FolderChanges::Id id) {
    return std::find(ids.begin(), ids.end(), id) != ids.end();
  };
  const bool any = contains(changed, FolderChanges::kAll);
  for (const auto& watch : watches_) {
    if (any || contains(changed, watch->place_)) watch->changed_ = true;
    if (contains(gone, watch->place_)) {
      changes_->Remove(watch->place_);
      watch->place_ = FolderChanges::kNone;
    }
  }
}

void FolderWatcher::ReportDue() {
  for (;;) {
    std::shared_ptr<WatchRegistration> watch;
    Receiver receiver;
    {
      const std::lock_guard lock(mutex_);
      const auto due = std::find_if(watches_.begin(), watches_.end(), [](const auto& each) {
        return each->armed_ && each->changed_;
      });
      if (due == watches_.end()) return;
      watch = *due;
      watch->armed_ = watch->changed_ = false;
      receiver = watch->receiver_;
    }
    try {
      if (const auto folder = watch->open_(FolderWatch(watch))) receiver->notify(*folder);
    } catch (...) {
      // Nobody above this thread could take it, and the other folders are still to be watched.
    }
  }
}
