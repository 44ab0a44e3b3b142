// The older way to map a file's blocks: the inode's block map names the first twelve, then a block
// with the numbers of further ones, then one with the numbers of such blocks, and so on.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "fs_formats/ext/extent_tree.h"

namespace ext {

inline constexpr uint32_t kDirectBlocks = 12;
inline constexpr uint32_t kBlockPointers = 15;  // of an inode; the last three are indirect

// Blocks that map a file of `blocks` blocks without holes; nothing when it is too large for that.
std::optional<uint64_t> CountIndirectBlocks(uint64_t blocks, uint32_t block_size);

// In bytes, of a file that is mapped in this way or by extents. Most of it may be holes.
uint64_t LargestFile(uint32_t block_size, bool has_extents);

// Makes the block map of such a file in `map`, and hands every indirect block to `write`. False
// when `indirect` are not as many as are needed, or a block number is too large.
[[nodiscard]] bool BuildIndirectBlocks(std::span<const uint64_t> blocks,
                                       std::span<const uint64_t> indirect, uint32_t block_size,
                                       std::span<uint8_t> map, const WriteNode& write);

}  // namespace ext
