/*
 * Collects byte ranges as a map from start to end, kept free of overlaps, and sends them to the
 * archive in ascending order as requests to preload.
 */
#include "image_engine/streams/range_set.h"

#include <algorithm>

#include "archive_media/archive_requests.h"
#include "image_engine/image_io.h"

namespace resizer {

void RangeSet::Insert(uint64_t start, uint64_t length) {
  // Requests carry signed 64-bit offsets, so ranges are cut at the highest of these, which also
  // keeps the end from overflowing.
  constexpr uint64_t kLastPosition = INT64_MAX;
  if (length == 0 || start >= kLastPosition) return;
  uint64_t end = start + std::min(length, kLastPosition - start);

  auto next = ranges_.upper_bound(start);
  // The range before reaches the new one, so its start is taken over and the loop below absorbs
  // it: 0 to 10 and 10 to 20 become 0 to 20.
  if (next != ranges_.begin() && std::prev(next)->second >= start) {
    --next;
    start = next->first;
  }
  while (next != ranges_.end() && next->first <= end) {
    end = std::max(end, next->second);
    next = ranges_.erase(next);
  }
  ranges_.emplace_hint(next, start, end);
}

void PreloadRanges(ri_file& stream, const RangeSet& set) {
  for (const auto& [start, end] : set.ranges()) {
    PreloadRequest request;
    request.offset = static_cast<int64_t>(start);
    request.length = static_cast<int64_t>(end - start);
    if (!SendOptionalRequest(Here(), stream, request, resizer_errors::kReadFailed)) return;
  }
}

}  // namespace resizer
