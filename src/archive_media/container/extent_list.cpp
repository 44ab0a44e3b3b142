#include "archive_media/container/extent_list.h"

#include <algorithm>

namespace backupmedia {

namespace {

using Place = std::vector<BlockExtent>::iterator;

// The part of `extent` from logical block `from` on.
BlockExtent TailOf(const BlockExtent& extent, uint64_t from) {
  const uint64_t skipped = from - extent.first;
  return {from, extent.physical + skipped, extent.count - skipped};
}

// Unmaps [first, end); answers where an extent for that range belongs.
Place CutOut(std::vector<BlockExtent>& extents, uint64_t first, uint64_t end, bool& changed) {
  Place next = std::ranges::lower_bound(extents, first, {}, &BlockExtent::first);
  if (next != extents.begin() && next[-1].end() > first) {
    BlockExtent& previous = next[-1];
    const BlockExtent whole = previous;
    previous.count = first - previous.first;
    changed = true;
    if (whole.end() > end) return extents.insert(next, TailOf(whole, end));
  }

  const Place rest =
      std::find_if(next, extents.end(), [&](const BlockExtent& e) { return e.end() > end; });
  changed |= rest != next;
  next = extents.erase(next, rest);
  if (next != extents.end() && next->first < end) {
    *next = TailOf(*next, end);
    changed = true;
  }
  return next;
}

bool Continues(const BlockExtent& extent, const BlockExtent& next) {
  return extent.end() == next.first && extent.physical_end() == next.physical;
}

}  // namespace

bool EnterExtent(std::vector<BlockExtent>& extents, const BlockExtent& added) {
  // Room for what may be inserted, so that no failure comes when an extent is already cut.
  if (extents.capacity() < extents.size() + 2) extents.reserve(2 * extents.size() + 2);

  bool changed = false;
  Place place = CutOut(extents, added.first, added.end(), changed);
  if (added.physical == 0) return changed;

  if (place != extents.begin() && Continues(place[-1], added)) {
    place[-1].count += added.count;
    --place;
  } else {
    place = extents.insert(place, added);
  }
  const Place next = place + 1;
  if (next != extents.end() && Continues(*place, *next)) {
    place->count += next->count;
    extents.erase(next);
  }
  return true;
}

}  // namespace backupmedia
