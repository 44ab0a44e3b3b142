// Remembers very many digests in little memory: a digest that was added is always found again, one
// that was not is rarely taken for one that was.
#pragma once

#include <array>
#include <cstdint>

#include "encryption/md5.h"
#include "fs_formats/bitmap.h"

namespace resizer {

class BloomFilter {
 public:
  BloomFilter() = default;  // takes nothing
  explicit BloomFilter(uint64_t bits) : bits_(bits) {}

  bool empty() const { return bits_.count() == 0; }

  void Add(const Md5::Digest& digest);
  bool MayHold(const Md5::Digest& digest) const;

 private:
  // The four lowest digits of the digest, as a big-endian number to the base of the bits' count.
  std::array<uint64_t, 4> BitsOf(const Md5::Digest& digest) const;

  Bitmap bits_;
};

}  // namespace resizer
