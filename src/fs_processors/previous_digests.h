// The digests of files that the backup before left behind.
#pragma once

#include <algorithm>

#include "encryption/md5.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

class PreviousDigests {
 public:
  // `hash` outlives this and does not change meanwhile.
  explicit PreviousDigests(const IncrementalHash& hash)
      : hash_(hash), is_valid_(hash.digests.size() == hash.previous_hashed.CountSetBits() * kSize) {
    if (is_valid_) index_.Build(hash.previous_hashed);
  }

  // Whether the file had this digest already.
  bool Has(uint64_t file, const Md5::Digest& digest) const {
    if (!is_valid_ || !hash_.previous_hashed.Contains(file)) return false;
    const uint64_t rank = index_.CountSetBits(0, file);
    return std::ranges::equal(digest, std::span(hash_.digests).subspan(rank * kSize, kSize));
  }

 private:
  static constexpr size_t kSize = sizeof(Md5::Digest);

  const IncrementalHash& hash_;
  const bool is_valid_;
  IndexedBitmap index_;
};

}  // namespace resizer
