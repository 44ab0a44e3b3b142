// Takes the entries of files that are gone out of a file's indexes.
#pragma once

#include "fs_processors/ntfs/ntfs_maps.h"

namespace resizer {

// Rebuilds each index of `file` that names a file which `kept_files` leaves out: the remaining
// entries become a new tree in the place of the old one. The whole index is read and checked before
// anything is written. CorruptIndex.
void RemoveFromIndexes(FileAttributes& file, const Bitmap& kept_files,
                       const NtfsSystemFiles& special);

// The same for a folder whose names all lie in its root: the root's new value, or nothing when it
// stays as it is.
std::optional<std::vector<uint8_t>> RemoveFromRoot(const NtfsVolume& volume,
                                                   const ntfs::Attribute& root,
                                                   const Bitmap& kept_files);

}  // namespace resizer
