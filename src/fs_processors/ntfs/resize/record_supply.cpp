/*
 * Hands out the numbers of free file records and takes them back, through one bitmap of records in
 * use that belongs to the caller. Taking a record sets its bit and reads what the source holds
 * there, to form the new reference. Nothing is written here: giving a record back answers the
 * image that it should get, and storing that is left to the caller.
 */
#include "fs_processors/ntfs/resize/record_supply.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "fs_processors/ntfs/file_record_buffer.h"
#include "fs_processors/ntfs/new_volume.h"

namespace resizer {

namespace file_record = ntfs::file_record;
namespace system_record = ntfs::system_record;

uint64_t RecordSupply::Take() {
  const uint64_t reference = TakeFrom(next_free_);
  next_free_ = ntfs::RecordNumber(reference) + 1;
  return reference;
}

uint64_t RecordSupply::TakeForMft() { return TakeFrom(system_record::kFirstUserFile); }

uint64_t RecordSupply::TakeFrom(uint64_t first) {
  uint64_t number = first;
  while (number < used_.count() && used_.Test(number)) ++number;
  if (number >= used_.count()) throw FullCopyingRequired(Here());
  used_.Set(number);
  AlignedBuffer old(source_.record_bytes());
  source_.ReadRecords(number, 1, old.data());
  const bool was_record = file_record::kMagicField.Get(old.data()) == file_record::kMagic;
  // A changed sequence number makes references to the record's former file stale. Where no file
  // record was, the low 16 bits of the number serve, but never 0: record 65536 gets 1.
  const uint16_t sequence = was_record ? ntfs::NextSequence(file_record::kSequence.Get(old.data()))
                                       : std::max<uint16_t>(number, 1);
  return ntfs::MakeReference(number, sequence);
}

uint64_t RecordSupply::TakeMftExtension() {
  FileRecordBuffer record(source_);
  record.Load(system_record::kMftExtension);
  const bool is_file =
      record.is_base() && record.record().Find(ntfs::AttributeType::kFileName).has_value();
  const bool is_piece = !record.is_base() && record.base_number() != system_record::kMft;
  if (is_file || is_piece) throw FullCopyingRequired(Here());
  return record.reference();
}

std::vector<uint8_t> RecordSupply::GiveBack(uint64_t reference) {
  const uint64_t number = ntfs::RecordNumber(reference);
  uint16_t sequence = ntfs::SequenceNumber(reference);
  if (number >= system_record::kFirstUserFile) {
    // Records before kFirstUserFile keep their sequence number and stay marked as used.
    sequence = ntfs::NextSequence(sequence);
    used_.Clear(number);
    if (number >= kFirstForFiles) next_free_ = std::min(next_free_, number);
  }
  std::vector<uint8_t> image(source_.record_bytes());
  FillUnnamedRecord(ntfs::FileRecord::Format(image, number, sequence), number);
  return image;
}

}  // namespace resizer
