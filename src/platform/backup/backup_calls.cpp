/*
 * Passes the file calls of backup code on to the platform's own functions, refuses raw access to
 * encrypted files, and puts a link in the place of an existing entry.
 */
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
  std::string name, target_name;
  struct stat info;
  // Both paths are converted before anything is removed, so an unusable target leaves the old
  // entry in place.
  if (!PathToLinux(path, name) || !PathToLinux(target, target_name)) return false;
  // lstat does not follow links, so a link to a folder is not taken for a folder.
  const bool is_folder = lstat(name.c_str(), &info) == 0 && S_ISDIR(info.st_mode);
  // rmdir takes only empty folders; one with content stays and the call fails.
  if (is_folder && rmdir(name.c_str()) != 0) return FailFromErrno(name);
  return ReplaceSymbolicLinkW(path, target);
}

}  // namespace platform
