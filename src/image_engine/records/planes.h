// An image stores an array of numbers by planes: byte 0 of every number, then byte 1 of every
// number, and so on. So like bytes lie together, which helps compressors.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace resizer {

// `width`: bytes of a number.
std::vector<uint8_t> ToPlanes(std::span<const uint8_t> values, size_t width);
std::vector<uint8_t> FromPlanes(std::span<const uint8_t> planes, size_t width);

// Puts number `i` of `count` together, without the rest.
template <size_t Width>
uint64_t NumberFromPlanes(const uint8_t* planes, size_t count, size_t i) {
  uint64_t number = 0;
  for (size_t byte = 0; byte < Width; ++byte) {
    number |= uint64_t{planes[byte * count + i]} << 8 * byte;
  }
  return number;
}

}  // namespace resizer
