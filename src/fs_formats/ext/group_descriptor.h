// A group descriptor: where a block group keeps its bitmaps and inodes, and what is free in it. 32
// bytes, or 64 and more with k64Bit; only then the high parts exist.
#pragma once

#include <cstdint>
#include <span>

#include "fs_formats/fields.h"

namespace ext {

using fs_formats::Field;
using fs_formats::SplitField;

namespace descriptor {

using BlockField = SplitField<uint32_t, uint32_t>;
using CountField = SplitField<uint16_t, uint16_t>;

inline constexpr uint32_t kSmallSize = 32;
inline constexpr uint32_t kLargeSize = 64;

inline constexpr BlockField kBlockBitmap{{0}, {32}};
inline constexpr BlockField kInodeBitmap{{4}, {36}};
inline constexpr BlockField kInodeTable{{8}, {40}};
inline constexpr CountField kFreeBlocks{{12}, {44}};
inline constexpr CountField kFreeInodes{{14}, {46}};
inline constexpr CountField kUsedDirectories{{16}, {48}};

// These three count only with kDescriptorChecksums.
inline constexpr Field<uint16_t> kFlags{18};
inline constexpr CountField kUnusedInodes{{28}, {50}};  // at the table's end
inline constexpr Field<uint16_t> kChecksum{30};

// kFlags
inline constexpr uint16_t kInodeBitmapUnused = 0x1;
inline constexpr uint16_t kBlockBitmapUnused = 0x2;
inline constexpr uint16_t kInodeTableZeroed = 0x4;

}  // namespace descriptor

// What kChecksum of the descriptor of `group` shall hold. `identifier` is the superblock's.
uint16_t DescriptorChecksum(std::span<const uint8_t, 16> identifier, uint32_t group,
                            std::span<const uint8_t> descriptor);

}  // namespace ext
