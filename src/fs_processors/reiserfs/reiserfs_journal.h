// The journal of a ReiserFS partition: transactions, each a list of blocks with their new contents.
// What a crash left there counts before what stands in the blocks themselves.
#pragma once

#include "fs_formats/reiserfs/superblock.h"
#include "fs_processors/block_remap_disk.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

struct ReiserJournal {
  RemapTable table;
  // What its header tells once everything in the table has been written to its place.
  uint32_t last_transaction = 0;
  uint32_t next_position = 0;  // block of the journal
  uint32_t next_mount = 0;
};

// UnfinishedTransactions when a transaction is for blocks that do not exist, or for the journal.
ReiserJournal ReadReiserJournal(FSProcessor& partition, const reiserfs::Superblock& superblock);

// The partition with its journal replayed; CommitReplay empties the journal.
std::unique_ptr<BlockRemapDisk> MakeReiserReplayDisk(const PartitionInfo& partition,
                                                     const reiserfs::Layout& layout,
                                                     const ReiserJournal& journal);

}  // namespace resizer
