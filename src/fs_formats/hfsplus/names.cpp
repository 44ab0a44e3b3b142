/*
 * Turns names from the form that callers use into the stored one and back, recognises the special
 * names, and compares names. CompareFolded skips what both names share at the front, then draws
 * units from each side through NextFolded, which sends them through FoldUnit and its table until
 * one counts. Tree searches rest on these orders, so a changed fold would make them miss records
 * in catalogs that already exist.
 */
#include "fs_formats/hfsplus/names.h"

#include <algorithm>
#include <iterator>

#include "fs_formats/hfsplus/volume_header.h"

namespace hfsplus {

namespace {

// Each `step`-th unit from `first` to `last` counts as the one `distance` behind it.
struct Fold {
  char16_t first;
  char16_t last;
  uint16_t distance;
  uint16_t step = 1;
};

constexpr uint16_t kIgnored = 0xffff;  // as a distance: the unit does not count at all

// Has to stay sorted by `first` for the binary search in FoldUnit. With a step of 2, {0x013f,
// 0x0141, 1, 2} turns 0x013f into 0x0140 and 0x0141 into 0x0142, but leaves 0x0140 alone.
constexpr Fold kFolds[] = {
    // Latin, behind ASCII
    {0x00c6, 0x00c6, 0x20},
    {0x00d0, 0x00d0, 0x20},
    {0x00d8, 0x00d8, 0x20},
    {0x00de, 0x00de, 0x20},
    {0x0110, 0x0110, 1},
    {0x0126, 0x0126, 1},
    {0x0132, 0x0132, 1},
    {0x013f, 0x0141, 1, 2},
    {0x014a, 0x014a, 1},
    {0x0152, 0x0152, 1},
    {0x0166, 0x0166, 1},
    {0x0181, 0x0181, 0xd2},
    {0x0182, 0x0184, 1, 2},
    {0x0186, 0x0186, 0xce},
    {0x0187, 0x0187, 1},
    {0x0189, 0x018a, 0xcd},
    {0x018b, 0x018b, 1},
    {0x018e, 0x018e, 0x4f},
    {0x018f, 0x018f, 0xca},
    {0x0190, 0x0190, 0xcb},
    {0x0191, 0x0191, 1},
    {0x0193, 0x0193, 0xcd},
    {0x0194, 0x0194, 0xcf},
    {0x0196, 0x0196, 0xd3},
    {0x0197, 0x0197, 0xd1},
    {0x0198, 0x0198, 1},
    {0x019c, 0x019c, 0xd3},
    {0x019d, 0x019d, 0xd5},
    {0x019f, 0x019f, 0xd6},
    {0x01a2, 0x01a4, 1, 2},
    {0x01a7, 0x01a7, 1},
    {0x01a9, 0x01a9, 0xda},
    {0x01ac, 0x01ac, 1},
    {0x01ae, 0x01ae, 0xda},
    {0x01b1, 0x01b2, 0xd9},
    {0x01b3, 0x01b5, 1, 2},
    {0x01b7, 0x01b7, 0xdb},
    {0x01b8, 0x01b8, 1},
    {0x01bc, 0x01bc, 1},
    {0x01c4, 0x01ca, 2, 3},
    {0x01c5, 0x01cb, 1, 3},
    {0x01e4, 0x01e4, 1},
    {0x01f1, 0x01f1, 2},
    {0x01f2, 0x01f2, 1},
    // Greek, Coptic
    {0x0391, 0x03a1, 0x20},
    {0x03a3, 0x03a9, 0x20},
    {0x03e2, 0x03ee, 1, 2},
    // Cyrillic
    {0x0402, 0x0402, 0x50},
    {0x0404, 0x0406, 0x50},
    {0x0408, 0x040b, 0x50},
    {0x040f, 0x040f, 0x50},
    {0x0410, 0x0418, 0x20},
    {0x041a, 0x042f, 0x20},
    {0x0460, 0x0474, 1, 2},
    {0x0478, 0x0480, 1, 2},
    {0x0490, 0x04be, 1, 2},
    {0x04c3, 0x04c3, 1},
    {0x04c7, 0x04c7, 1},
    {0x04cb, 0x04cb, 1},
    // Armenian, Georgian
    {0x0531, 0x0556, 0x30},
    {0x10a0, 0x10c5, 0x30},
    // Joiners and marks of direction
    {0x200c, 0x200f, kIgnored},
    {0x202a, 0x202e, kIgnored},
    {0x206a, 0x206f, kIgnored},
    // Roman numerals
    {0x2160, 0x216f, 0x10},
    {0xfeff, 0xfeff, kIgnored},
    // Latin letters of full width
    {0xff21, 0xff3a, 0x20},
};

// 0 for a unit that does not count. NUL comes last.
char16_t FoldUnit(char16_t unit) {
  // Moving NUL to the far end also keeps 0 free to mean a unit that does not count.
  if (unit == 0) return 0xffff;
  if (unit < 0x80) return unit >= u'A' && unit <= u'Z' ? unit + 0x20 : unit;
  // The first range that begins behind the unit, so a range holding the unit can only lie before
  // it.
  const Fold* const after = std::ranges::upper_bound(kFolds, unit, {}, &Fold::first);
  // Two sets of every third unit lie in each other.
  for (const Fold* fold = after; fold != std::begin(kFolds) && after - fold < 2;) {
    --fold;
    // For 0x01c7 the range from 0x01c5 is tried first and fails, as 2 is no multiple of 3. The one
    // from 0x01c4 fits with 3, and its distance of 2 gives 0x01c9. That is why the loop looks at
    // two ranges.
    if (unit > fold->last || (unit - fold->first) % fold->step != 0) continue;
    return fold->distance == kIgnored ? 0 : static_cast<char16_t>(unit + fold->distance);
  }
  return unit;
}

// The next unit that counts; 0 at the end.
char16_t NextFolded(const StoredUnits& name, size_t& i) {
  while (i < name.length()) {
    if (const char16_t unit = FoldUnit(name[i++])) return unit;
  }
  return 0;
}

std::u16string SwapSeparators(std::u16string_view name) {
  std::u16string swapped(name);
  for (char16_t& unit : swapped) {
    // The XOR of both characters turns either one into the other, so the same function serves both
    // directions.
    if (unit == u'/' || unit == u':') unit ^= u'/' ^ u':';
  }
  return swapped;
}

}  // namespace

std::u16string StoredName(std::u16string_view native) {
  // Swapping alone would not bring back the four NULs, so this name is replaced as a whole. The
  // folder is not asked for: the name is translated wherever it stands.
  if (native == kVisiblePrivateFolderName) return std::u16string(kPrivateFolderName);
  return SwapSeparators(native);
}

std::u16string NativeName(std::u16string_view stored) {
  if (stored == kPrivateFolderName) return std::u16string(kVisiblePrivateFolderName);
  return SwapSeparators(stored);
}

// The number is decimal without leading zeros: 25 gives "iNode25". Digits are ASCII, so widening
// each char makes the right unit.
std::u16string IndirectNodeName(uint32_t link_reference) {
  const std::string digits = std::to_string(link_reference);
  return u"iNode" + std::u16string(digits.begin(), digits.end());
}

bool IsDotOrDotDot(std::u16string_view name) { return name == u"." || name == u".."; }

bool IsJournalFileName(std::u16string_view name, uint32_t folder_id) {
  return folder_id == kRootFolderId && (name == u".journal" || name == u".journal_info_block");
}

// Expects native names. The private folder's name is hidden in whatever folder it stands, those of
// the journal's files only in the root.
bool IsHiddenMetadataName(std::u16string_view name, uint32_t folder_id) {
  return name == kVisiblePrivateFolderName || IsJournalFileName(name, folder_id);
}

// Gives the stored form in the machine's byte order; separators are still swapped until NativeName
// has seen it.
std::u16string StoredUnits::Text() const {
  std::u16string text(length_, 0);
  for (size_t i = 0; i < length_; ++i) text[i] = (*this)[i];
  return text;
}

// Compares 16-bit units, not code points: a surrogate pair comes before U+E000, though its code
// point is higher.
std::strong_ordering CompareUnits(const StoredUnits& a, const StoredUnits& b) {
  for (size_t i = 0; i < std::min(a.length(), b.length()); ++i) {
    if (a[i] != b[i]) return a[i] <=> b[i];
  }
  return a.length() <=> b.length();
}

std::strong_ordering CompareFolded(const StoredUnits& a, const StoredUnits& b) {
  // Skipping equal units changes nothing, since a fold depends on the unit alone and not on its
  // neighbours.
  size_t same = 0;
  while (same < std::min(a.length(), b.length()) && a[same] == b[same]) ++same;
  // Each side needs its own index, because one may pass over ignored units where the other has
  // none.
  for (size_t i = same, j = same;;) {
    const char16_t left = NextFolded(a, i), right = NextFolded(b, j);
    // An ended name gives 0, which is below every unit that counts, so the shorter one comes
    // first; 0 on both sides means equal. "Ab" and "a", U+200D, "B" are the same name here.
    if (left != right || left == 0) return left <=> right;
  }
}

}  // namespace hfsplus
