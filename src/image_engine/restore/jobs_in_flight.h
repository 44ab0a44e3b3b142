// How many chunks of a partition are in memory at a time while threads work on them.
#pragma once

#include <algorithm>
#include <cstdint>

#include "image_engine/chunk_geometry.h"

namespace resizer {

inline uint32_t JobsInFlight(const ChunkGeometry& geometry) {
  constexpr uint32_t kBytesInFlight = 16 << 20;
  return std::max(kBytesInFlight / geometry.chunk_bytes(), 1u);
}

}  // namespace resizer
