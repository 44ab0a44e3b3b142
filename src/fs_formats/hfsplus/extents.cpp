/*
 * Maps blocks of a fork to blocks of the volume. extents_ and starts_ run in parallel and total_
 * is the sum of the counts, so each change has to keep all three in step.
 */
#include "fs_formats/hfsplus/extents.h"

#include <algorithm>

namespace hfsplus {

bool ExtentsDescriptorArray::AppendGroup(const uint8_t* group, uint32_t volume_blocks) {
  for (size_t i = 0; i < kGroupLength; ++i, group += 8) {
    const Extent extent{LoadBe<uint32_t>(group), LoadBe<uint32_t>(group + 4)};
    if (extent == Extent{}) break;
    // The sums are formed in 64 bits, as 32 could wrap and pass. Extents accepted before a failure
    // stay in the array.
    if (extent.start == 0 || extent.count == 0 || extent.End() > volume_blocks ||
        uint64_t{total_} + extent.count > volume_blocks) {
      return false;
    }
    Push(extent);
  }
  return true;
}

void ExtentsDescriptorArray::Append(Extent extent) {
  // Joining leaves starts_ as it is, since the extent still begins at the same block of the fork.
  if (!extents_.empty() && extents_.back().End() == extent.start) {
    extents_.back().count += extent.count;
    total_ += extent.count;
  } else {
    Push(extent);
  }
}

void ExtentsDescriptorArray::Push(Extent extent) {
  extents_.push_back(extent);
  starts_.push_back(total_);
  total_ += extent.count;
}

std::optional<Extent> ExtentsDescriptorArray::Map(uint32_t fork_block) const {
  if (fork_block >= total_) return std::nullopt;
  // Finds the last extent that starts at or before the block. With starts 0, 10 and 30, block 12
  // gives index 1 and skips 2.
  const size_t index = std::ranges::upper_bound(starts_, fork_block) - starts_.begin() - 1;
  const uint32_t skipped = fork_block - starts_[index];
  return Extent{extents_[index].start + skipped, extents_[index].count - skipped};
}

std::vector<Extent> ExtentsDescriptorArray::Truncate(uint32_t keep) {
  std::vector<Extent> removed;
  while (total_ > keep) {
    Extent& last = extents_.back();
    const uint32_t cut = std::min(last.count, total_ - keep);
    last.count -= cut;
    total_ -= cut;
    // The count is already reduced, so this is the first block cut off. Pieces come out last
    // extent first: counts 10 and 20 with keep 5 give the 20, then 5.
    removed.push_back({last.start + last.count, cut});
    if (last.count == 0) {
      extents_.pop_back();
      starts_.pop_back();
    }
  }
  return removed;
}

std::array<uint8_t, ExtentsDescriptorArray::kGroupBytes> ExtentsDescriptorArray::Group(
    size_t group) const {
  std::array<uint8_t, kGroupBytes> bytes{};
  for (size_t i = 0; i < kGroupLength && group * kGroupLength + i < extents_.size(); ++i) {
    const Extent& extent = extents_[group * kGroupLength + i];
    StoreBe(&bytes[i * 8], extent.start);
    StoreBe(&bytes[i * 8 + 4], extent.count);
  }
  return bytes;
}

}  // namespace hfsplus
