/*
 * Checks and rewrites the records of a node, which grow from the descriptor upwards while their
 * offsets grow down from the end. One offset more than there are records marks where free space
 * begins, so each record's size is the difference of two offsets.
 */
#include "fs_formats/hfsplus/btree_node.h"

#include <algorithm>

namespace hfsplus {

using namespace btree_node;

BTreeNode::BTreeNode(size_t size, Kind kind, uint8_t height) : bytes_(size) {
  kKind.Set(&bytes_[0], static_cast<uint8_t>(kind));
  kHeight.Set(&bytes_[0], height);
  SetRecords({});
}

bool BTreeNode::HasSoundRecords() const {
  const size_t count = record_count();
  if (kDescriptorSize + 2 * (count + 1) > bytes_.size()) return false;
  size_t end = kDescriptorSize;
  for (size_t i = 0; i <= count; ++i) {
    const size_t offset = Offset(i);
    // Strictly rising offsets keep the subtraction in record() from wrapping.
    if (i == 0 ? offset != kDescriptorSize : offset <= end) return false;
    if (offset % 2 != 0 || offset > OffsetPlace(count)) return false;
    end = offset;
  }
  return true;
}

void BTreeNode::SetRecords(std::span<const Record> records) {
  size_t offset = kDescriptorSize;
  for (size_t i = 0; i < records.size(); ++i) {
    StoreBe(&bytes_[OffsetPlace(i)], static_cast<uint16_t>(offset));
    std::ranges::copy(records[i], &bytes_[offset]);
    offset += records[i].size();
  }
  // Start of the offsets: 504 for three records in 512 bytes. Clearing up to here removes remains
  // of earlier records.
  const size_t free_space = OffsetPlace(records.size());
  std::fill(bytes_.begin() + static_cast<ptrdiff_t>(offset),
            bytes_.begin() + static_cast<ptrdiff_t>(free_space), uint8_t{0});
  StoreBe(&bytes_[free_space], static_cast<uint16_t>(offset));
  kRecordCount.Set(&bytes_[0], static_cast<uint16_t>(records.size()));
}

}  // namespace hfsplus
