// The tree that maps a file's blocks when its inode has kHasExtents. The root lies in the inode's
// block map, every other node in a block of its own: a header, then entries of equal size. In a
// leaf they are extents, above it child nodes.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>

#include "fs_formats/ext/extent_list.h"

namespace ext {

class ExtentNode {
 public:
  static constexpr uint32_t kDeepest = 5;  // no file needs more levels below its root
  // In blocks. An entry with a longer one tells that it is unwritten, and is so much too long.
  static constexpr uint32_t kLongestExtent = 32768;

  struct Child {
    uint64_t logical;  // the first block that it maps
    uint64_t block;    // where it lies
  };

  // `bytes` outlives the node. Nothing when the header is damaged.
  static std::optional<ExtentNode> Read(std::span<const uint8_t> bytes);
  static uint32_t Capacity(size_t node_size) {
    return static_cast<uint32_t>((node_size - kEntrySize) / kEntrySize);
  }

  uint32_t depth() const { return depth_; }  // 0 for a leaf
  uint32_t count() const { return count_; }

  // Entries below count(), of a leaf and of any other node. The key is the first block that an
  // entry maps; a node has that of its first entry.
  Extent GetExtent(uint32_t index) const;
  Child GetChild(uint32_t index) const;
  uint64_t GetKey(uint32_t index) const;

  // Makes a node of zeros that has room for what its bytes can hold. Entries are added in order.
  static void Format(std::span<uint8_t> bytes, uint32_t depth);
  // False when the extent is longer than an entry can tell, or the node is full.
  [[nodiscard]] static bool Add(std::span<uint8_t> bytes, const Extent& extent);
  [[nodiscard]] static bool Add(std::span<uint8_t> bytes, const Child& child);

 private:
  static constexpr uint32_t kEntrySize = 12;  // of the header too

  std::span<const uint8_t> bytes_;
  uint32_t depth_ = 0;
  uint32_t count_ = 0;
};

// The smallest tree for this many extents: its levels below the root, and their blocks.
struct ExtentTreeSize {
  uint32_t depth = 0;
  uint64_t blocks = 0;
};
ExtentTreeSize MeasureExtentTree(uint64_t extents, uint32_t block_size);

using WriteNode = std::function<void(uint64_t block, std::span<const uint8_t> contents)>;

// Makes such a tree in `root`, an inode's block map, and hands every other node to `write`. False
// when `blocks` are not as many as the tree needs, or an extent is too long.
[[nodiscard]] bool BuildExtentTree(std::span<const Extent> extents,
                                   std::span<const uint64_t> blocks, uint32_t block_size,
                                   std::span<uint8_t> root, const WriteNode& write);

}  // namespace ext
