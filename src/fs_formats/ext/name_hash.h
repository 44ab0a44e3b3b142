// The hash by which an indexed directory finds a name.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "fs_formats/ext/superblock.h"

namespace ext {

// What a directory's index names. Each has a form for letters without a sign, 3 further on.
enum class NameHash : uint8_t { kLegacy = 0, kHalfMd4 = 1, kTea = 2 };
inline constexpr uint8_t kUnsignedLetters = 3;

// Nothing for a version that is none. Bit 0 is always clear: an index uses it for itself.
std::optional<uint32_t> HashName(std::string_view name, uint8_t version,
                                 std::span<const uint8_t, 16> seed);

// The version that a directory of this file system means by the one in its index.
uint8_t SelectHashVersion(const Superblock& superblock, uint8_t version_in_index);

}  // namespace ext
