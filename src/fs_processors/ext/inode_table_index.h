// Finds the inodes in a block of an inode table.
#pragma once

#include <algorithm>
#include <vector>

#include "fs_processors/ext/ext_volume.h"

namespace resizer {

class InodeTableIndex {
 public:
  explicit InodeTableIndex(const ExtVolume& volume)
      : length_(volume.geometry().InodeTableBlocks()) {
    for (uint32_t group = 0; group < volume.geometry().group_count; ++group) {
      tables_.push_back({volume.descriptors().Get(group, ext::descriptor::kInodeTable), group});
    }
    std::ranges::sort(tables_, {}, &Table::start);
  }

  // The block's number among all table blocks in the order of their inodes; kNotFound for others.
  uint64_t Find(uint64_t block) const {
    const auto behind = std::ranges::upper_bound(tables_, block, {}, &Table::start);
    if (behind == tables_.begin()) return kNotFound;
    const Table& table = *(behind - 1);
    if (block - table.start >= length_) return kNotFound;
    return uint64_t{table.group} * length_ + (block - table.start);
  }

 private:
  struct Table {
    uint64_t start;
    uint32_t group;
  };

  const uint64_t length_;
  std::vector<Table> tables_;
};

}  // namespace resizer
