// Which blocks of an ext file system a backup has to store, and which of its files have changed
// since the one before.
#pragma once

#include <vector>

#include "fs_processors/ext/ext_volume.h"

namespace resizer {

// Takes the file system's structures that hold nothing out of `blocks`: bitmaps and parts of inode
// tables that were never written, bad blocks, and copies of descriptors for groups to come.
void RemoveEmptyMetadata(ExtVolume& volume, Bitmap& blocks);

// The blocks that are in use. CorruptBlockBitmap when a structure of the file system is not among
// them.
Bitmap FindUsedBlocks(ExtVolume& volume);

// The same, as a volume tells that was frozen for a backup. The file system needs no recovery.
Bitmap FindUsedBlocks(ExtVolume& volume, Fdisk::SnapshotVolume& snapshot);

// The blocks of some files, and the structures that are needed with them. The rest of the inode
// tables, and all bitmaps, are to be made anew.
Bitmap FindBlocksOf(ExtVolume& volume, const Bitmap& inodes);

// The inodes in use, without those of files that were deleted while open.
Bitmap FindFiles(ExtVolume& volume);

struct HashOptions {
  const Bitmap* inodes = nullptr;        // to look at
  uint32_t chunk_size = 0;               // blocks; from 2 upward, the starts of chunks are found
  std::vector<uint64_t> without_digest;  // inodes, sorted
  // Blocks of the journal that a replay reads.
  std::vector<uint64_t> journal_blocks;
};

// Compares each file with its digest in `hash`, which then holds the new ones. A digest stands for
// the inode and for where its blocks lie, not for their contents.
MetadataBitmaps HashFiles(ExtVolume& volume, const HashOptions& options, IncrementalHash& hash);

}  // namespace resizer
