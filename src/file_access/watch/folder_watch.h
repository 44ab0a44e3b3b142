// Tells the receivers of folder notifications that a folder on disk changed.
//
// A folder object keeps a FolderWatch and hands its own notification requests to it:
//
//   void set_notification(std::shared_ptr<notification> receiver) override {
//     set_error(watch_.Set(path_, std::move(receiver), OpenAgain));
//   }
//   void rearm() override { watch_.Rearm(); }
//
// One thread, which runs as long as anything is watched, calls every receiver. The receiver gets a
// new object for the changed folder that shares the watch: it can rearm it, or give it another
// receiver or none. No lock is held meanwhile, so a call may still be under way when the watch has
// ended.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "file_access/folders.h"

class WatchRegistration;

class FolderWatch {
 public:
  // Makes the object that a receiver is given; null when the folder cannot be opened.
  using OpenFolder = std::function<std::unique_ptr<i_dir>(FolderWatch)>;

  FolderWatch() = default;
  // Another folder object's part in the same watch, which does not end with this object.
  explicit FolderWatch(std::shared_ptr<WatchRegistration> shared)
      : registration_(std::move(shared)) {}
  FolderWatch(FolderWatch&& other) noexcept = default;
  FolderWatch& operator=(FolderWatch&&) = delete;
  ~FolderWatch();

  // Starts the watch, replaces its receiver or, for a null one, ends it for all who share it.
  Common::Error Set(const std::u16string& path, std::shared_ptr<i_dir::notification> receiver,
                    OpenFolder open);

  // The next change is reported, also one that happened since the last report.
  void Rearm();

 private:
  std::shared_ptr<WatchRegistration> registration_;
  bool owned_ = false;
};
