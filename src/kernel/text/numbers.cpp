#include "kernel/text/numbers.h"

std::u16string FormatUInt32(uint32_t value) {
  const std::string digits = std::to_string(value);
  return {digits.begin(), digits.end()};
}
