// Replays the journal of an ext file system, at first in memory only: the volume then reads each
// block from its newest copy.
#pragma once

#include <memory>

#include "fs_formats/bitmap.h"
#include "fs_formats/ext/extent_list.h"
#include "fs_processors/block_remap_disk.h"
#include "fs_processors/ext/ext_volume.h"

namespace resizer {

// What to tell the journal when its copies lie where they belong.
struct JournalEnd {
  uint64_t superblock = 0;  // the journal's first block; 0: there is nothing to tell
  uint32_t next_sequence = 0;
  std::vector<uint64_t> log;  // blocks that the replay had to read, without the copies
};

// The journal's blocks. CorruptInode when it is no file without holes.
ext::ExtentList MapJournal(ExtVolume& volume);

// Does nothing to a volume that needs no recovery. Needs the group descriptors, and loads them
// anew. UnfinishedTransactions when the journal cannot be trusted.
JournalEnd ReplayJournal(ExtVolume& volume);

// UnfinishedTransactions when the journal of a volume that needs no recovery is damaged, or holds
// something nevertheless.
void CheckEmptyJournal(ExtVolume& volume);

// Writes the copies to where they belong, empties the journal, and takes back the superblock's mark
// that it needs recovery, in memory only.
void CommitReplay(ExtVolume& volume, const JournalEnd& end);

// Takes the replay out of the volume. Without a need for recovery there is no such disk.
std::unique_ptr<BlockRemapDisk> MakeReplayDisk(ExtVolume& volume, const JournalEnd& end);

}  // namespace resizer
