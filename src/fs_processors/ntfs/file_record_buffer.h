// One file record of a volume: read, checked, changed, written back.
#pragma once

#include <cstdint>
#include <span>

#include "fs_formats/ntfs/file_record.h"
#include "fs_processors/ntfs/ntfs_volume.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

class FileRecordBuffer {
 public:
  explicit FileRecordBuffer(NtfsVolume& volume) : volume_(volume) {}

  // Nothing happens for the record that is held already. CorruptFileRecord: it is damaged;
  // CorruptMFTBitmap: it is in nobody's use, though somebody counts on it.
  void Load(uint64_t number);
  // The same for a record that was read with others: it stays in `image`, which is aligned as for
  // the partition, outlives its use here, and can be loaded from only once.
  void LoadFrom(uint64_t number, std::span<uint8_t> image);
  // After changes that shall not be kept.
  void Invalidate() { loaded_ = false; }

  // All of these need a loaded record.
  ntfs::FileRecord record() const;
  uint64_t number() const { return number_; }
  uint64_t reference() const { return ntfs::MakeReference(number_, record().sequence()); }
  bool is_base() const { return record().base_reference() == 0; }
  uint64_t base_number() const;
  void CheckReference(uint64_t reference) const;  // InvalidFileReference when it means another file

  void Save();
  // Gives the record the form in which it is written, for whoever writes it; it is no longer
  // loaded.
  void Seal();

 private:
  void Check();

  NtfsVolume& volume_;
  AlignedBuffer own_;
  std::span<uint8_t> bytes_;
  uint64_t number_ = 0;
  bool loaded_ = false;
};

}  // namespace resizer
