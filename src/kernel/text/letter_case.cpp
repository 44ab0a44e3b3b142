#include "kernel/text/letter_case.h"

#include <array>
#include <numeric>
#include <span>

#include "platform/letter_case.h"

namespace {

using CaseTable = std::array<char16_t, 0x10000>;

template <void (*Map)(std::span<char16_t>)>
const CaseTable& TableOf() {
  static const CaseTable table = [] {
    CaseTable mapped;
    std::iota(mapped.begin(), mapped.end(), char16_t{0});
    Map(mapped);
    return mapped;
  }();
  return table;
}

std::u16string MapThrough(const CaseTable& table, std::u16string_view text) {
  std::u16string mapped(text);
  for (char16_t& unit : mapped) unit = table[unit];
  return mapped;
}

}  // namespace

std::u16string ToUpper(std::u16string_view text) {
  return MapThrough(TableOf<platform::ToUpperCase>(), text);
}
std::u16string ToLower(std::u16string_view text) {
  return MapThrough(TableOf<platform::ToLowerCase>(), text);
}
