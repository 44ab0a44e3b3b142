/*
 * Converts arrays between number order and plane order; each function undoes the other.
 */
#include "image_engine/records/planes.h"

namespace resizer {

std::vector<uint8_t> ToPlanes(std::span<const uint8_t> values, size_t width) {
  const size_t count = values.size() / width;
  std::vector<uint8_t> planes(values.size());
  // With 8 numbers of width 4, byte 5 (byte 1 of number 1) goes to 1 * 8 + 1 = 9.
  for (size_t i = 0; i < values.size(); ++i) planes[i % width * count + i / width] = values[i];
  return planes;
}

std::vector<uint8_t> FromPlanes(std::span<const uint8_t> planes, size_t width) {
  const size_t count = planes.size() / width;
  std::vector<uint8_t> values(planes.size());
  for (size_t i = 0; i < values.size(); ++i) values[i] = planes[i % width * count + i / width];
  return values;
}

}  // namespace resizer
