// Volume labels of file systems that store them as UTF-8 in a field of fixed size.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace resizer {

inline constexpr size_t kLongestLabel = 255;  // units, of any file system

// A label ends at its first NUL or with the field.
std::u16string Utf8ToWideLabel(std::span<const uint8_t> field);

// Fills all of `field`. A label that is too long loses whole letters at its end.
void WideToUtf8Label(std::u16string_view label, std::span<uint8_t> field);

}  // namespace resizer
