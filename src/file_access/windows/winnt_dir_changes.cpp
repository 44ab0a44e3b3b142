// How a folder of the operating system changes its entries.
#include "file_access/backup/backup_file.h"
#include "file_access/backup/restore_file.h"
#include "file_access/windows/file_security.h"
#include "file_access/windows/winnt_dir.h"
#include "kernel/times.h"
#include "platform/folders.h"
#include "platform/last_error.h"

namespace {

// Puts a link in the place of an empty folder or of another link to a folder. Whatever else stands
// there stays.
bool ReplaceFolder(const std::u16string& path, const std::u16string& target) {
  constexpr uint32_t kLinkToFolder =
      platform::FILE_ATTRIBUTE_REPARSE_POINT | platform::FILE_ATTRIBUTE_DIRECTORY;
  platform::DirectoryEntry entry;
  const bool found = platform::QueryEntry(path, entry);
  if (found && (entry.attributes & kLinkToFolder) == kLinkToFolder) {
    return platform::ReplaceSymbolicLinkW(path, target);
  }
  const bool is_link = entry.attributes & platform::FILE_ATTRIBUTE_REPARSE_POINT;
  if (is_link || !platform::RemoveDirectoryW(path)) {
    platform::SetLastError(platform::ERROR_ALREADY_EXISTS);
    return false;
  }
  if (platform::CreateSymbolicLinkW(path, target)) return true;
  const uint32_t cause = platform::GetLastError();
  platform::CreateDirectoryW(path);
  platform::SetLastError(cause);
  return false;
}

}  // namespace

void winnt_dir::delete_file(std::u16string_view name) {
  const std::u16string path = EntryPath(name, file_errors::kDeleteFailed);
  if (path.empty()) return;
  Record(platform::DeleteFileW(path), Here(), "DeleteFileW", path, file_errors::kDeleteFailed);
}

void winnt_dir::move(std::u16string_view from, std::u16string_view to) {
  const std::u16string old_path = EntryPath(from, file_errors::kRenameFailed);
  const std::u16string new_path = EntryPath(to, file_errors::kRenameFailed);
  if (old_path.empty() || new_path.empty()) {
    Common::Error error(Here(), file_errors::kRenameFailed);
    error.AddWin32Status(platform::ERROR_INVALID_NAME);
    set_error(std::move(error));
    return;
  }
  Record(platform::MoveFileW(old_path, new_path), Here(), "MoveFileW", old_path,
         file_errors::kRenameFailed);
}

void winnt_dir::hard_link(std::u16string_view new_name, std::u16string_view existing) {
  const std::u16string target = EntryPath(existing, file_errors::kCreateFailed);
  if (target.empty()) return;
  const std::u16string path = EntryPath(new_name, file_errors::kCreateFailed);
  if (path.empty()) return;
  Record(platform::CreateHardLinkW(path, target), Here(), "CreateHardLinkW", path,
         file_errors::kCreateFailed);
}

void winnt_dir::create_junction(std::u16string_view name, std::u16string_view target_name) {
  const std::u16string target = EntryPath(target_name, file_errors::kCreateFailed);
  if (target.empty()) return;
  const std::u16string path = EntryPath(name, file_errors::kCreateFailed);
  if (path.empty()) return;

  bool done = platform::CreateSymbolicLinkW(path, target);
  if (!done && platform::GetLastError() == platform::ERROR_ALREADY_EXISTS) {
    done = ReplaceFolder(path, target);
  }
  Record(done, Here(), "FSCTL_SET_REPARSE_POINT", path, file_errors::kCreateFailed);
}

void winnt_dir::create_dir(std::u16string_view name, security_source* security) {
  if (security) return set_error(Common::Error(Here(), file_errors::kNotSupported));
  const std::u16string path = EntryPath(name, file_errors::kCreateFailed);
  if (path.empty()) return;
  Record(platform::CreateDirectoryW(path), Here(), "CreateDirectoryW", path,
         file_errors::kCreateFailed);
}

void winnt_dir::remove_dir(std::u16string_view name) {
  const std::u16string path = EntryPath(name, file_errors::kDeleteFailed);
  if (path.empty()) return;
  Record(platform::RemoveDirectoryW(path), Here(), "RemoveDirectoryW", path,
         file_errors::kDeleteFailed);
}

void winnt_dir::set_attributes(std::u16string_view name, uint32_t attributes) {
  const std::u16string path = EntryPath(name, file_errors::kCreateFailed);
  if (path.empty()) return;
  Record(platform::SetFileAttributesW(path, attributes), Here(), "SetFileAttributesW", path,
         file_errors::kWriteFailed);
}

void winnt_dir::SetEntryTimes(const SetEntryTimesRequest& request) {
  const std::u16string path = EntryPath(request.name, file_errors::kOpenFailed);
  if (path.empty()) return;
  const auto handle = platform::CreateFileW(
      path, platform::FILE_WRITE_ATTRIBUTES, 0, platform::Disposition::kOpenExisting,
      platform::FILE_FLAG_BACKUP_SEMANTICS | platform::FILE_FLAG_OPEN_REPARSE_POINT);
  if (!Record(handle != nullptr, Here(), "OpenFileW", path, file_errors::kOpenFailed)) return;
  const bool done =
      platform::SetFileTime(*handle, UnixMsToFileTime(request.created),
                            UnixMsToFileTime(request.accessed), UnixMsToFileTime(request.modified));
  Record(done, Here(), "SetFileTime", path, file_errors::kWriteFailed);
}

void winnt_dir::Compress(const CompressRequest& request) {
  const std::u16string path = EntryPath(u".", file_errors::kOpenFailed);
  if (path.empty()) return;
  const auto handle = platform::CreateFileW(path, platform::GENERIC_READ, platform::FILE_SHARE_ALL,
                                            platform::Disposition::kOpenExisting,
                                            platform::FILE_FLAG_BACKUP_SEMANTICS);
  if (!Record(handle != nullptr, Here(), "OpenFileW", path, file_errors::kOpenFailed)) return;
  Record(platform::SetCompression(*handle, request.compress), Here(), "FSCTL_SET_COMPRESSION", path,
         file_errors::kNotSupported);
}

// Entries here have no such security, so only the absence of any can be given to them.
void winnt_dir::SetEntrySecurity(const SetEntrySecurityRequest& request) {
  if (EntryPath(request.name, file_errors::kCreateFailed).empty()) return;
  FileSecurity security;
  if (!security.Load(request.security)) {
    return set_error(Common::Error(Here(), file_errors::kFileCorrupted));
  }
  if (security.Save() != FileSecurity().Save()) {
    return set_error(Common::Error(Here(), file_errors::kNotSupported));
  }
  set_error({});
}

void winnt_dir::Backup(const BackupRequest& request) {
  const std::u16string_view name = request.entry ? entry_ref(request.entry).name() : u".";
  const std::u16string path = EntryPath(name, file_errors::kOpenFailed);
  if (!path.empty()) set_error(BackupFile(path, request));
}

void winnt_dir::Restore(const RestoreRequest& request) {
  const std::u16string_view name = request.name.empty() ? u"." : request.name;
  const std::u16string path = EntryPath(name, file_errors::kCreateFailed);
  if (!path.empty()) set_error(RestoreFile(path, request));
}
