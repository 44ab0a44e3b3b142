// Lets a caller choose among the files of an ext file system.
#pragma once

#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/file_filter.h"

namespace resizer {

// Shows every entry to `filter` and answers the inodes to keep: a file that has several names, when
// one of them is kept. Reserved inodes, the journal and /lost+found are kept without asking. Only
// `kept_files` are there. The volume has its journal replayed. Canceled when the filter wants no
// more; CorruptDirectory.
Bitmap SelectFiles(ExtVolume& volume, FileFilter& filter, uint64_t entry_number,
                   const Bitmap& kept_files);

}  // namespace resizer
