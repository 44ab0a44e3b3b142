// Inodes of files that come into being with a file system.
#pragma once

#include <vector>

#include "fs_formats/ext/inode_time.h"
#include "fs_processors/ext/ext_volume.h"

namespace resizer {

// Its times are that of the superblock's last writing. It has no blocks yet.
inline std::vector<uint8_t> MakeInode(const ExtVolume& volume, uint16_t mode, uint16_t links,
                                      uint64_t size) {
  const uint32_t now = volume.superblock().Get(ext::superblock::kWriteTime);
  std::vector<uint8_t> record(volume.geometry().inode_size);
  ext::inode::kMode.Set(record.data(), mode);
  ext::inode::kFileSize.Set(record.data(), size);
  ext::inode::kLinkCount.Set(record.data(), links);
  for (const ext::TimeField& time : {ext::kAccessed, ext::kChanged, ext::kModified}) {
    time.seconds.Set(record.data(), now);
  }
  return record;
}

}  // namespace resizer
