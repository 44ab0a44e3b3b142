// What must hold for every inode in use, whatever its blocks hold.
#pragma once

#include "fs_processors/ext/ext_volume.h"

namespace resizer {

enum class InodeState {
  kUsed,
  kDeleted,  // unlinked but still open when the file system was left: its blocks are free
};

// CorruptInode, or InvalidBlockList for a block of extended attributes that cannot be one.
// `to_truncate` files have a link of a chain in place of their deletion time.
void CheckInode(const ExtVolume& volume, uint32_t inode, const uint8_t* record, InodeState state,
                bool to_truncate);

// Whether a directory's links are no longer counted, because it has had too many.
bool HasUncountedLinks(const ExtVolume& volume, const uint8_t* directory);

inline uint16_t TypeOf(const uint8_t* record) {
  return ext::inode::kMode.Get(record) & ext::inode::kTypeMask;
}

// The inodes that the superblock chains because their deletion or truncation was not finished.
// CorruptInode when the chain is broken.
struct Orphans {
  std::vector<uint32_t> deleted;  // both sorted
  std::vector<uint32_t> to_truncate;
};
Orphans ReadOrphans(ExtVolume& volume);

}  // namespace resizer
