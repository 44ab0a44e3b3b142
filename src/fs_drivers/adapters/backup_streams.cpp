#include "fs_drivers/adapters/backup_streams.h"

#include <utility>
#include <vector>

#include "file_access/posix_attributes.h"
#include "fs_drivers/adapters/file_reference.h"
#include "fs_drivers/failure.h"
#include "kernel/bytes.h"
#include "kernel/errors/borders.h"
#include "platform/backup_calls.h"
#include "platform/folders.h"

namespace {

using DirectoryObject = FileSystemDriver::DirectoryObject;
using FileReference = FileSystemDriver::FileReference;

constexpr size_t kRestorePiece = 256 * 1024;

// Leaves the driver's lock for the length of a scope.
class WithoutLock {
 public:
  explicit WithoutLock(FileSystemDriver& driver) : lock_(driver.ObjectLock()) { lock_.Leave(); }
  ~WithoutLock() { lock_.Enter(); }
  WithoutLock(const WithoutLock&) = delete;
  WithoutLock& operator=(const WithoutLock&) = delete;

 private:
  CriticalSection& lock_;
};

// Tells the requester how far things are, and asks whether to go on.
class Progress {
 public:
  explicit Progress(backup_handler* handler) : handler_(handler) {}

  void ThrowIfCancelled() const {
    if (handler_ && handler_->cancelled()) Fail(Here(), file_errors::kCanceled);
  }
  void Add(uint64_t bytes) {
    total_ += bytes;
    if (handler_) handler_->progress(total_);
  }

 private:
  backup_handler* const handler_;
  uint64_t total_ = 0;
};

}  // namespace

void BackupToStream(const std::shared_ptr<FileSystemDriver>& driver,
                    std::shared_ptr<DirectoryObject> folder,
                    std::unique_ptr<FileSystemDriver::IteratorObject> child,
                    const BackupRequest& request) {
  if (!driver->CanBackup()) Fail(Here(), file_errors::kNotSupported);

  std::unique_ptr<FileReference> file;  // keeps it open
  std::unique_ptr<FileSystemDriver::BackupObject> source;
  if (child && child->GetKind() == object_kind::file) {
    file = std::make_unique<FileReference>(driver, folder->OpenFileAt(*child), false, false);
    source = file->object().CreateBackupObject(request.flags);
  } else {
    if (child && IsFolderKind(child->GetKind())) {
      folder = driver->GetDirectoryObject(folder->LookupSubdirectory(child->GetName()));
      child = nullptr;
    }
    source = folder->CreateBackupObject(child.get(), request.flags);
  }

  Progress progress(request.handler);
  std::unique_ptr<file_backup_stream> record;
  backup_record_kind kind = backup_record_kind::none;
  bool idle = false;  // the last fetch brought nothing
  while (source->record() != backup_record_kind::none) {
    std::unique_ptr<raw_data> part;
    {
      const WithoutLock pause(*driver);
      progress.ThrowIfCancelled();
      if (source->record() != kind) {
        kind = source->record();
        record = nullptr;
        record = request.sink->open_record(kind);
        if (!record) ThrowRecorded(*request.sink);
        if (!record) Fail(Here(), file_errors::kBackupFailed);
      }
      part = record->create(source->piece_size());
      if (!part) Fail(Here(), file_errors::kNoMemory);
    }

    const uint64_t asked = source->piece_size();
    const uint64_t size = source->Fetch({part->data(), part->size()});
    if (size == 0) {
      // Asking the same again would bring the same.
      const bool moved_on = source->record() != kind || source->piece_size() != asked;
      if (idle && !moved_on) Fail(Here(), file_errors::kFileCorrupted);
      idle = !moved_on;
      continue;
    }
    idle = false;

    const WithoutLock pause(*driver);
    part->Shorten(size);
    record->put(std::move(part));
    ThrowRecorded(*record);
    progress.Add(size);
  }
  const WithoutLock pause(*driver);
  record = nullptr;
}

namespace {

// The file or directory that a restore makes, or opens, once its records tell that it is one.
class RestoredEntry {
 public:
  RestoredEntry(const std::shared_ptr<FileSystemDriver>& driver,
                std::shared_ptr<DirectoryObject> folder, std::u16string_view name, uint32_t flags)
      : driver_(driver), folder_(std::move(folder)), name_(name), flags_(flags) {}

  void Write(backup_record_kind kind, std::span<const uint8_t> piece) {
    if (kind == backup_record_kind::posix_attributes) return RequireFileOrFolder(piece);
    if (!target_ && TellsNoContent(kind, piece)) {
      waiting_.push_back({kind, {piece.begin(), piece.end()}});
      return;
    }
    if (!target_) Create(kind);
    target_->Write(kind, piece);
  }
  void EndRecord() {
    if (target_) target_->EndRecord();
  }

  // Hands over what the file still holds back, while somebody hears of a failure.
  void Finish() {
    if (!target_ && waiting_.empty()) Fail(Here(), file_errors::kFileCorrupted);
    if (!target_) Create(backup_record_kind::none);
    target_ = nullptr;
    if (file_) file_->object().Flush();
  }

 private:
  // Before anything is made, or an older file emptied. Drivers that restore have no place for the
  // rest of this record; a link they only take as backup data.
  void RequireFileOrFolder(std::span<const uint8_t> posix_attributes) {
    const auto posix = PosixAttributes::FromBytes(posix_attributes);
    if (!posix) Fail(Here(), file_errors::kFileCorrupted);
    is_link_ = posix->kind == object_kind::file_symlink;
    if (!is_link_ && posix->kind != object_kind::file && posix->kind != object_kind::folder) {
      Fail(Here(), file_errors::kNotSupported);
    }
  }

  // What is in an encrypted file comes late, and may be refused.
  bool TellsNoContent(backup_record_kind kind, std::span<const uint8_t> record) {
    if (kind == backup_record_kind::attributes && waiting_.empty()) {
      if (record.size() < 4) Fail(Here(), file_errors::kFileCorrupted);
      attributes_ = LoadLe<uint32_t>(record.data());
      return true;
    }
    constexpr size_t kMostWaiting = 16;  // sound files bring three
    if (IsFolder() || !(attributes_ & platform::FILE_ATTRIBUTE_ENCRYPTED) ||
        waiting_.size() == kMostWaiting) {
      return false;
    }
    return kind == backup_record_kind::times ||
           (kind == backup_record_kind::backup_data && record.size() < kRestorePiece &&
            !platform::HoldsContent(record));
  }

  // `next` follows on the records that tell what the entry is.
  void Create(backup_record_kind next) {
    if (is_link_ && next != backup_record_kind::backup_data) {
      Fail(Here(), file_errors::kNotSupported);
    }
    if (next == backup_record_kind::encrypted_data && !IsFolder()) {
      Fail(Here(), file_errors::kDecipherFailed);
    }
    if (IsFolder()) {
      folder_->CreateDirectory(name_);
      folder_ = driver_->GetDirectoryObject(folder_->LookupSubdirectory(name_));
      target_ = folder_->CreateRestoreObject(flags_);
    } else {
      file_ = std::make_unique<FileReference>(driver_, folder_->CreateFile(name_), true, false);
      target_ = file_->object().CreateRestoreObject(flags_);
    }
    for (const auto& [kind, bytes] : waiting_) {
      target_->Write(kind, bytes);
      target_->EndRecord();
    }
  }
  bool IsFolder() const { return attributes_ & platform::FILE_ATTRIBUTE_DIRECTORY; }

  const std::shared_ptr<FileSystemDriver>& driver_;
  std::shared_ptr<DirectoryObject> folder_;
  const std::u16string_view name_;
  const uint32_t flags_;
  std::vector<std::pair<backup_record_kind, std::vector<uint8_t>>> waiting_;  // for a target
  uint32_t attributes_ = 0;
  bool is_link_ = false;
  std::unique_ptr<FileReference> file_;
  std::unique_ptr<FileSystemDriver::RestoreObject> target_;
};

}  // namespace

void RestoreFromStream(const std::shared_ptr<FileSystemDriver>& driver,
                       std::shared_ptr<DirectoryObject> folder, std::u16string_view name,
                       const RestoreRequest& request) {
  if (!driver->CanRestore()) Fail(Here(), file_errors::kNotSupported);

  RestoredEntry entry(driver, std::move(folder), name, request.flags);
  Progress progress(request.handler);
  std::vector<uint8_t> buffer(kRestorePiece);
  std::unique_ptr<i_file> record;
  for (;;) {
    backup_record_kind kind = backup_record_kind::none;
    uint64_t size = 0;
    bool first = true;
    {
      const WithoutLock pause(*driver);
      record = nullptr;
      record = request.source->next_record(kind);
      if (!record) ThrowRecorded(*request.source);
    }
    if (!record) break;
    do {
      {
        const WithoutLock pause(*driver);
        progress.ThrowIfCancelled();
        record->read(buffer.data(), buffer.size(), size);
        ThrowRecorded(*record);
      }
      if (size > 0 || first) entry.Write(kind, {buffer.data(), size});
      if (size > 0) progress.Add(size);
      first = false;
    } while (size > 0);
    entry.EndRecord();
  }
  entry.Finish();
}
