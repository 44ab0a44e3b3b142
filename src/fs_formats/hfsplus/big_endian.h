// HFS+ stores its numbers with the highest byte first; only its journal has them the other way.
#pragma once

#include <concepts>
#include <cstdint>

namespace hfsplus {

template <std::unsigned_integral T>
T LoadBe(const uint8_t* bytes) {
  uint64_t value = 0;
  for (size_t i = 0; i < sizeof(T); ++i) value = value << 8 | bytes[i];
  return static_cast<T>(value);
}

template <std::unsigned_integral T>
void StoreBe(uint8_t* bytes, T value) {
  for (size_t i = 0; i < sizeof(T); ++i) {
    bytes[i] = static_cast<uint8_t>(uint64_t{value} >> 8 * (sizeof(T) - 1 - i));
  }
}

// Where a number lies in a record. Whoever holds the record has seen to its size.
template <std::unsigned_integral T>
struct Field {
  uint16_t offset;

  T Get(const uint8_t* record) const { return LoadBe<T>(record + offset); }
  void Set(uint8_t* record, T value) const { StoreBe<T>(record + offset, value); }
};

}  // namespace hfsplus
