// A number for each of many things, of which nearly all are 0 or 1.
#pragma once

#include <cstdint>
#include <unordered_map>

#include "fs_formats/bitmap.h"

namespace resizer {

class SparseCounter {
 public:
  SparseCounter() = default;
  explicit SparseCounter(uint64_t count) : count_(count) {}

  int64_t Get(uint64_t index) const {
    if (index >= not_zero_.count() || !not_zero_.Test(index)) return 0;
    const auto other = others_.find(index);
    return other == others_.end() ? 1 : other->second;
  }

  void Add(uint64_t index, int64_t delta) {
    if (delta == 0) return;
    if (not_zero_.count() == 0) not_zero_.Init(count_);  // many counters stay at zeros
    const int64_t value = Get(index) + delta;
    if (value == 0) {
      not_zero_.Clear(index);
    } else {
      not_zero_.Set(index);
    }
    if (value == 0 || value == 1) {
      others_.erase(index);
    } else {
      others_[index] = value;
    }
  }

  // Empty when nothing was ever counted.
  const Bitmap& not_zero() const { return not_zero_; }

 private:
  uint64_t count_ = 0;
  Bitmap not_zero_;
  std::unordered_map<uint64_t, int64_t> others_;
};

}  // namespace resizer
