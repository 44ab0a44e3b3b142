// How NTFS compares names. A volume brings the table of its capital letters along.
#pragma once

#include <compare>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace ntfs {

inline constexpr size_t kUpcaseLength = 65536;

// The table of a new volume: the capital of each UTF-16 unit.
std::vector<char16_t> MakeUpcaseTable();

// Whether names can be compared by a table that a volume brought.
bool IsSoundUpcaseTable(std::span<const char16_t> table);

// The order of a folder's index. Units that the table does not reach stand for themselves, so an
// empty table compares exactly.
std::strong_ordering CompareNames(std::u16string_view a, std::u16string_view b,
                                  std::span<const char16_t> upcase);

// The order of the attributes of one type: by their names, exactly where the table makes no
// difference, then by the place of each piece.
std::strong_ordering CompareAttributes(std::u16string_view a, uint64_t first_vcn_of_a,
                                       std::u16string_view b, uint64_t first_vcn_of_b,
                                       std::span<const char16_t> upcase);

// For the names of attributes and of the system's own files: only ASCII letters have two forms.
bool NamesEqualIgnoringCase(std::u16string_view a, std::u16string_view b);

}  // namespace ntfs
