// The records of a file or folder, as a backup keeps them: its attributes, its times, the streams
// that Windows makes of the rest, and, for an encrypted one, its raw data.
#pragma once

#include <deque>
#include <string>

#include "fs_drivers/ntfs/file_object.h"
#include "fs_drivers/record_sequence.h"

namespace ntfs {

class BackupObject final : public RecordSequence {
 public:
  // `flags`: those of BackupRequest.
  BackupObject(NTFSFileObject file, uint32_t flags);

 private:
  // An encrypted stream, of which each block is made when its turn comes: a file on a small volume
  // may have holes of any size.
  struct EncryptedStream {
    Stream* stream;
    Bytes header;  // until it is added
    uint64_t size;
    uint64_t unit;  // in which the data is stored, 0 when all of it is there
    std::vector<AllocatedRange> ranges;
    size_t range = 0;     // the first that does not end before the next block
    uint64_t offset = 0;  // of the next block
  };

  void AddAttributes();
  void AddTimes();
  void AddStream(platform::BackupStream id, uint32_t attributes, std::span<const uint8_t> data);
  void AddObjectId();
  void AddData(Stream& stream);
  void AddEncryptedHeader();
  void AddEncryptedData(Stream& stream);
  void AddMore() override;
  void AddNextBlock(EncryptedStream& source);
  Bytes EncryptedBlockHeader(const EncryptedStream& source, uint64_t length, bool allocated) const;

  NTFSFileObject file_;
  const uint32_t flags_;
  std::deque<EncryptedStream> encrypted_;
};

}  // namespace ntfs
