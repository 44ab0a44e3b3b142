// A block with the extended attributes of one or more inodes: a head, entries behind it, and their
// values from the end of the block on.
#pragma once

#include <cstdint>
#include <span>

#include "fs_formats/fields.h"

namespace ext::attribute_block {

inline constexpr uint32_t kMagicValue = 0xea020000;
inline constexpr fs_formats::Field<uint32_t> kMagic{0};
inline constexpr fs_formats::Field<uint32_t> kReferenceCount{4};  // inodes that name the block
inline constexpr fs_formats::Field<uint32_t> kBlockCount{8};

// Whether the head is sound.
bool IsValid(std::span<const uint8_t> block);
// Whether the entries are too, and neither they nor their values overlap.
bool HasSoundEntries(std::span<const uint8_t> block);

}  // namespace ext::attribute_block
