// Writes a new, empty NTFS volume.
#pragma once

#include "fs_formats/ntfs/file_record.h"
#include "fs_processors/ntfs/ntfs_volume.h"
#include "fs_processors/ntfs/volume_layout.h"

namespace resizer {

// What a new volume is called and how it is left behind.
struct NewVolumeTraits {
  std::u16string label;
  bool dirty = false;  // to be checked at the next mount
};

// Everything but the boot area, for a volume of `shape`, whose figures are complete.
void WriteNewVolume(FSProcessor& partition, const NewVolumeShape& shape,
                    const NewVolumeTraits& traits);

// Fills an empty record that has no file: it is kept for the system or, behind its records, free.
void FillUnnamedRecord(const ntfs::FileRecord& record, uint64_t number);

}  // namespace resizer
