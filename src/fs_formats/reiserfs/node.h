// Blocks of the tree that holds everything on ReiserFS. Inner nodes point to nodes of the level
// below; leaves, of level 1, hold items: what is known of a file, names, short data, and lists of
// blocks with longer data.
#pragma once

#include <cstdint>
#include <functional>

#include "fs_formats/fields.h"

namespace reiserfs {

using fs_formats::Field;

inline constexpr uint32_t kHighestLevel = 5;
inline constexpr size_t kNodeHead = 24;

namespace node {

inline constexpr Field<uint16_t> kLevel{0};
inline constexpr Field<uint16_t> kItems{2};
inline constexpr Field<uint16_t> kFreeSpace{4};  // bytes

}  // namespace node

// In a leaf, behind its head. The items themselves lie at its end.
namespace item {

inline constexpr size_t kHead = 24;
inline constexpr Field<uint32_t> kDirectoryId{0};
inline constexpr Field<uint32_t> kObjectId{4};
inline constexpr Field<uint64_t> kOffset{8};  // 3.6: the upper 4 bits are the type
inline constexpr Field<uint32_t> kOldOffset{8};
inline constexpr Field<uint32_t> kOldType{12};   // 3.5
inline constexpr Field<uint16_t> kEntries{16};   // of a directory
inline constexpr Field<uint16_t> kLength{18};    // bytes
inline constexpr Field<uint16_t> kLocation{20};  // byte of the block
inline constexpr Field<uint16_t> kVersion{22};

inline constexpr uint32_t kOldDirectory = 500;

}  // namespace item

struct FileStatus {
  uint16_t mode = 0;
  uint32_t links = 0;
  uint64_t size = 0;
};

// Bad blocks are listed in the tree as if they were the data of a file.
enum class BlockUse { kNode, kData, kBad };

struct NodeVisitor {
  // `pointer` is the number of a block, which may be changed; of data and bad blocks it is never 0.
  std::function<void(uint8_t* pointer, BlockUse use)> pointer;
  std::function<void(const FileStatus&)> file;  // may be empty
};

// False when the node is damaged; part of it may have been visited then.
bool VisitNode(uint8_t* block, uint32_t block_size, const NodeVisitor& visitor);

}  // namespace reiserfs
