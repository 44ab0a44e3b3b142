/*
 * Answers questions about one folder entry at a time, held in entry_. That entry is either given
 * at construction or read by next() from a directory reader. Facts that need a further look are
 * fetched by path and kept in details_ until next() moves on. A failed look records an error on
 * the iterator itself, after which the accessors give neutral values and next() does nothing.
 */
#include "file_access/windows/entry_iterator.h"

#include "file_access/control_requests.h"
#include "file_access/windows/file_security.h"
#include "file_access/windows/win32_errors.h"
#include "kernel/times.h"
#include "platform/files.h"
#include "platform/last_error.h"

// entries_ stays null here, which is how next() knows that no other entry follows.
entry_iterator::entry_iterator(std::u16string folder, platform::DirectoryEntry entry)
    : folder_(std::move(folder)), entry_(std::move(entry)), stands_(true) {}

entry_iterator::entry_iterator(std::u16string folder,
                               std::unique_ptr<platform::DirectoryReader> entries)
    : folder_(std::move(folder)), entries_(std::move(entries)) {
  // Until an entry is read, stands_ is false and the accessors give neutral values. An empty
  // folder has end of file recorded right here.
  next();
}

void entry_iterator::next() {
  if (has_error()) return;
  // The kept details belong to the entry being left; without this the next one would show its
  // owner and links.
  details_ = {};
  stands_ = entries_ && entries_->Next(entry_);
  if (stands_) return;
  // Next() returns false both at the end and on a failure, and only the last error tells them
  // apart. Without a reader nothing was called, so the last error is not asked.
  if (!entries_ || platform::GetLastError() == platform::ERROR_NO_MORE_FILES) {
    set_error(Common::Error(Here(), file_errors::kEndOfFile));
  } else {
    set_error(
        Win32ErrorToErrorV(Here(), "NtQueryDirectoryFile", folder_, file_errors::kReadFailed));
  }
  // Released only after the error is built, so that nothing the reader does on its way out can
  // change the last error first.
  entries_.reset();
}

file_identifier* entry_iterator::identifier() {
  return IsUsable() ? new the_identifier(entry_.name) : nullptr;
}

std::u16string_view entry_iterator::name() {
  return IsUsable() ? entry_.name : std::u16string_view();
}

uint64_t entry_iterator::size() { return IsUsable() ? entry_.size : 0; }
uint64_t entry_iterator::allocated_size() { return IsUsable() ? entry_.allocated_size : 0; }
uint64_t entry_iterator::file_id() { return IsUsable() ? entry_.file_id : 0; }
uint32_t entry_iterator::attributes() { return IsUsable() ? entry_.attributes : kNoValue; }

bool entry_iterator::is_hidden() {
  return IsUsable() && entry_.attributes & platform::FILE_ATTRIBUTE_HIDDEN;
}

object_kind entry_iterator::kind() {
  if (!IsUsable()) return object_kind::file;
  const bool is_folder = entry_.attributes & platform::FILE_ATTRIBUTE_DIRECTORY;
  // Asked before the plain kinds, since a symbolic link to a folder has the directory attribute as
  // well.
  if (IsLink()) return is_folder ? object_kind::folder_symlink : object_kind::file_symlink;
  return is_folder ? object_kind::folder : object_kind::file;
}

int64_t entry_iterator::modified_time() { return TimeOf(entry_.modified); }
int64_t entry_iterator::changed_time() { return TimeOf(entry_.changed); }
int64_t entry_iterator::created_time() { return TimeOf(entry_.created); }
int64_t entry_iterator::accessed_time() { return TimeOf(entry_.accessed); }

int64_t entry_iterator::TimeOf(int64_t file_time) const {
  return IsUsable() ? ExactFileTimeToUnixMs(file_time) : 0;
}

std::u16string_view entry_iterator::owner_name() {
  if (!IsUsable()) return {};
  if (!details_.owner) details_.owner = ReadOwner();
  // Asked again because ReadOwner() may just have recorded an error; what it stored in that case
  // is not handed out.
  return has_error() ? std::u16string_view() : *details_.owner;
}

uint32_t entry_iterator::link_count() {
  if (!IsUsable()) return 1;
  if (!details_.link_count) details_.link_count = ReadLinkCount();
  // Needs no second look at the error: ReadLinkCount() gives 1 when it fails, the same as for an
  // unusable entry.
  return *details_.link_count;
}

std::u16string_view entry_iterator::link_target() {
  if (!IsUsable() || !IsLink()) return {};
  if (!details_.link_target) details_.link_target = ReadLinkTarget();
  return has_error() ? std::u16string_view() : *details_.link_target;
}

bool entry_iterator::IsLink() const {
  // The attribute marks every kind of reparse point, junctions and mount points included; the tag
  // singles out symbolic links. The others count as plain folders or files.
  return entry_.attributes & platform::FILE_ATTRIBUTE_REPARSE_POINT &&
         entry_.reparse_tag == platform::IO_REPARSE_TAG_SYMLINK;
}

std::u16string entry_iterator::ReadOwner() {
  const std::u16string path = EntryPath();
  std::u16string owner;
  if (!platform::GetOwner(path, owner)) {
    set_error(Win32ErrorToErrorV(Here(), "GetFileSecurityW", path, file_errors::kAccessDenied));
  }
  return owner;
}

uint32_t entry_iterator::ReadLinkCount() {
  const std::u16string path = EntryPath();
  // Backup semantics let CreateFileW open folders too. Opening the reparse point takes a link
  // itself rather than its target, so the count is the entry's own.
  const auto handle = platform::CreateFileW(
      path, platform::FILE_READ_ATTRIBUTES, platform::FILE_SHARE_ALL,
      platform::Disposition::kOpenExisting,
      platform::FILE_FLAG_BACKUP_SEMANTICS | platform::FILE_FLAG_OPEN_REPARSE_POINT);
  if (!handle) {
    set_error(Win32ErrorToErrorV(Here(), "OpenFileW", path, file_errors::kOpenFailed));
    return 1;
  }
  platform::FileInformation information;
  if (!platform::GetFileInformationByHandle(*handle, information)) {
    set_error(Win32ErrorToErrorV(Here(), "GetFileInformationByHandleW", path,
                                 file_errors::kNotSupported));
    return 1;
  }
  return information.link_count;
}

std::u16string entry_iterator::ReadLinkTarget() {
  const std::u16string path = EntryPath();
  platform::LinkTarget target;
  if (!platform::ReadLink(path, target)) {
    set_error(
        Win32ErrorToErrorV(Here(), "FSCTL_GET_REPARSE_POINT", path, file_errors::kOpenFailed));
  }
  return target.text;
}

void entry_iterator::control(control_request& request) {
  if (!IsUsable()) return;
  if (auto* security = request.As<EntrySecurityRequest>()) {
    // A FileSecurity with all parts absent. Requests of other kinds go to the base class, and an
    // unusable entry leaves the request untouched.
    security->security = FileSecurity().Save();
  } else {
    iterator::control(request);
  }
}
