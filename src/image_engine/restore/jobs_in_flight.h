// How many chunks are in memory at a time while threads work on them.
#pragma once

#include <algorithm>
#include <cstdint>

namespace resizer {

// `chunk_bytes`: of a chunk once it is unpacked.
inline uint32_t JobsInFlight(uint64_t chunk_bytes) {
  constexpr uint64_t kBytesInFlight = 16 << 20;
  return static_cast<uint32_t>(kBytesInFlight /
                               std::clamp<uint64_t>(chunk_bytes, 1, kBytesInFlight));
}

}  // namespace resizer
