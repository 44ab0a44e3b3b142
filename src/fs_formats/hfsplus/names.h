// Names of files, folders and attributes, and their order in the catalog.
//
// A name is up to 255 UTF-16 units that mean themselves: nothing is composed, decomposed or folded
// on the way in or out, but that ':', which parts folders in the format's own idea of paths, is
// stored as '/', and '/' as ':'. The folder that keeps the contents of hard links has a stored name
// that users would not see whole.
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "fs_formats/hfsplus/big_endian.h"

namespace hfsplus {

inline constexpr size_t kLongestName = 255;
inline constexpr size_t kLongestAttributeName = 127;

// In the root; its stored name begins with four NULs.
inline constexpr std::u16string_view kPrivateFolderName(u"\0\0\0\0HFS+ Private Data", 21);
inline constexpr std::u16string_view kVisiblePrivateFolderName = kPrivateFolderName.substr(4);

std::u16string StoredName(std::u16string_view native);
std::u16string NativeName(std::u16string_view stored);

// Under which the private folder keeps the contents of a hard link.
std::u16string IndirectNodeName(uint32_t link_reference);

bool IsDotOrDotDot(std::u16string_view name);
bool IsJournalFileName(std::u16string_view name, uint32_t folder_id);
// What listings leave out.
bool IsHiddenMetadataName(std::u16string_view name, uint32_t folder_id);

// The units of a name as they lie in a record.
class StoredUnits {
 public:
  StoredUnits(const uint8_t* bytes, size_t length) : bytes_(bytes), length_(length) {}

  size_t length() const { return length_; }
  char16_t operator[](size_t i) const { return LoadBe<uint16_t>(bytes_ + 2 * i); }
  std::u16string Text() const;

 private:
  const uint8_t* bytes_;
  size_t length_;
};

// Unit by unit; a name comes before those that it begins.
std::strong_ordering CompareUnits(const StoredUnits& a, const StoredUnits& b);
// The order of catalogs that do not tell capital from small letters. The format fixes its folds for
// all times; they are not those of today's Unicode.
std::strong_ordering CompareFolded(const StoredUnits& a, const StoredUnits& b);

}  // namespace hfsplus
