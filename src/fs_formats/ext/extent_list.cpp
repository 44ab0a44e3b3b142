/*
 * Keeps a file's extents sorted and apart, and looks blocks up by binary search. Insert and
 * MapBlock both build on FindExtent, whose search relies on that order. Append grows the last
 * extent where it can and otherwise goes through Insert.
 */
#include "fs_formats/ext/extent_list.h"

#include <algorithm>
#include <limits>

namespace ext {

namespace {

bool Wraps(uint64_t first, uint32_t length) { return first + length < first; }

}  // namespace

ExtentList ExtentList::FromBlockArray(std::span<const uint64_t> blocks) {
  ExtentList list;
  for (uint64_t logical = 0; const uint64_t physical : blocks) {
    (void)list.Append(logical++, physical);  // in order, so that nothing overlaps
  }
  return list;
}

bool ExtentList::Insert(const Extent& extent) {
  if (extent.length == 0 || Wraps(extent.logical, extent.length) ||
      Wraps(extent.physical, extent.length)) {
    return false;
  }
  const Extent* next = FindExtent(extent.logical);
  // `next` is the first extent that ends behind the new one's start, so no other can be the first
  // to overlap. With [10, 20) present, [5, 10) goes in before it and [5, 11) is refused.
  if (next && next->logical < extent.end()) return false;
  extents_.insert(next ? extents_.begin() + (next - extents_.data()) : extents_.end(), extent);
  mapped_blocks_ += extent.length;
  return true;
}

bool ExtentList::Append(uint64_t logical, uint64_t physical) {
  if (physical == 0) return true;
  if (Wraps(logical, 1) || Wraps(physical, 1)) return false;
  if (!extents_.empty()) {
    Extent& last = extents_.back();
    // The new block has to follow in the file and on the disk alike, and the length must not
    // overflow its 32 bits.
    if (!last.unwritten && last.end() == logical && last.physical + last.length == physical &&
        last.length < std::numeric_limits<uint32_t>::max()) {
      ++last.length;
      ++mapped_blocks_;
      return true;
    }
  }
  return Insert({logical, physical, 1, false});
}

const Extent* ExtentList::FindExtent(uint64_t logical) const {
  // Extents that do not overlap have ends in the same order as their starts, so the ends can be
  // searched.
  const auto found = std::ranges::upper_bound(extents_, logical, {}, &Extent::end);
  return found == extents_.end() ? nullptr : &*found;
}

std::optional<uint64_t> ExtentList::MapBlock(uint64_t logical) const {
  const Extent* extent = FindExtent(logical);
  if (!extent) return std::nullopt;
  return extent->logical <= logical ? extent->physical + (logical - extent->logical) : 0;
}

}  // namespace ext
