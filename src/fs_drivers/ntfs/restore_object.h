// Makes a file or folder what the records of a backup say.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ntfs/file_object.h"
#include "platform/backup_stream_id.h"

namespace ntfs {

class RestoreObject final : public FileSystemDriver::RestoreObject {
 public:
  // `flags`: those of RestoreRequest.
  RestoreObject(NTFSFileObject file, uint32_t flags);

  void Write(backup_record_kind record, std::span<const uint8_t> piece) override;
  void EndRecord() override;

 private:
  // Moves bytes from `piece` until `collected_` has `size`. True when it has.
  bool Collect(std::span<const uint8_t>& piece, uint64_t size);

  void WriteBackupData(std::span<const uint8_t> piece);
  void BeginStream();
  void WriteStream(std::span<const uint8_t>& piece);
  void EndStream();
  void WriteData(std::span<const uint8_t> bytes);

  NTFSFileObject file_;
  const uint32_t flags_;
  std::vector<uint8_t> collected_;  // the start of something that came in pieces

  // Of the stream in a record of backup data.
  enum class State { kHeader, kName, kData } state_ = State::kHeader;
  platform::BackupStreamId stream_;
  uint64_t remaining_ = 0;
  std::u16string attribute_;
  uint64_t position_ = 0;        // in the attribute
  uint64_t plain_position_ = 0;  // of a record of plain data
};

}  // namespace ntfs
