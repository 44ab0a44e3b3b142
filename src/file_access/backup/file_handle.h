// A file that a backup or restore opens by its path, with the reason kept when that fails.
#pragma once

#include <string>

#include "file_access/file_object.h"
#include "platform/backup_calls.h"

class FileHandle : public file_object {
 public:
  FileHandle(platform::BackupCalls& calls, std::u16string path)
      : calls_(calls), path_(std::move(path)) {}
  ~FileHandle() override { close(); }

  // Closes what was open before.
  bool open(uint32_t access, uint32_t share, platform::Disposition disposition, uint32_t flags);
  void close();

  // Lets close() delete the entry, once: for one that is not complete yet.
  void set_remove_on_close(bool remove) { removes_ = remove; }

  explicit operator bool() const { return handle_ != nullptr; }
  platform::File& operator*() const { return *handle_; }

 private:
  platform::BackupCalls& calls_;
  const std::u16string path_;
  platform::FileHandle handle_;
  bool removes_ = false;
};
