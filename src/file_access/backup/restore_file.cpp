#include "file_access/backup/restore_file.h"

#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "file_access/backup/backup_context.h"
#include "file_access/backup/encrypted_file.h"
#include "file_access/backup/file_handle.h"
#include "file_access/backup/peeked_record.h"
#include "file_access/backup/record_writers.h"
#include "file_access/posix_attributes.h"
#include "file_access/windows/win32_errors.h"
#include "kernel/bytes.h"
#include "kernel/text/utf.h"
#include "kernel/times.h"
#include "platform/last_error.h"
#include "platform/ownership.h"
#include "platform/paths.h"

namespace {

using platform::Disposition;

class EntryRestorer {
 public:
  EntryRestorer(const std::u16string& path, const RestoreRequest& request,
                platform::BackupCalls& calls)
      : request_(request),
        calls_(calls),
        context_(request.handler, path, BackupContext::Direction::kRestore),
        file_(calls, path) {}

  Common::Error Run();

 private:
  bool Has(uint32_t flag) const { return request_.flags & flag; }
  // A link is never written through to make another link. A folder that was opened through one
  // stays what it is.
  bool FollowsLinks() const {
    return !makes_link_ &&
           (Has(RestoreRequest::kFollowLinks) || (request_.name.empty() && IsFolder()));
  }
  uint32_t LinkFlag() const { return FollowsLinks() ? 0 : platform::FILE_FLAG_OPEN_REPARSE_POINT; }
  bool IsFolder() const { return attributes_ & platform::FILE_ATTRIBUTE_DIRECTORY; }
  const std::u16string& path() const { return context_.path(); }

  Common::Error ReadAttributes(bool& found);
  Common::Error LookAtPlace();
  Common::Error MakeRoom();
  Common::Error MakeWritable();
  Common::Error RestoreRecords();
  Common::Error RestoreRecord(backup_record_kind kind, i_file& record);
  Common::Error RestoreBackupData(i_file& record);
  Common::Error RestorePlainData(i_file& record);
  Common::Error RestorePosixAttributes(i_file& record);
  Common::Error ReadAccessList(i_file& record);
  Common::Error MakeLink(const std::u16string& target);
  Common::Error ReadTimes(i_file& record);
  Common::Error Open(uint32_t flags = 0);
  Common::Error OpenAsItIs(uint32_t flags);
  Common::Error MakePrivate();
  Common::Error AskToReplace();
  Common::Error OpenEntry();
  Common::Error SetCompression();
  Common::Error Finish();
  Common::Error SetAttributes();
  Common::Error SetOwnership();
  template <typename Possible>
  Common::Error AskForOwnership(Possible possible);
  Common::Error SetTimes();

  Common::Error Exact(i_file& record, void* buffer, uint64_t size);
  Common::Error FailedCall(const char* function, CodedMessage otherwise) const;
  bool IsLink() const;

  const RestoreRequest& request_;
  platform::BackupCalls& calls_;
  BackupContext context_;
  FileHandle file_;

  uint32_t attributes_ = 0;
  bool makes_link_ = false;
  std::optional<platform::DirectoryEntry> existing_;  // what still stands in the entry's place
  bool has_room_ = false;
  bool has_content_ = false;
  bool is_emptied_ = false;  // what the file held before is gone
  std::optional<platform::Ownership> ownership_;
  bool keeps_owner_ = false;                            // and gets only the mode
  std::optional<platform::Ownership> found_ownership_;  // before the content came
  int64_t modified_ = 0;
  int64_t created_ = 0;
};

Common::Error EntryRestorer::FailedCall(const char* function, CodedMessage otherwise) const {
  return context_.MakeError(Here(), Win32ErrorToErrorV(Here(), function, path(), otherwise));
}

Common::Error EntryRestorer::Exact(i_file& record, void* buffer, uint64_t size) {
  ReadExact(record, buffer, size);
  if (record.has_error()) return record.take_error();
  return context_.chunk(size) ? Common::Error() : Common::Error(Here(), file_errors::kCanceled);
}

Common::Error EntryRestorer::Run() {
  bool found = false;
  if (Common::Error error = ReadAttributes(found); error || !found) return error;
  Common::Error error = LookAtPlace();
  if (!error) error = RestoreRecords();
  if (!error) error = Finish();
  if (error && found_ownership_ && !is_emptied_ && !OpenEntry()) {
    platform::SetOwnership(*file_, *found_ownership_);
  }
  return error;
}

Common::Error EntryRestorer::RestoreRecords() {
  for (;;) {
    backup_record_kind kind = backup_record_kind::none;
    const auto record = request_.source->next_record(kind);
    if (!record) break;
    if (Common::Error error = RestoreRecord(kind, *record)) return error;
  }
  Common::Error error = request_.source->take_error();
  if (error && !error.Is(file_errors::kEndOfFile)) return error;

  if (has_content_) return {};
  return IsFolder() ? MakeRoom() : Open();
}

// What was written to gets the rest, or the link that took its place.
Common::Error EntryRestorer::Finish() {
  if (!file_ || (!FollowsLinks() && IsLink())) {
    if (Common::Error error = OpenEntry()) return error;
  }
  if (found_ownership_ && !ownership_) platform::SetOwnership(*file_, *found_ownership_);
  if (Common::Error error = SetAttributes()) return error;
  if (Common::Error error = SetOwnership()) return error;
  return SetTimes();
}

// `found` stays false for a source without any record.
Common::Error EntryRestorer::ReadAttributes(bool& found) {
  for (;;) {
    backup_record_kind kind = backup_record_kind::none;
    const auto record = request_.source->next_record(kind);
    if (!record) {
      Common::Error error = request_.source->take_error();
      return error || !found ? error : Common::Error(Here(), file_errors::kFileCorrupted);
    }
    found = true;
    if (kind != backup_record_kind::attributes) continue;
    uint8_t bytes[4];
    Common::Error error = Exact(*record, bytes, sizeof(bytes));
    attributes_ = LoadLe<uint32_t>(bytes);
    makes_link_ = attributes_ & platform::FILE_ATTRIBUTE_REPARSE_POINT;
    return error;
  }
}

// A file never takes the place of a folder, nor a folder that of a file; a link gives way to both.
Common::Error EntryRestorer::LookAtPlace() {
  platform::DirectoryEntry existing;
  if (!calls_.GetFileAttributesExW(path(), existing)) return {};
  existing_ = existing;
  const bool is_link = existing.attributes & platform::FILE_ATTRIBUTE_REPARSE_POINT;
  const bool is_folder = existing.attributes & platform::FILE_ATTRIBUTE_DIRECTORY;
  if ((is_link && !FollowsLinks()) || is_folder == IsFolder()) return {};
  return context_.MakeError(Here(), Common::Error(Here(), file_errors::kAlreadyExists));
}

// Makes the folder, or lets what stands in the file's place be replaced; not before it is known
// that something can take that place.
Common::Error EntryRestorer::MakeRoom() {
  if (std::exchange(has_room_, true)) return {};
  const uint32_t existing = existing_ ? existing_->attributes : 0;
  if (existing & platform::FILE_ATTRIBUTE_REPARSE_POINT && !FollowsLinks()) {
    if (Common::Error error = AskToReplace()) return error;
    // Nothing may be written through it, and it holds nothing itself.
    const bool is_folder = existing & platform::FILE_ATTRIBUTE_DIRECTORY;
    if (!(is_folder ? platform::RemoveDirectoryW : platform::DeleteFileW)(path())) {
      return FailedCall("DeleteFileW", file_errors::kRecoverFailed);
    }
    existing_.reset();
  }
  if (!IsFolder()) return existing_ ? MakeWritable() : Common::Error();
  if (existing_ || platform::CreateDirectoryW(path())) return {};
  return FailedCall("CreateDirectoryW", file_errors::kRecoverFailed);
}

// A read-only file, until it gets its permissions.
Common::Error EntryRestorer::MakeWritable() {
  constexpr uint32_t kWritable = 0222, kWritableByOwner = 0200;
  platform::Ownership present;
  if (OpenEntry()) return {};  // a link to what is still to be made
  if (!platform::GetOwnership(*file_, present)) return {};
  const bool is_writable = present.mode & kWritable;
  if (!is_writable || !Has(RestoreRequest::kNoSecurity)) found_ownership_ = present;
  if (is_writable) return {};
  present.mode |= kWritableByOwner;
  if (platform::SetOwnership(*file_, present)) return {};
  return FailedCall("SetFileAttributesW", file_errors::kRecoverFailed);
}

Common::Error EntryRestorer::RestoreRecord(backup_record_kind kind, i_file& record) {
  switch (kind) {
    case backup_record_kind::backup_data:
      return RestoreBackupData(record);
    case backup_record_kind::encrypted_data:
      has_content_ = true;
      if (IsFolder()) {  // it has a place here for what lies in it, even when this is refused
        if (Common::Error error = MakeRoom()) return error;
      }
      file_.close();
      return ImportEncryptedFile(calls_, context_, IsFolder(), record);
    case backup_record_kind::plain_data:
      return RestorePlainData(record);
    case backup_record_kind::times:
      return Has(RestoreRequest::kNoTimes) ? Common::Error() : ReadTimes(record);
    case backup_record_kind::posix_attributes:
      return RestorePosixAttributes(record);
    case backup_record_kind::named_data:
      return ReadAccessList(record);
    default:
      return {};  // what other file systems keep beside the content has no place here
  }
}

// For new content. What the file held before goes last, when nothing can refuse it any more.
Common::Error EntryRestorer::Open(uint32_t flags) {
  if (Common::Error error = OpenAsItIs(flags)) return error;
  if (IsFolder()) return {};
  if (found_ownership_) {
    const auto possible = [&] { return platform::MaySetOwnership(*file_, *ownership_); };
    if (Common::Error error = AskForOwnership(possible)) return error;
  }
  if (!platform::SetEndOfFile(*file_)) {
    return FailedCall("SetEndOfFile", file_errors::kRecoverFailed);
  }
  is_emptied_ = true;
  return Has(RestoreRequest::kNoSecurity) ? Common::Error() : MakePrivate();
}

// Makes what is not there yet.
Common::Error EntryRestorer::OpenAsItIs(uint32_t flags) {
  if (Common::Error error = MakeRoom()) return error;
  const auto open = [&](Disposition disposition) {
    if (file_.open(platform::GENERIC_READ | platform::GENERIC_WRITE, 0, disposition,
                   flags | LinkFlag())) {
      return Common::Error();
    }
    return context_.MakeError(Here(), file_.take_error());
  };
  const bool hides = !IsFolder() && !Has(RestoreRequest::kNoSecurity);
  auto disposition = IsFolder() ? Disposition::kOpenExisting : Disposition::kOpenAlways;
  if (hides && !existing_ && !is_emptied_ && !makes_link_) {
    disposition = Disposition::kCreateNew;
    if (!ownership_) {
      // What permissions new files have here is told by one that is never written to.
      if (Common::Error error = open(disposition)) return error;
      file_.set_remove_on_close(true);
      platform::Ownership present;
      if (platform::GetOwnership(*file_, present)) found_ownership_ = present;
    }
    flags |= platform::FILE_FLAG_PRIVATE;
  }
  return open(disposition);
}

// Until its own permissions are set at the end, only the owner sees what is written.
Common::Error EntryRestorer::MakePrivate() {
  platform::Ownership present;
  if (!platform::GetOwnership(*file_, present)) return {};
  if (!found_ownership_) found_ownership_ = present;
  // Where the right to run as the owner went with the old content, it doesn't come back.
  found_ownership_->mode &= present.mode | 0777;
  present.mode = 0600;
  // Where that fails, it gets its own ones before the content.
  return platform::SetOwnership(*file_, present) ? Common::Error() : SetOwnership();
}

// By a link, or in place of one. Where the owner cannot be set, the question comes while the old
// entry is still there.
Common::Error EntryRestorer::AskToReplace() {
  if (!existing_) return {};
  return AskForOwnership([&] { return platform::MayGiveAway(path(), *ownership_); });
}

// For questions about it and changes of what is known beside its content.
Common::Error EntryRestorer::OpenEntry() {
  if (file_.open(platform::FILE_WRITE_ATTRIBUTES, 0, Disposition::kOpenExisting,
                 platform::FILE_FLAG_BACKUP_SEMANTICS | LinkFlag())) {
    return {};
  }
  return context_.MakeError(Here(), file_.take_error());
}

// Before the content comes; file systems that cannot compress keep it as it is.
Common::Error EntryRestorer::SetCompression() {
  if (attributes_ & platform::FILE_ATTRIBUTE_REPARSE_POINT) return {};  // a link has no content
  const bool compress = attributes_ & platform::FILE_ATTRIBUTE_COMPRESSED;
  const bool done = platform::SetCompression(*file_, compress);
  if (done || platform::GetLastError() == platform::ERROR_INVALID_FUNCTION) return {};
  return FailedCall("FSCTL_SET_COMPRESSION", file_errors::kRecoverFailed);
}

Common::Error EntryRestorer::RestoreBackupData(i_file& record) {
  PeekedRecord content(record);
  const auto link = platform::FindReparseData(content.beginning());
  // The content of an encrypted file comes in a record of its own, which may be refused.
  const bool is_encrypted = attributes_ & platform::FILE_ATTRIBUTE_ENCRYPTED;
  if (!link && is_encrypted && content.is_whole() && !platform::HoldsContent(content.beginning())) {
    return {};
  }
  has_content_ = true;
  if (link) {
    makes_link_ = true;
    if (!platform::CanBecomeLink(*link)) {
      return FailedCall("FSCTL_SET_REPARSE_POINT", file_errors::kRecoverFailed);
    }
  }
  // A link takes the place of a whole file.
  constexpr uint32_t kFlags = platform::FILE_FLAG_BACKUP_SEMANTICS;
  if (Common::Error error = link ? OpenAsItIs(kFlags) : Open(kFlags)) {
    // A file that is in use may have the right content already.
    return HoldsSameBackupData(calls_, content, context_) ? Common::Error() : error;
  }
  if (Common::Error error = SetCompression()) return error;
  file_.set_remove_on_close(link && !existing_);
  Common::Error error = BackupWriteFromStream(calls_, *file_, content, context_);
  if (!error) file_.set_remove_on_close(false);
  return error;
}

Common::Error EntryRestorer::RestorePlainData(i_file& record) {
  has_content_ = true;
  if (!file_) {
    if (Common::Error error = Open()) return error;
  }
  file_.set_remove_on_close(!IsLink());
  if (Common::Error error = SetCompression()) return error;
  Common::Error error = WriteStreamToFile(*file_, record, context_);
  if (!error) file_.set_remove_on_close(false);
  return error;
}

Common::Error EntryRestorer::RestorePosixAttributes(i_file& record) {
  constexpr size_t kLargestRecord = 0x40000;
  const auto bytes = std::make_unique_for_overwrite<uint8_t[]>(kLargestRecord);
  uint64_t size = 0;
  record.read(bytes.get(), kLargestRecord, size);
  if (record.has_error()) return record.take_error();
  const auto posix = PosixAttributes::FromBytes({bytes.get(), size});
  if (!posix) return Common::Error(Here(), file_errors::kFileCorrupted);
  if (!context_.chunk(size)) return Common::Error(Here(), file_errors::kCanceled);

  if (!Has(RestoreRequest::kNoSecurity)) {
    ownership_ = {.user = posix->user, .group = posix->group, .mode = posix->mode};
  }
  if (posix->kind == object_kind::file_symlink) {
    return MakeLink(platform::PathFromLinux(WideToUtf8(posix->link_target)));
  }
  if (posix->kind != object_kind::file && posix->kind != object_kind::folder) {
    return context_.MakeError(Here(), Common::Error(Here(), file_errors::kUnsupportedFileType));
  }
  return {};
}

// The list has no place here, but the permissions were told as they stand beside it.
Common::Error EntryRestorer::ReadAccessList(i_file& record) {
  constexpr size_t kLargestRecord = 0x80000;
  if (!ownership_) return {};
  std::vector<uint8_t> bytes(kLargestRecord);
  uint64_t size = 0;
  record.read(bytes.data(), bytes.size(), size);
  if (record.has_error()) return record.take_error();
  bytes.resize(size);
  ownership_->mode = ModeWithoutAccessList(ownership_->mode, FindAccessList(bytes));
  return context_.chunk(size) ? Common::Error() : Common::Error(Here(), file_errors::kCanceled);
}

Common::Error EntryRestorer::MakeLink(const std::u16string& target) {
  if (has_content_) return {};  // made from its backup data
  has_content_ = true;
  makes_link_ = true;
  has_room_ = true;
  file_.close();
  if (Common::Error error = AskToReplace()) return error;
  if (platform::ReplaceByLink(path(), target)) return {};
  return FailedCall("FSCTL_SET_REPARSE_POINT", file_errors::kRecoverFailed);
}

Common::Error EntryRestorer::ReadTimes(i_file& record) {
  uint8_t bytes[16];
  Common::Error error = Exact(record, bytes, sizeof(bytes));
  if (error) return error;
  modified_ = LoadLe<int64_t>(bytes);
  created_ = LoadLe<int64_t>(bytes + 8);
  return {};
}

bool EntryRestorer::IsLink() const {
  platform::DirectoryEntry entry;
  return calls_.GetFileAttributesExW(path(), entry) &&
         entry.attributes & platform::FILE_ATTRIBUTE_REPARSE_POINT;
}

Common::Error EntryRestorer::SetAttributes() {
  if (FollowsLinks() || IsFolder() || IsLink()) return {};
  if (platform::SetFileAttributesW(path(), attributes_)) return {};
  return FailedCall("SetFileAttributesW", file_errors::kAccessDenied);
}

Common::Error EntryRestorer::SetOwnership() {
  if (Common::Error error =
          AskForOwnership([&] { return platform::SetOwnership(*file_, *ownership_); })) {
    return error;
  }
  platform::Ownership own;
  if (keeps_owner_ && platform::GetOwnership(*file_, own)) {
    // The entry stays this user's own, so it must not run with another's rights.
    constexpr uint32_t kRunsAsOwner = 06000;
    own.mode = ownership_->mode & ~kRunsAsOwner;
    platform::SetOwnership(*file_, own);
  }
  return {};
}

// Once the handler has answered that the entry is to keep its owner, nothing is asked any more.
template <typename Possible>
Common::Error EntryRestorer::AskForOwnership(Possible possible) {
  while (ownership_ && !keeps_owner_ && !possible()) {
    Common::Error cause =
        Win32ErrorToErrorV(Here(), "SetFileSecurityW", path(), file_errors::kAccessDenied);
    Common::Error error =
        Common::Error(Here(), file_errors::kSecurityFailed).CausedBy(std::move(cause));
    if (!request_.handler) return context_.MakeError(Here(), std::move(error));
    const auto answer = context_.Ask(error);
    if (answer == backup_handler::answer::give_up) {
      return Common::Error(Here(), file_errors::kCanceled);
    }
    keeps_owner_ = answer == backup_handler::answer::skip;
  }
  return {};
}

Common::Error EntryRestorer::SetTimes() {
  if (modified_ == 0 && created_ == 0) return {};
  if (platform::SetFileTime(*file_, UnixMsToFileTime(created_), 0, UnixMsToFileTime(modified_))) {
    return {};
  }
  Common::Error error = FailedCall("SetFileTime", file_errors::kWriteFailed);
  platform::FileInformation now;
  const bool right_already = platform::GetFileInformationByHandle(*file_, now) &&
                             FileTimeToUnixMs(now.modified) == modified_;
  return IsFolder() || right_already ? Common::Error() : error;
}

}  // namespace

Common::Error RestoreFile(const std::u16string& path, const RestoreRequest& request,
                          platform::BackupCalls& calls) {
  return EntryRestorer(path, request, calls).Run();
}

Common::Error RestoreFile(const std::u16string& path, const RestoreRequest& request) {
  platform::BackupCalls system;
  return RestoreFile(path, request, system);
}
