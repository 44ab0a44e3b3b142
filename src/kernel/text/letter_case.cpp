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

void MapThrough(const CaseTable& table, std::u16string& text) {
  for (char16_t& unit : text) unit = table[unit];
}

}  // namespace

void ToUpper(std::u16string& text) { MapThrough(TableOf<platform::ToUpperCase>(), text); }
void ToLower(std::u16string& text) { MapThrough(TableOf<platform::ToLowerCase>(), text); }
