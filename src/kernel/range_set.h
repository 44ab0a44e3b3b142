// Ranges of numbers, merged where they touch.
#pragma once

#include <cstdint>
#include <iterator>
#include <map>

class RangeSet {
 public:
  // Empty ranges are left out, and so is what lies beyond the largest signed number.
  void Insert(uint64_t start, uint64_t length);

  bool Overlaps(uint64_t start, uint64_t length) const {
    const auto after = ranges_.lower_bound(start + length);
    return after != ranges_.begin() && std::prev(after)->second > start;
  }
  void Clear() { ranges_.clear(); }

  const std::map<uint64_t, uint64_t>& ranges() const { return ranges_; }  // start to end

 private:
  std::map<uint64_t, uint64_t> ranges_;
};
