// Writes a new, empty NTFS volume.
#pragma once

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

}  // namespace resizer
