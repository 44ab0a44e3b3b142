// An inode: 128 bytes or more, of which the later ones are there only when kExtraSize covers them.
// Its times are in inode_time.h.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs_formats/fields.h"

namespace ext::inode {

using fs_formats::Field;
using fs_formats::SplitField;

inline constexpr uint32_t kSmallestSize = 128;

inline constexpr Field<uint16_t> kMode{0};
inline constexpr SplitField<uint16_t, uint16_t> kUid{{2}, {120}};
inline constexpr SplitField<uint32_t, uint32_t> kFileSize{{4}, {108}};  // high: of regular files
inline constexpr Field<uint32_t> kDeletionTime{20};
inline constexpr SplitField<uint16_t, uint16_t> kGid{{24}, {122}};
inline constexpr Field<uint16_t> kLinkCount{26};
// In units of 512 bytes, or of blocks with kHugeFile. High: with kHugeFiles.
inline constexpr SplitField<uint32_t, uint16_t> kBlockCount{{28}, {116}};
inline constexpr Field<uint32_t> kFlags{32};
inline constexpr size_t kBlockMap = 40;  // 15 block numbers, or the root of an extent tree
inline constexpr size_t kBlockMapSize = 60;
inline constexpr SplitField<uint32_t, uint16_t> kAttributeBlock{{104}, {118}};  // high: with k64Bit
inline constexpr Field<uint32_t> kFragment{112};
inline constexpr Field<uint16_t> kExtraSize{128};

// kMode: what the inode is, above the permissions.
inline constexpr uint16_t kTypeMask = 0xf000;
inline constexpr uint16_t kFifo = 0x1000;
inline constexpr uint16_t kCharacterDevice = 0x2000;
inline constexpr uint16_t kDirectory = 0x4000;
inline constexpr uint16_t kBlockDevice = 0x6000;
inline constexpr uint16_t kRegularFile = 0x8000;
inline constexpr uint16_t kSymbolicLink = 0xa000;
inline constexpr uint16_t kSocket = 0xc000;

constexpr bool IsDevice(uint16_t mode) {
  const uint16_t type = mode & kTypeMask;
  return type == kCharacterDevice || type == kBlockDevice;
}

// kFlags
inline constexpr uint32_t kIndexedDirectory = 0x1000;
inline constexpr uint32_t kHugeFile = 0x40000;
inline constexpr uint32_t kHasExtents = 0x80000;
// With features that nothing here knows: encrypted, with names of no inodes, sealed, an attribute's
// value, with contents in the inode, without letter case.
inline constexpr uint32_t kUnknownForms =
    0x800 | 0x2000 | 0x100000 | 0x200000 | 0x10000000 | 0x40000000;

}  // namespace ext::inode
