#include "file_access/watch/folder_watch.h"

#include "file_access/watch/folder_watcher.h"
#include "file_access/windows/win32_errors.h"

FolderWatch::~FolderWatch() {
  if (registration_ && owned_) FolderWatcher::Instance().End(*registration_);
}

Common::Error FolderWatch::Set(const std::u16string& path,
                               std::shared_ptr<i_dir::notification> receiver, OpenFolder open) {
  if (!receiver) {
    if (registration_) FolderWatcher::Instance().End(*registration_);
    registration_.reset();
    return {};
  }
  if (registration_ && FolderWatcher::Instance().SetReceiver(*registration_, receiver)) return {};
  registration_ = FolderWatcher::Instance().Start(path, std::move(receiver), std::move(open));
  owned_ = true;
  if (registration_) return {};
  return Win32ErrorToErrorV(Here(), "FindFirstChangeNotificationW", path, file_errors::kOpenFailed);
}

void FolderWatch::Rearm() {
  if (registration_) FolderWatcher::Instance().Rearm(*registration_);
}
