// Little-endian numbers in bytes, for the few formats that this layer reads and writes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace platform {

// `bytes` is the number's own field, at most 8 bytes.
inline uint64_t LoadNumber(std::span<const uint8_t> bytes) {
  uint64_t value = 0;
  for (size_t i = 0; i < bytes.size(); ++i) value |= uint64_t{bytes[i]} << (8 * i);
  return value;
}

inline void AppendNumber(std::vector<uint8_t>& bytes, size_t width, uint64_t value) {
  for (size_t i = 0; i < width; ++i) bytes.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

}  // namespace platform
