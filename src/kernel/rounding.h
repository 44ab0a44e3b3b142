// Numbers in whole multiples.
#pragma once

#include <cstdint>

constexpr uint64_t DivideUp(uint64_t value, uint64_t divisor) {
  return value / divisor + (value % divisor != 0);
}

// The result must be a number.
constexpr uint64_t RoundUp(uint64_t value, uint64_t multiple) {
  return DivideUp(value, multiple) * multiple;
}
