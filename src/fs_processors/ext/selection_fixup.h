// Makes an ext file system that lacks some of its files consistent where it stands.
#pragma once

#include "fs_processors/ext/ext_volume.h"

namespace resizer {

// `kept_files` are the inodes that stay. Everything is checked before the first write; from then
// on only a failure to write can stop it. The volume was loaded.
void KeepOnly(ExtVolume& volume, const Bitmap& kept_files);

}  // namespace resizer
