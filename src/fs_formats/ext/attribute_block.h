// Extended attributes. Some lie in the rest of their inode's record, the others in a block that
// inodes with the same ones share: a head, entries behind it, and their values from the end on.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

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
// The same for those in an inode's record, if there are any.
bool HasSoundEntriesInInode(std::span<const uint8_t> record);

inline constexpr size_t kEntries = 32;  // where they begin

struct Attribute {
  uint8_t name_index = 0;  // stands for the beginning of its name
  std::string_view name;
  std::span<const uint8_t> value;
};
// The entries from `position` on, whose values are counted from `base`; nothing when one does not
// fit. An inode has some in the same form. Names and values lie in `bytes`.
std::optional<std::vector<Attribute>> ReadEntries(std::span<const uint8_t> bytes, size_t position,
                                                  size_t base);

}  // namespace ext::attribute_block
