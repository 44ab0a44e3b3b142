// What an ext file system tells of its use of blocks and inodes, as bitmaps of the whole volume.
// All need its group descriptors.
#pragma once

#include "fs_formats/bitmap.h"
#include "fs_processors/ext/ext_volume.h"

namespace resizer {

// The blocks of the file system's own structures: heads of groups, bitmaps, inode tables.
// CorruptGroupDescriptor when two of them overlap or one lies where it must not.
Bitmap CollectMetadata(const ExtVolume& volume);

// The blocks that the groups' own bitmaps mark as used. A bitmap marked as never written stands for
// its group's `metadata` alone. CorruptBlockBitmap when blocks behind the end are free.
Bitmap ReadBlockBitmaps(ExtVolume& volume, const Bitmap& metadata);

// The inodes in use. CorruptInodeBitmap when one lies where its group says that none do.
Bitmap ReadInodeBitmaps(ExtVolume& volume);

// How many inodes at the start of a group's table may be in use.
uint32_t CountInodesToRead(const ExtVolume& volume, uint32_t group);

// Writes the groups' bitmaps. Counts of what is free, and flags of groups without anything in use,
// change in memory only: in the descriptors and in the superblock. The partition's figures tell how
// far its blocks are in use. An inode table whose group has kInodeBitmapUnused afterwards need not
// be written.
void WriteBitmaps(ExtVolume& volume, const Bitmap& used_blocks, const Bitmap& used_inodes);

}  // namespace resizer
