#include "fs_formats/ntfs/index.h"

#include <algorithm>

#include "fs_formats/ntfs/update_sequence.h"
#include "kernel/rounding.h"

namespace ntfs {

std::optional<uint32_t> CountChildren(std::span<uint8_t> node, uint32_t record_vcns) {
  using namespace index_entry;
  if (node.size() < index_node::kHeader || record_vcns == 0) return std::nullopt;
  const uint32_t first = index_node::kFirstEntry.Get(node.data());
  const uint32_t used = index_node::kUsed.Get(node.data());
  if (index_node::kAllocated.Get(node.data()) != node.size() || used > node.size() ||
      first < index_node::kHeader || first >= used) {
    return std::nullopt;
  }
  const bool has_children = index_node::kFlags.Get(node.data()) & index_node::kHasChildren;
  uint32_t children = 0;
  uint32_t remaining = used - first;
  for (IndexEntry entry = FirstEntry(node.data());; entry = entry.next()) {
    if (remaining < kKey) return std::nullopt;
    const uint32_t needed = kKey + kKeyLength.Get(entry.bytes()) + (has_children ? 8 : 0);
    if (entry.has_child() != has_children || entry.length() > remaining ||
        entry.length() < needed) {
      return std::nullopt;
    }
    if (has_children) {
      if (entry.child() % record_vcns != 0) return std::nullopt;
      ++children;
    }
    remaining -= entry.length();
    if (entry.is_last()) break;
  }
  if (remaining != 0) return std::nullopt;
  return children;
}

bool UnprotectIndexRecord(std::span<uint8_t> record, uint64_t vcn) {
  using namespace index_record;
  if (record.size() < update_sequence::kStride || kMagicField.Get(record.data()) != kMagic ||
      kVcn.Get(record.data()) != vcn ||
      !RemoveUpdateSequence(record, update_sequence::kFirstInIndexRecord)) {
    return false;
  }
  const uint64_t sequence_end = update_sequence::kOffset.Get(record.data()) +
                                2 * uint64_t{update_sequence::kCount.Get(record.data())};
  return kNode + uint64_t{index_node::kFirstEntry.Get(record.data() + kNode)} >= sequence_end;
}

void FormatIndexRecord(std::span<uint8_t> record, uint64_t vcn) {
  using namespace index_record;
  std::ranges::fill(record, 0);
  const uint16_t count = record.size() / update_sequence::kStride + 1;
  kMagicField.Set(record.data(), kMagic);
  update_sequence::kOffset.Set(record.data(), kUpdateSequence);
  update_sequence::kCount.Set(record.data(), count);
  StoreLe<uint16_t>(record.data() + kUpdateSequence, 1);
  kVcn.Set(record.data(), vcn);
  uint8_t* node = record.data() + kNode;
  const uint32_t first = RoundUp(kUpdateSequence + 2 * count, 8) - kNode;
  index_node::kFirstEntry.Set(node, first);
  index_node::kUsed.Set(node, first);
  index_node::kAllocated.Set(node, record.size() - kNode);
}

std::strong_ordering CompareNumbers(std::span<const uint8_t> a, std::span<const uint8_t> b) {
  const size_t common = std::min(a.size(), b.size()) / 4 * 4;
  for (size_t i = 0; i < common; i += 4) {
    const auto order = LoadLe<uint32_t>(&a[i]) <=> LoadLe<uint32_t>(&b[i]);
    if (order != 0) return order;
  }
  return a.size() <=> b.size();
}

}  // namespace ntfs
