#include "platform/backup_calls.h"

#include <sys/stat.h>
#include <unistd.h>

#include "platform/internal/failure.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {

bool BackupCalls::GetFileAttributesExW(std::u16string_view path, DirectoryEntry& entry) {
  return QueryEntry(path, entry);
}

FileHandle BackupCalls::CreateFileW(std::u16string_view path, uint32_t access, uint32_t share,
                                    Disposition disposition, uint32_t flags) {
  return platform::CreateFileW(path, access, share, disposition, flags);
}

std::unique_ptr<EncryptedFile> BackupCalls::OpenEncryptedFileRawW(std::u16string_view, uint32_t) {
  Fail(ERROR_NOT_SUPPORTED);
  return nullptr;
}

bool ReplaceByLink(std::u16string_view path, std::u16string_view target) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  if (lstat(name.c_str(), &info) == 0) {
    const int removed = S_ISDIR(info.st_mode) ? rmdir(name.c_str()) : unlink(name.c_str());
    if (removed != 0) return FailFromErrno(name);
  }
  return CreateSymbolicLinkW(path, target);
}

}  // namespace platform
