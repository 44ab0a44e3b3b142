// The entries of a directory: records that fill each of its blocks from end to end. A record with
// inode 0 is unused room.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "fs_formats/fields.h"

namespace ext {

struct DirectoryEntry {
  // Types, with kFileTypes; 0 without.
  static constexpr uint8_t kDirectory = 2;
  static constexpr uint8_t kLastType = 7;
  // For the type in an inode's mode.
  static uint8_t TypeFor(uint16_t inode_type);

  static constexpr uint32_t kHeadSize = 8;
  static constexpr fs_formats::Field<uint32_t> kInode{0};
  static constexpr fs_formats::Field<uint16_t> kLength{4};
  static constexpr fs_formats::Field<uint8_t> kNameLength{6};
  static constexpr fs_formats::Field<uint8_t> kType{7};

  uint32_t inode = 0;
  uint32_t length = 0;  // of the whole record
  uint8_t type = 0;
  std::string_view name;

  // The entry at `position` of a block; nothing when it does not fit there, or its parts do not fit
  // into it. The name lies in `block`.
  static std::optional<DirectoryEntry> Read(std::span<const uint8_t> block, size_t position);
  // Writes the entry there. `length` is a multiple of 4 and holds the name.
  void Store(std::span<uint8_t> block, size_t position) const;
};

}  // namespace ext
