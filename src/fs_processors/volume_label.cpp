/*
 * Converts volume labels between UTF-8 bytes in a fixed-size field and UTF-16, with kLongestLabel
 * as the limit both ways.
 */
#include "fs_processors/volume_label.h"

#include <algorithm>

#include "kernel/text/utf.h"

namespace resizer {

std::u16string Utf8ToWideLabel(std::span<const uint8_t> field) {
  std::u16string label = Utf8ToWide({reinterpret_cast<const char*>(field.data()), field.size()});
  label.resize(std::min(label.size(), kLongestLabel));
  return label;
}

void WideToUtf8Label(std::u16string_view label, std::span<uint8_t> field) {
  std::string bytes = WideToUtf8(label.substr(0, kLongestLabel));
  if (bytes.size() > field.size()) {
    const auto continues = [&](size_t at) { return (bytes[at] & 0xc0) == 0x80; };
    // With 8 bytes of room and a three-byte letter at bytes 6 to 8, end moves from 8 to 6, which
    // drops the whole letter.
    size_t end = field.size();
    while (end > 0 && continues(end)) --end;
    bytes.resize(end);
  }
  std::ranges::fill(field, 0);
  std::ranges::copy(bytes, field.begin());
}

}  // namespace resizer
