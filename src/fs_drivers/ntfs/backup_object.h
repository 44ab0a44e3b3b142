// The records of a file or folder, as a backup keeps them: its attributes, its times, the streams
// that Windows makes of the rest, and, for an encrypted one, its raw data.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <string>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ntfs/file_object.h"
#include "platform/backup_stream_id.h"

namespace ntfs {

class BackupObject final : public FileSystemDriver::BackupObject {
 public:
  // `flags`: those of BackupRequest.
  BackupObject(NTFSFileObject file, uint32_t flags);

  uint64_t Fetch(std::span<uint8_t> buffer) override;

 private:
  // Bytes that are known already, then a range of a stream.
  struct Part {
    backup_record_kind record;
    std::vector<uint8_t> bytes;
    Stream* stream = nullptr;
    uint64_t offset = 0;
    uint64_t length = 0;
    bool raw = false;
  };

  void AddAttributes();
  void AddTimes();
  void AddStream(platform::BackupStream id, uint32_t attributes, std::span<const uint8_t> data);
  void AddObjectId();
  void AddData(Stream& stream);
  void AddEncryptedHeader();
  void AddEncryptedData(Stream& stream);
  std::vector<uint8_t> EncryptedBlockHeader(Stream& stream, uint64_t offset, uint64_t length,
                                            bool allocated, uint64_t unit) const;
  void Announce();

  NTFSFileObject file_;
  const uint32_t flags_;
  std::deque<Part> parts_;
};

}  // namespace ntfs
