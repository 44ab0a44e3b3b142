/*
 * Backs up one entry as a series of records: attributes, ownership, then the backup data or, where
 * the entry was not opened, its encrypted or decrypted content, and the times at the end. Attempt
 * goes through the steps in this order each time; flags mark the records that are complete, and an
 * interrupted copy of backup data goes on where it stopped. Examine and Open refresh what is known
 * of the entry, and CheckUnchanged keeps attempts from mixing two versions of it. Failures that
 * pass through Final switch off may_retry().
 */
#include "file_access/backup/repeating_backuper.h"

#include <cstring>

#include "file_access/backup/encrypted_file.h"
#include "file_access/backup/nt_backup_stream.h"
#include "file_access/posix_attributes.h"
#include "file_access/windows/win32_errors.h"
#include "kernel/bytes.h"
#include "kernel/text/utf.h"
#include "kernel/times.h"
#include "platform/ownership.h"
#include "platform/paths.h"

using platform::Disposition;

Common::Error RepeatingBackuper::Attempt() {
  if (Common::Error error = Examine()) return error;
  if (Has(BackupRequest::kDataOnly) && IsFolder()) return {};

  // What is encrypted travels as it is, without being opened, unless its content is wanted.
  const bool opens = !IsEncrypted() || Has(BackupRequest::kDecrypted);
  FileHandle file(calls_, context_.path());
  if (opens) {
    if (Common::Error error = Open(file)) return error;
  }
  if (Common::Error error = WriteAttributes()) return error;
  // Comes after Open, which may replace the values compared, and before anything is added to what
  // an earlier attempt sent.
  if (Common::Error error = CheckUnchanged()) return error;
  if (Common::Error error = WriteOwnership()) return error;
  if (file && !data_written_) {
    if (Common::Error error = WriteData(*file)) return error;
  }
  // Ends here without ownership, encrypted content or times; if the file was left closed, there is
  // no data and the attempt fails.
  if (Has(BackupRequest::kDataOnly)) {
    return data_written_ ? Common::Error() : Common::Error(Here(), file_errors::kReadFailed);
  }
  if (!data_written_ && !content_written_) {
    Common::Error error = opens ? WriteDecrypted() : WriteEncrypted();
    // The content records are opened within these calls and cannot be continued later, unlike the
    // copy in WriteData.
    if (error) return Final(std::move(error));
    // Keeps a retry after a failed WriteTimes from sending the content again.
    content_written_ = true;
  }
  return WriteTimes();
}

Common::Error RepeatingBackuper::Final(Common::Error error) {
  may_retry_ = false;
  return error;
}

Common::Error RepeatingBackuper::Examine() {
  if (!calls_.GetFileAttributesExW(context_.path(), entry_)) {
    return Win32ErrorToErrorV(Here(), "GetFileAttributesExW", context_.path(),
                              file_errors::kReadFailed);
  }
  attributes_ = entry_.attributes;
  return {};
}

Common::Error RepeatingBackuper::Open(FileHandle& file) {
  const bool follows = Has(BackupRequest::kFollowLinks);
  const uint32_t itself = follows ? 0 : platform::FILE_FLAG_OPEN_REPARSE_POINT;
  if (!file.open(platform::GENERIC_READ, platform::FILE_SHARE_ALL, Disposition::kOpenExisting,
                 platform::FILE_FLAG_BACKUP_SEMANTICS | itself)) {
    Common::Error error = file.take_error();
    // The system may still decrypt its content for us.
    return IsEncrypted() && FindErrorCode(error, file_errors::kAccessDenied) ? Common::Error()
                                                                             : error;
  }
  if (!follows || !(attributes_ & platform::FILE_ATTRIBUTE_REPARSE_POINT)) return {};
  platform::FileInformation target;
  if (!platform::GetFileInformationByHandle(*file, target)) {
    return Win32ErrorToErrorV(Here(), "GetFileInformationByHandle", context_.path(),
                              file_errors::kReadFailed);
  }
  // IsFolder and IsEncrypted answer for the target from here on, until Examine reads the link
  // again in the next attempt.
  attributes_ = target.attributes;
  entry_.modified = target.modified;
  entry_.created = 0;  // that of the link says nothing
  return {};
}

// The caller gets either a record or an error: the sink's own error wins, even over a record it
// returned, and a null without one counts as lack of memory.
std::unique_ptr<file_backup_stream> RepeatingBackuper::OpenRecord(backup_record_kind kind,
                                                                  Common::Error& error) {
  auto record = request_.sink->open_record(kind);
  error = request_.sink->take_error();
  if (!record && !error) error = Common::Error(Here(), file_errors::kNoMemory);
  return error ? nullptr : std::move(record);
}

Common::Error RepeatingBackuper::WriteRecord(backup_record_kind kind,
                                             std::span<const uint8_t> bytes) {
  Common::Error error;
  const auto record = OpenRecord(kind, error);
  // Nothing is sent yet, so the caller decides: WriteTimes lets this be retried, the others make
  // it final.
  if (!record) return error;
  auto part = record->create(bytes.size());
  if (!part) return Final(Common::Error(Here(), file_errors::kNoMemory));
  std::memcpy(part->data(), bytes.data(), bytes.size());
  record->put(std::move(part));
  if (record->has_error()) return Final(record->take_error());
  return context_.chunk(bytes.size()) ? Common::Error()
                                      : Final(Common::Error(Here(), file_errors::kCanceled));
}

Common::Error RepeatingBackuper::WriteAttributes() {
  if (attributes_written_) return {};
  uint8_t bytes[4];
  StoreLe(bytes, attributes_);
  if (Common::Error error = WriteRecord(backup_record_kind::attributes, bytes)) {
    return Final(std::move(error));
  }
  attributes_written_ = true;
  return {};
}

Common::Error RepeatingBackuper::CheckUnchanged() {
  const Version now{attributes_, entry_.modified, entry_.created};
  // The first attempt to get here sets the version that later ones must match. If `modified` was
  // 1000 then and is 2000 now, the records would mix two states, so the backup ends.
  if (!first_seen_) first_seen_ = now;
  if (now == *first_seen_) return {};
  return Final(Common::Error(Here(), file_errors::kFileChanged));
}

Common::Error RepeatingBackuper::WriteOwnership() {
  if (ownership_written_ || Has(BackupRequest::kNoSecurity) || Has(BackupRequest::kDataOnly)) {
    return {};
  }
  platform::Ownership ownership;
  // A failure to read leaves no record begun and may be retried; only a failed write is final.
  if (!platform::GetOwnership(context_.path(), Has(BackupRequest::kFollowLinks), ownership)) {
    return Win32ErrorToErrorV(Here(), "GetFileSecurityW", context_.path(),
                              file_errors::kReadFailed);
  }
  PosixAttributes attributes;
  attributes.kind = IsFolder() ? object_kind::folder : object_kind::file;
  attributes.user = ownership.user;
  attributes.group = ownership.group;
  attributes.mode = ModeWithoutAccessList(
      ownership.mode, platform::GetAccessList(context_.path(), Has(BackupRequest::kFollowLinks)));
  if (attributes_ & platform::FILE_ATTRIBUTE_REPARSE_POINT) {
    platform::LinkTarget target;
    std::string text;
    if (!platform::ReadLink(context_.path(), target) || !platform::PathToLinux(target.text, text)) {
      return Win32ErrorToErrorV(Here(), "FSCTL_GET_REPARSE_POINT", context_.path(),
                                file_errors::kReadFailed);
    }
    attributes.kind = object_kind::file_symlink;
    attributes.link_target = Utf8ToWide(text);
  }
  Common::Error error = WriteRecord(backup_record_kind::posix_attributes, attributes.ToBytes());
  if (error) return Final(std::move(error));
  ownership_written_ = true;
  return {};
}

Common::Error RepeatingBackuper::WriteData(platform::File& file) {
  // The record and copy_ are made once and live across attempts, as copy_ points to the record and
  // knows how far it got. kNoData and kDataOnly each leave out a side by making its consumer null.
  if (!data_record_) {
    Common::Error error;
    data_record_ = OpenRecord(backup_record_kind::backup_data, error);
    if (!data_record_) return Final(std::move(error));
    copy_.emplace(Has(BackupRequest::kNoData) ? nullptr : data_record_.get(),
                  Has(BackupRequest::kDataOnly) ? nullptr : data_record_.get(), &context_);
  }
  // Each attempt opens its own handle, so a reader from an earlier one is moved to it and starts
  // from the beginning, as Run expects.
  if (reader_) {
    reader_->Restart(file);
  } else {
    reader_ = calls_.BackupRead(file);
    if (!reader_) {
      return context_.MakeError(Here(),
                                Win32ErrorToError(Here(), "BackupRead", file_errors::kReadFailed));
    }
  }
  NTBackupStream input(*reader_, context_);
  if (Common::Error error = copy_->Run(input)) return error;
  // copy_ still points to the record released here, so data_written_ must keep WriteData from
  // running again.
  data_record_.reset();
  data_written_ = true;
  return {};
}

Common::Error RepeatingBackuper::WriteEncrypted() {
  Common::Error error;
  const auto record = OpenRecord(backup_record_kind::encrypted_data, error);
  return record ? ExportEncryptedFile(calls_, context_, IsFolder(), *record) : error;
}

// The content as anybody reads it who may.
Common::Error RepeatingBackuper::WriteDecrypted() {
  if (IsFolder()) return {};
  FileHandle file(calls_, context_.path());
  // Without FILE_FLAG_BACKUP_SEMANTICS the open makes no use of a backup privilege, so the
  // ordinary access rights decide.
  if (!file.open(platform::GENERIC_READ, platform::FILE_SHARE_ALL, Disposition::kOpenExisting,
                 platform::FILE_FLAG_OPEN_REPARSE_POINT)) {
    return file.take_error();
  }
  Common::Error error;
  const auto record = OpenRecord(backup_record_kind::plain_data, error);
  if (!record) return error;
  for (;;) {
    constexpr size_t kPartSize = 4096;
    auto part = record->create(kPartSize);
    if (!part) return Common::Error(Here(), file_errors::kNoMemory);
    uint64_t done = 0;
    if (!platform::ReadFile(*file, part->data(), part->size(), done)) {
      return context_.MakeError(Here(),
                                Win32ErrorToError(Here(), "ReadFile", file_errors::kReadFailed));
    }
    if (done == 0) return {};
    // Cuts the part to what was read: 5000 bytes make parts of 4096 and 904, and the next read of
    // zero ends the loop.
    part->Shorten(done);
    record->put(std::move(part));
    if (record->has_error()) return context_.MakeError(Here(), record->take_error());
    if (!context_.chunk(done)) return Common::Error(Here(), file_errors::kCanceled);
  }
}

// Eight bytes for each time, modified first. No flag marks this record, as writing it completes
// the attempt.
Common::Error RepeatingBackuper::WriteTimes() {
  uint8_t bytes[16];
  StoreLe(bytes, FileTimeToUnixMs(entry_.modified));
  StoreLe(bytes + 8, FileTimeToUnixMs(entry_.created));
  return WriteRecord(backup_record_kind::times, bytes);
}
