// Writes a new, empty ext file system: the root, and lost+found in it.
#pragma once

#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/ext/target_layout.h"

namespace resizer {

// `volume` was made from `layout`.
void WriteNewFileSystem(ExtVolume& volume, const ExtTarget& layout);

}  // namespace resizer
