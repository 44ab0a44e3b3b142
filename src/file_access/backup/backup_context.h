// What the steps of one backup or restore share: the way to its handler and the wrapping of its
// failures.
#pragma once

#include <cstdint>
#include <string>

#include "file_access/backup_records.h"

// Told the size of each piece that a copy moves; false asks the copy to stop as cancelled.
class ChunkNTBackupStreamCallback {
 public:
  virtual ~ChunkNTBackupStreamCallback() = default;
  virtual bool chunk(uint64_t bytes) = 0;
};

class BackupContext : public ChunkNTBackupStreamCallback {
 public:
  enum class Direction { kBackup, kRestore };
  // What kind of call failed, in the error's field "Hints".
  enum Hints : uint64_t { kFileCall = 1, kEncryptedFileCall = 3 };

  // `handler` may be null. It and `path` outlive the context.
  BackupContext(backup_handler* handler, const std::u16string& path, Direction direction)
      : handler_(handler), path_(path), direction_(direction) {}

  bool chunk(uint64_t bytes) override;

  // "Backing up failed" or "recovering failed", with the path and this cause.
  Common::Error MakeError(ErrorSiteId site, Common::Error cause, Hints hints = kFileCall) const;

  // The handler's answer to a failure; without a handler, to give up.
  backup_handler::answer Ask(const Common::Error& error) const;

  const std::u16string& path() const { return path_; }

 private:
  backup_handler* const handler_;
  const std::u16string& path_;
  const Direction direction_;
  uint64_t total_ = 0;
};

// The first link of the chain that has this code; empty when none has.
Common::Error FindErrorCode(Common::Error chain, CodedMessage message);
