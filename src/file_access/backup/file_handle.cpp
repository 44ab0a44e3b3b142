/*
 * Opens an entry under a path fixed at construction and, if told so, deletes it again on closing.
 */
#include "file_access/backup/file_handle.h"

#include <utility>

#include "file_access/windows/win32_errors.h"

bool FileHandle::open(uint32_t access, uint32_t share, platform::Disposition disposition,
                      uint32_t flags) {
  close();
  handle_ = calls_.CreateFileW(path_, access, share, disposition, flags);
  if (handle_) return true;
  const bool opens = disposition == platform::Disposition::kOpenExisting;
  set_error(Win32ErrorToErrorV(Here(), "CreateFileW", path_,
                               opens ? file_errors::kOpenFailed : file_errors::kCreateFailed));
  return false;
}

void FileHandle::close() {
  handle_.reset();
  if (!std::exchange(removes_, false)) return;
  // Tries the entry as a folder, then as a file, since nothing here records which one it is.
  if (!platform::RemoveDirectoryW(path_)) platform::DeleteFileW(path_);
}
