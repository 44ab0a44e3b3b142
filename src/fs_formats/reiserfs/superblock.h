// The superblock of ReiserFS 3.5 and 3.6, which tells how the file system is divided:
//
//   64 KiB that belong to boot loaders, the superblock, the first block of the bitmap, the journal
//   and its header, and then the tree and the data, among which further blocks of the bitmap lie:
//   one at the start of each group of as many blocks as it has bits.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "fs_formats/fields.h"

namespace reiserfs {

using fs_formats::Field;

inline constexpr uint32_t kSuperblockPosition = 65536;  // byte of the partition
inline constexpr uint32_t kOldSuperblockPosition = 8192;

namespace superblock {

inline constexpr Field<uint32_t> kBlockCount{0};
inline constexpr Field<uint32_t> kFreeBlocks{4};
inline constexpr Field<uint32_t> kRoot{8};
inline constexpr Field<uint32_t> kJournalStart{12};
inline constexpr Field<uint32_t> kJournalSize{20};         // blocks, without the header
inline constexpr Field<uint32_t> kLongestTransaction{24};  // blocks; 0: 1024
inline constexpr Field<uint32_t> kJournalMagic{28};
inline constexpr Field<uint16_t> kBlockSize{44};  // bytes
inline constexpr Field<uint16_t> kMostObjectIds{46};
inline constexpr Field<uint16_t> kObjectIds{48};
inline constexpr Field<uint16_t> kState{50};
inline constexpr uint16_t kClean = 1;
inline constexpr size_t kMagic = 52;  // 10 bytes
inline constexpr Field<uint32_t> kHashFunction{64};
inline constexpr uint32_t kR5Hash = 3;
inline constexpr Field<uint16_t> kTreeHeight{68};
inline constexpr Field<uint16_t> kBitmapBlocks{70};  // 0 when there are too many for it
inline constexpr Field<uint16_t> kVersion{72};

// Since 3.6.
inline constexpr size_t kIdentifier = 84;  // 16 bytes
inline constexpr size_t kLabel = 100;      // 16 bytes, UTF-8

// The part that the journal's header repeats.
inline constexpr size_t kJournalFields = 12;
inline constexpr size_t kJournalFieldsSize = 32;

}  // namespace superblock

inline constexpr std::string_view kMagic35 = "ReIsErFs";
inline constexpr std::string_view kMagic36 = "ReIsEr2Fs";
inline constexpr std::string_view kMagicOfOddJournal =
    "ReIsEr3Fs";  // one of another size or device

struct Layout {
  uint32_t block_size = 4096;  // bytes
  uint32_t block_count = 0;
  uint32_t journal_size = 0;
  bool is_35 = false;

  uint32_t SuperblockBlock() const { return kSuperblockPosition / block_size; }
  uint32_t JournalStart() const { return SuperblockBlock() + 2; }
  uint32_t JournalHeader() const { return JournalStart() + journal_size; }
  uint32_t FirstFreeArea() const { return JournalHeader() + 1; }
  uint32_t GroupSize() const { return block_size * 8; }
  uint32_t BitmapBlocks() const { return (block_count - 1) / GroupSize() + 1; }
  uint64_t BitmapBlock(uint32_t group) const {
    return group == 0 ? SuperblockBlock() + 1 : uint64_t{group} * GroupSize();
  }
  // Whether a block may hold a part of the tree or data.
  bool IsUsable(uint64_t block) const {
    return block >= FirstFreeArea() && block < block_count && block % GroupSize() != 0;
  }

  // The head and the map of object identifiers lie in the superblock's block.
  uint32_t HeadSize() const { return is_35 ? 76 : 204; }
};

struct Superblock {
  Layout layout;
  uint32_t root = 0;
  uint32_t free_blocks = 0;
  uint32_t longest_transaction = 0;
};

// Whether `block` holds a superblock of a known kind, sound or not.
enum class Version { kNone, k35, k36, kUnsupported };
Version DetectVersion(const uint8_t* block);

// Nothing when the figures contradict each other. `block` has 204 bytes or more.
std::optional<Superblock> ParseSuperblock(const uint8_t* block);

}  // namespace reiserfs
