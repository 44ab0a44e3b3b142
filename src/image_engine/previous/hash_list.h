// Digests in groups: a byte whose set bits tell how many digests follow.
#pragma once

#include <cstdint>
#include <vector>

#include "image_engine/image_io.h"

namespace resizer {

struct HashList {
  std::vector<uint8_t> bytes;  // as stored
  uint64_t groups = 0;

  uint64_t hash_bytes() const { return bytes.size() - groups; }
};

// Throws CorruptImage when the groups do not end where the range does.
HashList ReadHashList(ri_file& image, ImageRange range);

}  // namespace resizer
