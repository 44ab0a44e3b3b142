// Goes through the inode tables of a volume, in the order in which they lie.
#pragma once

#include <functional>

#include "fs_formats/bitmap.h"
#include "fs_processors/ext/ext_volume.h"

namespace resizer {

// The record is valid during the call.
using UseInode = std::function<void(uint32_t inode, const uint8_t* record)>;

// All inodes that may be in use. Those that never were are not read.
void ForEachInode(ExtVolume& volume, const UseInode& use);

// Those in `inodes`. Parts of the tables without any of them are not read: a backup may lack them.
void ForEachInodeIn(ExtVolume& volume, const Bitmap& inodes, const UseInode& use);

// The next blocks of a group's inode table from `block` on that hold inodes in `inodes`; counted
// from the table's start.
BitRun FindTableBlocks(const ext::Geometry& geometry, const Bitmap& inodes, uint32_t group,
                       uint64_t block);

// Writes zeros to blocks of a group's inode table, counted from its start.
void ClearTable(ExtVolume& volume, uint32_t group, BitRun blocks);

}  // namespace resizer
