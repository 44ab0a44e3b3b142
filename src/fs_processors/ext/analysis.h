// The check that an ext file system goes through before it is copied, resized or repaired: it finds
// out what is in use, and refuses what contradicts itself. Nothing is written.
#pragma once

#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/ext/usage.h"

namespace resizer {

struct ExtAnalysisOptions {
  const Bitmap& kept_files = kAllFiles;  // that are there
  // The file system was checked before: what is in use is enough, without a look into directories.
  bool was_checked = false;
};

// The volume has its group descriptors and its journal replayed. Throws the error that names what
// is damaged.
ExtUsage AnalyzeVolume(ExtVolume& volume, const ExtAnalysisOptions& options);

}  // namespace resizer
