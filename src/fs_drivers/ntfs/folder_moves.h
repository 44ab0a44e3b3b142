// What makes moves of folders sound on a volume whose host is killed meanwhile. A file may have
// several names; but who deletes what is in a folder loses it under the folder's other name, too.
//
// A folder has two names only while it moves, and the newer one is marked. The folder's record
// knows both: one of them counts, always the same, and nobody sees the other, which goes with the
// next change that meets it. Without the mark, a listing would have to read the record of each
// folder in it.
#pragma once

#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/index.h"

namespace ntfs {

// Whether an entry of a folder is such a name of another folder that does not count. Of one that
// cannot be read, it does.
bool IsLeftOver(NTFSDriver& driver, const IndexCursor& entry);

// Takes away all names of a folder but the one that counts. Within a change.
void FinishMove(NTFSDriver& driver, BaseFileRecord& folder);

}  // namespace ntfs
