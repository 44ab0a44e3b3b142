#include "fs_processors/ntfs/ntfs_maps.h"

#include <algorithm>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/upcase.h"
#include "fs_processors/errors.h"

namespace resizer {

using ntfs::AttributeType;
namespace system_record = ntfs::system_record;

void NtfsSystemFiles::Note(const uint8_t* name, uint64_t number) {
  if (ntfs::RecordNumber(ntfs::file_name::kParent.Get(name)) != system_record::kExtend) return;
  const std::u16string text = ntfs::NameOf(name);
  if (ntfs::NamesEqualIgnoringCase(text, ntfs::kObjectIdFile)) object_ids = number;
  if (ntfs::NamesEqualIgnoringCase(text, ntfs::kReparseFile)) reparse_points = number;
}

Bitmap LoadUsedRecords(NtfsVolume& volume) {
  FileRecordBuffer record(volume);
  record.Load(system_record::kMft);
  std::optional<Bitmap> used =
      FileAttributes(volume, record)
          .LoadBitmap(volume.record_count(), FileAttributes::Residence::kOnDisk,
                      AttributeType::kBitmap);
  if (!used ||
      used->CountSetBits(0, system_record::kFirstUserFile) != system_record::kFirstUserFile) {
    throw CorruptMFTBitmap(Here());
  }
  return std::move(*used);
}

const uint8_t* CheckFileName(const NtfsVolume& volume, const ntfs::Attribute& name) {
  if (!name.resident() || !ntfs::IsSoundFileName(name.value())) throw CorruptFileRecord(Here());
  const uint8_t* value = name.value().data();
  if (ntfs::RecordNumber(ntfs::file_name::kParent.Get(value)) >= volume.record_count()) {
    throw InvalidFileReference(Here());
  }
  return value;
}

FileRecordReader::FileRecordReader(NtfsVolume& volume, uint32_t batch_bytes)
    : volume_(volume),
      batch_(std::clamp<uint64_t>(batch_bytes / volume.record_bytes(), 1, volume.record_count())),
      buffer_(batch_ * volume.record_bytes()) {}

}  // namespace resizer
