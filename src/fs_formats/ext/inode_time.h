// The times in an inode: seconds since 1970 in 32 bits, and a word with more bits of them and the
// nanoseconds, where the inode is large enough to have it.
#pragma once

#include <cstdint>
#include <span>

#include "fs_formats/fields.h"

namespace ext {

struct TimeField {
  fs_formats::Field<uint32_t> seconds;
  fs_formats::Field<uint32_t> extra;
};

inline constexpr TimeField kAccessed{{8}, {140}};
inline constexpr TimeField kChanged{{12}, {132}};
inline constexpr TimeField kModified{{16}, {136}};
inline constexpr TimeField kCreated{{144}, {148}};  // only in inodes that have its extra word

// Whether the inode `record` has the extra word.
bool HasExtraTime(std::span<const uint8_t> record, TimeField field);

// In milliseconds since 1970. 0 for a time that the inode has no room for.
int64_t GetTime(std::span<const uint8_t> record, TimeField field);
// Takes the nearest time that there is room for.
void SetTime(std::span<uint8_t> record, TimeField field, int64_t milliseconds);

}  // namespace ext
