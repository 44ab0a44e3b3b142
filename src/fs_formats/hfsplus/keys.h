// Keys of the three trees, as bytes with their length in front, and their orders.
#pragma once

#include <compare>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "fs_formats/hfsplus/big_endian.h"
#include "fs_formats/hfsplus/names.h"

namespace hfsplus {

using Key = std::vector<uint8_t>;
using KeyView = std::span<const uint8_t>;

// How long a key is with its length field, given the two bytes of the latter; and where data begin
// behind it.
inline size_t KeySize(const uint8_t* key) { return size_t{LoadBe<uint16_t>(key)} + 2; }
inline size_t DataOffset(const uint8_t* key) { return (KeySize(key) + 1) & ~size_t{1}; }

// What makes a tree's keys: whether one is well-formed (its size is that of its length field), and
// which of two comes first.
struct KeyOrder {
  bool (*is_sound)(KeyView key);
  std::strong_ordering (*compare)(KeyView a, KeyView b);
};

// The catalog: by folder, then by name. An empty name stands for the folder or file itself.
namespace catalog_key {
inline constexpr Field<uint32_t> kParent{2};
inline constexpr Field<uint16_t> kNameLength{6};
inline constexpr size_t kName = 8;

Key Make(uint32_t parent, std::u16string_view stored_name);
inline StoredUnits Name(KeyView key) { return {key.data() + kName, kNameLength.Get(&key[0])}; }
extern const KeyOrder kFolded;
extern const KeyOrder kExact;
}  // namespace catalog_key

// Further extents of forks: by file, fork and block of the fork.
namespace extents_key {
enum class ForkType : uint8_t { kData = 0, kResource = 0xff };
inline constexpr Field<uint8_t> kForkType{2};
inline constexpr Field<uint32_t> kFileId{4};
inline constexpr Field<uint32_t> kStartBlock{8};

Key Make(uint32_t file_id, ForkType type, uint32_t start_block);
extern const KeyOrder kOrder;
}  // namespace extents_key

// Extended attributes: by file, name and block of the attribute's own fork.
namespace attributes_key {
inline constexpr Field<uint32_t> kFileId{4};
inline constexpr Field<uint32_t> kStartBlock{8};
inline constexpr Field<uint16_t> kNameLength{12};
inline constexpr size_t kName = 14;

Key Make(uint32_t file_id, std::u16string_view name, uint32_t start_block);
inline StoredUnits Name(KeyView key) { return {key.data() + kName, kNameLength.Get(&key[0])}; }
extern const KeyOrder kOrder;
}  // namespace attributes_key

}  // namespace hfsplus
