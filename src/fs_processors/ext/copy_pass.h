// Writes the contents of one ext file system into the layout of another one, also when both lie on
// the same part of a drive.
#pragma once

#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/ext/journal.h"
#include "fs_processors/ext/target_layout.h"
#include "fs_processors/ext/usage.h"

namespace resizer {

struct CopyRequest {
  ExtVolume& source;  // analysed
  const ExtUsage& usage;
  const JournalEnd& replayed;
  ExtVolume& target;  // made from `layout`
  const ExtTarget& layout;
  bool overlap = false;
};

// Everything that can be refused is refused before the first write.
void CopyFileSystem(const CopyRequest& request);

}  // namespace resizer
