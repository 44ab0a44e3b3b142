// Removes files from a volume where it stands: their records and clusters become free, and their
// names disappear from folders.
//
// The whole volume is read and checked first. Then the log file is wiped, since it could bring old
// states back; then records, bitmaps and indexes are written. Nothing is undone when that fails.
#pragma once

#include "fs_processors/ntfs/ntfs_maps.h"

namespace resizer {

// CorruptMFTBitmap: one of the system's own files is missing, without which there is no volume.
void CheckSelection(const Bitmap& kept_files);

// Keeps the files in `kept_files`, which is checked, and nothing else. `old_layout`: the volume's
// middle cluster holds a copy of the boot sector.
void KeepOnlyFiles(NtfsVolume& volume, const Bitmap& kept_files, bool old_layout);

// Gives a file record back: whoever still refers to its file will notice.
void FreeRecord(const ntfs::FileRecord& record);

}  // namespace resizer
