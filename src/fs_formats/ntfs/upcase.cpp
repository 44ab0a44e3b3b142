#include "fs_formats/ntfs/upcase.h"

#include <algorithm>
#include <numeric>

namespace ntfs {

namespace {

// `count` letters from `first` on lie `distance` away from their capitals. Where that is -1,
// letters and capitals take turns.
struct LetterRange {
  uint16_t first;
  uint8_t count;
  int16_t distance;
};

constexpr LetterRange kLetters[] = {
    {0x0061, 26, -32}, {0x00e0, 23, -32}, {0x00f8, 7, -32},  {0x00ff, 1, 121},  {0x0101, 24, -1},
    {0x0133, 3, -1},   {0x013a, 8, -1},   {0x014b, 23, -1},  {0x017a, 3, -1},   {0x0183, 2, -1},
    {0x0188, 1, -1},   {0x018c, 1, -1},   {0x0192, 1, -1},   {0x0199, 1, -1},   {0x01a1, 3, -1},
    {0x01a8, 1, -1},   {0x01ad, 1, -1},   {0x01b0, 1, -1},   {0x01b4, 2, -1},   {0x01b9, 1, -1},
    {0x01bd, 1, -1},   {0x01c6, 1, -2},   {0x01c9, 1, -2},   {0x01cc, 1, -2},   {0x01ce, 8, -1},
    {0x01dd, 1, -79},  {0x01df, 9, -1},   {0x01f3, 1, -2},   {0x01f5, 1, -1},   {0x01fb, 15, -1},
    {0x0253, 1, -210}, {0x0254, 1, -206}, {0x0256, 2, -205}, {0x0259, 1, -202}, {0x025b, 1, -203},
    {0x0260, 1, -205}, {0x0263, 1, -207}, {0x0268, 1, -209}, {0x0269, 1, -211}, {0x026f, 1, -211},
    {0x0272, 1, -213}, {0x0275, 1, -214}, {0x0283, 1, -218}, {0x0288, 1, -218}, {0x028a, 2, -217},
    {0x0292, 1, -219}, {0x03ac, 1, -38},  {0x03ad, 3, -37},  {0x03b1, 17, -32}, {0x03c2, 1, -31},
    {0x03c3, 9, -32},  {0x03cc, 1, -64},  {0x03cd, 2, -63},  {0x03e3, 7, -1},   {0x0430, 32, -32},
    {0x0451, 12, -80}, {0x045e, 2, -80},  {0x0461, 17, -1},  {0x0491, 24, -1},  {0x04c2, 2, -1},
    {0x04c8, 1, -1},   {0x04cc, 1, -1},   {0x04d1, 14, -1},  {0x04ef, 4, -1},   {0x04f9, 1, -1},
    {0x0561, 38, -48}, {0x1e01, 75, -1},  {0x1ea1, 45, -1},  {0x1f00, 8, 8},    {0x1f10, 6, 8},
    {0x1f20, 8, 8},    {0x1f30, 8, 8},    {0x1f40, 6, 8},    {0x1f51, 1, 8},    {0x1f53, 1, 8},
    {0x1f55, 1, 8},    {0x1f57, 1, 8},    {0x1f60, 8, 8},    {0x1f70, 2, 74},   {0x1f72, 4, 86},
    {0x1f76, 2, 100},  {0x1f78, 2, 128},  {0x1f7a, 2, 112},  {0x1f7c, 2, 126},  {0x1fb0, 2, 8},
    {0x1fd0, 2, 8},    {0x1fe0, 2, 8},    {0x1fe5, 1, 7},    {0x2170, 16, -16}, {0x24d0, 26, -26},
    {0xff41, 26, -32},
};

char16_t Capital(std::span<const char16_t> upcase, char16_t unit) {
  return unit < upcase.size() ? upcase[unit] : unit;
}

}  // namespace

std::vector<char16_t> MakeUpcaseTable() {
  std::vector<char16_t> table(kUpcaseLength);
  std::iota(table.begin(), table.end(), u'\0');
  for (const LetterRange& range : kLetters) {
    const uint16_t step = range.distance == -1 ? 2 : 1;
    for (uint16_t i = 0; i < range.count; ++i) {
      const uint16_t letter = range.first + i * step;
      table[letter] = letter + range.distance;
    }
  }
  return table;
}

bool IsSoundUpcaseTable(std::span<const char16_t> table) {
  if (table.empty() || table.size() > kUpcaseLength) return false;
  for (size_t unit = 0; unit < table.size(); ++unit) {
    const char16_t capital = table[unit];
    if (capital != unit && Capital(table, capital) != capital) return false;
    const bool is_ascii_letter = unit >= u'a' && unit <= u'z';
    if (unit < 128 && capital != (is_ascii_letter ? unit - 0x20 : unit)) return false;
    if (unit != 0 && capital == 0) return false;
  }
  return true;
}

std::strong_ordering CompareNames(std::u16string_view a, std::u16string_view b,
                                  std::span<const char16_t> upcase) {
  const size_t common = std::min(a.size(), b.size());
  for (size_t i = 0; i < common; ++i) {
    const char16_t left = Capital(upcase, a[i]);
    const char16_t right = Capital(upcase, b[i]);
    if (left != right) return left <=> right;
  }
  return a.size() <=> b.size();
}

std::strong_ordering CompareAttributes(std::u16string_view a, uint64_t first_vcn_of_a,
                                       std::u16string_view b, uint64_t first_vcn_of_b,
                                       std::span<const char16_t> upcase) {
  if (const auto order = CompareNames(a, b, upcase); order != 0) return order;
  if (const auto order = CompareNames(a, b, {}); order != 0) return order;
  return first_vcn_of_a <=> first_vcn_of_b;
}

bool NamesEqualIgnoringCase(std::u16string_view a, std::u16string_view b) {
  return std::ranges::equal(a, b, [](char16_t left, char16_t right) {
    const char16_t capital = left & ~0x20;
    return left == right || ((left ^ right) == 0x20 && capital >= u'A' && capital <= u'Z');
  });
}

}  // namespace ntfs
