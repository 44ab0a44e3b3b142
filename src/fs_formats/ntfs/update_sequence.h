// How file records, index records and log pages tell whether they were written whole: the last two
// bytes of each 512 bytes hold a number, the same in all; what belongs there lies in an array in
// the record's header. 512 bytes whatever the sector size.
#pragma once

#include <cstdint>
#include <span>

#include "fs_formats/fields.h"

namespace ntfs {

namespace update_sequence {

using fs_formats::Field;

inline constexpr uint32_t kStride = 512;
inline constexpr Field<uint16_t> kOffset{4};
inline constexpr Field<uint16_t> kCount{6};  // the number itself and one entry for each stride

// The lowest place of the array.
inline constexpr uint32_t kFirstInFileRecord = 42;
inline constexpr uint32_t kFirstInIndexRecord = 40;

}  // namespace update_sequence

// After reading: puts back what belongs to the ends of the strides. False when the header cannot be
// right or a stride is of another writing; some strides may be restored already then.
[[nodiscard]] bool RemoveUpdateSequence(std::span<uint8_t> record, uint32_t lowest_offset);

// Before writing: the reverse, with the next number. The header must be one that the function above
// accepted or that was made here.
void AddUpdateSequence(std::span<uint8_t> record);

}  // namespace ntfs
