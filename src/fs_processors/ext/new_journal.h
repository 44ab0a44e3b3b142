// Makes the journal of a file system that is being written.
#pragma once

#include <vector>

#include "fs_processors/ext/block_allocator.h"
#include "fs_processors/ext/ext_volume.h"

namespace resizer {

struct NewJournal {
  std::vector<uint64_t> blocks;
  std::vector<uint64_t> mapping;  // blocks that tell where those lie
};

// `most_mapping`: that were planned for mapping it.
NewJournal AllocateJournal(const ExtVolume& volume, ExtBlockAllocator& allocator, uint32_t blocks,
                           uint32_t most_mapping);

// Writes an empty journal and its inode. The inode's block in the table was written before.
void WriteJournal(ExtVolume& volume, const NewJournal& journal);

// The superblock keeps a copy of the journal's block map.
void BackUpJournalInode(ExtVolume& volume);

}  // namespace resizer
