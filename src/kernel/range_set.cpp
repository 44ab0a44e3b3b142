#include "kernel/range_set.h"

#include <algorithm>

void RangeSet::Insert(uint64_t start, uint64_t length) {
  constexpr uint64_t kLastPosition = INT64_MAX;
  if (length == 0 || start >= kLastPosition) return;
  uint64_t end = start + std::min(length, kLastPosition - start);

  auto next = ranges_.upper_bound(start);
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
