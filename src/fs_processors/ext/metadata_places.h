// Decides where the bitmaps and inode tables of a file system lie that is to be written.
#pragma once

#include "fs_processors/ext/ext_volume.h"

namespace resizer {

// Tells the volume's descriptors, and answers the blocks that the file system takes for itself.
// Where `model` is divided in the same way, its places are kept, each `shift` blocks further on.
Bitmap PlaceMetadata(ExtVolume& volume, const ExtVolume* model = nullptr, int64_t shift = 0);

}  // namespace resizer
