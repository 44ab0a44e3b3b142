// The file records of a volume, which together are the data of its first file.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "fs_drivers/ntfs/allocation_bitmap.h"
#include "fs_formats/ntfs/file_record.h"

namespace ntfs {

class BaseFileRecord;
class NTFSDriver;
class Stream;

class Mft {
 public:
  explicit Mft(NTFSDriver& driver);
  ~Mft();

  // Before anything else.
  void Open();

  // A whole record without its update sequence, and sound. It may be out of use.
  std::vector<uint8_t> Read(uint64_t number);
  // Counts up the record's update sequence.
  void Write(uint64_t number, std::span<uint8_t> record);

  // Others do not mount a volume whose copies of records differ from them.
  void RenewMirror();

  // An empty record that is now in use.
  struct New {
    uint64_t number;
    std::vector<uint8_t> bytes;
  };
  New Allocate();
  // For the MFT's own attributes. Those that tell where the records from `end` on lie must
  // themselves lie before it. Nothing when all of these are taken.
  std::optional<New> AllocateForItself(uint64_t end);
  // Records of the system's own files stay.
  void Free(uint64_t number);

 private:
  void ReadRaw(uint64_t number, std::span<uint8_t> record);
  uint64_t RecordCount();
  AllocationBitmap& Used();
  Stream* MirrorOf(uint64_t number);
  void WriteMirror(uint64_t number, std::span<const uint8_t> protected_record);
  std::optional<New> TakeFree(uint64_t end);
  bool IsForMft(uint64_t number, FileRecord record);
  New Format(uint64_t number, uint16_t sequence);
  std::vector<uint8_t> EmptyRecord(uint64_t number, uint16_t sequence);
  void Grow();

  NTFSDriver& driver_;
  const uint32_t record_size_;
  std::shared_ptr<BaseFileRecord> file_;
  Stream* data_ = nullptr;
  std::shared_ptr<BaseFileRecord> mirror_;
  std::unique_ptr<AllocationBitmap> used_;
};

}  // namespace ntfs
