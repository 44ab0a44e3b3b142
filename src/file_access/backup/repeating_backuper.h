// The backup of one entry, in as many attempts as it takes.
//
// Each step that is done stays done: the next attempt sends only what is missing.
#pragma once

#include <optional>
#include <string>

#include "file_access/backup/backup_context.h"
#include "file_access/backup/backup_stream_copy.h"
#include "file_access/backup/file_handle.h"
#include "file_access/control_requests.h"
#include "platform/backup_calls.h"

class RepeatingBackuper {
 public:
  // All of them outlive the backuper.
  RepeatingBackuper(const BackupRequest& request, BackupContext& context,
                    platform::BackupCalls& calls)
      : request_(request), context_(context), calls_(calls) {}

  // Empty when the entry is backed up.
  Common::Error Attempt();

  // Whether another attempt can do better than the last one.
  bool may_retry() const { return may_retry_; }

 private:
  bool Has(uint32_t flag) const { return request_.flags & flag; }
  bool IsFolder() const { return attributes_ & platform::FILE_ATTRIBUTE_DIRECTORY; }
  bool IsEncrypted() const { return attributes_ & platform::FILE_ATTRIBUTE_ENCRYPTED; }

  Common::Error Examine();
  Common::Error Open(FileHandle& file);
  Common::Error WriteAttributes();
  Common::Error CheckUnchanged();
  Common::Error WriteOwnership();
  Common::Error WriteData(platform::File& file);
  Common::Error WriteEncrypted();
  Common::Error WriteDecrypted();
  Common::Error WriteTimes();

  std::unique_ptr<file_backup_stream> OpenRecord(backup_record_kind kind, Common::Error& error);
  // Once the record has begun, a failure is final: a second one would not undo the first.
  Common::Error WriteRecord(backup_record_kind kind, std::span<const uint8_t> bytes);
  Common::Error Final(Common::Error error);  // a failure that another attempt would meet again

  const BackupRequest& request_;
  BackupContext& context_;
  platform::BackupCalls& calls_;

  platform::DirectoryEntry entry_;
  uint32_t attributes_ = 0;
  bool may_retry_ = true;

  struct Version {
    uint32_t attributes;
    int64_t modified;
    int64_t created;
    bool operator==(const Version&) const = default;
  };
  std::optional<Version> first_seen_;

  bool attributes_written_ = false;
  bool ownership_written_ = false;
  bool data_written_ = false;
  bool content_written_ = false;

  // The record of the backup data, open until all of it is written.
  std::unique_ptr<file_backup_stream> data_record_;
  std::unique_ptr<platform::BackupReader> reader_;
  std::optional<BackupStreamCopy> copy_;
};
