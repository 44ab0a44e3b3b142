#include "fs_processors/ntfs/file_record_buffer.h"

#include "fs_formats/ntfs/update_sequence.h"
#include "fs_processors/errors.h"

namespace resizer {

void FileRecordBuffer::Load(uint64_t number) {
  if (loaded_ && number == number_) return;
  loaded_ = false;
  if (own_.size() == 0) own_ = AlignedBuffer(volume_.record_bytes());
  volume_.ReadRecords(number, 1, own_.data());
  bytes_ = own_;
  number_ = number;
  Check();
}

void FileRecordBuffer::LoadFrom(uint64_t number, std::span<uint8_t> image) {
  loaded_ = false;
  bytes_ = image;
  number_ = number;
  Check();
}

void FileRecordBuffer::Check() {
  if (!ntfs::UnprotectFileRecord(bytes_)) throw CorruptFileRecord(Here());
  if (!ntfs::FileRecord(bytes_).in_use()) throw CorruptMFTBitmap(Here());
  if (!ntfs::IsSoundFileRecord(bytes_)) throw CorruptFileRecord(Here());
  loaded_ = true;
}

ntfs::FileRecord FileRecordBuffer::record() const {
  if (!loaded_) {
    ThrowInternalError(Here(), "Internal error: attempt to read non-initialized file record");
  }
  return ntfs::FileRecord(bytes_);
}

uint64_t FileRecordBuffer::base_number() const {
  const uint64_t base = record().base_reference();
  return base == 0 ? number_ : ntfs::RecordNumber(base);
}

void FileRecordBuffer::CheckReference(uint64_t reference) const {
  if (reference != this->reference()) throw InvalidFileReference(Here());
}

void FileRecordBuffer::Seal() {
  std::ranges::fill(bytes_.subspan(record().used_bytes()), 0);
  loaded_ = false;
  ntfs::AddUpdateSequence(bytes_);
}

void FileRecordBuffer::Save() {
  Seal();
  volume_.WriteRecords(number_, 1, bytes_.data());
  if (!ntfs::UnprotectFileRecord(bytes_)) {
    ThrowInternalError(Here(), "Internal error: failed to unpatch file record");
  }
  loaded_ = true;
}

}  // namespace resizer
