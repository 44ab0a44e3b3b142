// The records of a file or folder, as a backup keeps them: its attributes, its times, the streams
// that Windows makes of the rest, and, for an encrypted one, its raw data.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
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
  // An encrypted stream, of which each block is made when its turn comes: a file on a small volume
  // may have holes of any size.
  struct EncryptedStream {
    Stream* stream;
    uint64_t size;
    uint64_t unit;  // in which the data is stored, 0 when all of it is there
    std::vector<AllocatedRange> ranges;
    size_t range = 0;     // the first that does not end before the next block
    uint64_t offset = 0;  // of the next block
  };
  // Bytes that are known already, then a range of a stream, then encrypted blocks.
  struct Part {
    backup_record_kind record;
    std::vector<uint8_t> bytes;
    Stream* stream = nullptr;
    uint64_t offset = 0;
    uint64_t length = 0;
    bool raw = false;
    std::optional<EncryptedStream> blocks{};
  };

  void AddAttributes();
  void AddTimes();
  void AddStream(platform::BackupStream id, uint32_t attributes, std::span<const uint8_t> data);
  void AddObjectId();
  void AddData(Stream& stream);
  void AddEncryptedHeader();
  void AddEncryptedData(Stream& stream);
  Part NextBlock(EncryptedStream& source) const;
  std::vector<uint8_t> EncryptedBlockHeader(const EncryptedStream& source, uint64_t length,
                                            bool allocated) const;
  void Announce();

  NTFSFileObject file_;
  const uint32_t flags_;
  std::deque<Part> parts_;
};

}  // namespace ntfs
