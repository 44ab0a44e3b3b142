#include "kernel/text/letter_case.h"

#include <array>

#include "platform/letter_case.h"

namespace {

using CaseTable = std::array<char16_t, 0x10000>;

template <char16_t (*Map)(char16_t)>
const CaseTable& TableOf() {
  static const CaseTable table = [] {
    CaseTable mapped;
    for (size_t unit = 0; unit < mapped.size(); ++unit) mapped[unit] = Map(unit);
    return mapped;
  }();
  return table;
}

void MapThrough(const CaseTable& table, std::u16string& text) {
  for (char16_t& unit : text) unit = table[unit];
}

}  // namespace

void ToUpper(std::u16string& text) { MapThrough(TableOf<platform::UpperCase>(), text); }
void ToLower(std::u16string& text) { MapThrough(TableOf<platform::LowerCase>(), text); }
