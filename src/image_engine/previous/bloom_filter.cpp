/*
 * Derives four bit positions from each digest; Add sets them, and MayHold asks whether all are
 * set.
 */
#include "image_engine/previous/bloom_filter.h"

#include <algorithm>

namespace resizer {

void BloomFilter::Add(const Md5::Digest& digest) {
  // Also keeps BitsOf from dividing by a bit count of zero.
  if (empty()) return;
  for (const uint64_t bit : BitsOf(digest)) bits_.Set(bit);
}

bool BloomFilter::MayHold(const Md5::Digest& digest) const {
  return !empty() &&
         std::ranges::all_of(BitsOf(digest), [this](uint64_t bit) { return bits_.Test(bit); });
}

std::array<uint64_t, 4> BloomFilter::BitsOf(const Md5::Digest& digest) const {
  unsigned __int128 number = 0;
  for (const uint8_t byte : digest) number = number << 8 | byte;
  std::array<uint64_t, 4> bits;
  for (uint64_t& bit : bits) {
    // With 10 bits and a number ending in 1234, the positions are 4, 3, 2 and 1.
    bit = static_cast<uint64_t>(number % bits_.count());
    number /= bits_.count();
  }
  return bits;
}

}  // namespace resizer
