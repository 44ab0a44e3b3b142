/*
 * Counts and builds the indirect blocks of a file without holes. BuildIndirectBlocks checks the
 * number of blocks with CountIndirectBlocks, then lets a Builder fill the inode's pointers in file
 * order. The Builder takes from the front of two lists that all its recursive calls share, and the
 * count checked before ensures that the list of indirect blocks does not run out.
 */
#include "fs_formats/ext/indirect_blocks.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "kernel/bytes.h"
#include "kernel/rounding.h"

namespace ext {

namespace {

constexpr uint32_t kLevels = kBlockPointers - kDirectBlocks;

// Fills in what one block of the given level maps, from the front of `blocks`, and answers it.
class Builder {
 public:
  Builder(std::span<const uint64_t> blocks, std::span<const uint64_t> indirect, uint32_t block_size,
          const WriteNode& write)
      : blocks_(blocks), indirect_(indirect), block_size_(block_size), write_(write) {}

  // Takes a block's number before those of its children, but writes it after them, when its
  // contents are complete. Once the data blocks are used up it answers 0 and takes no indirect
  // block.
  uint32_t Next(uint32_t level) {
    if (blocks_.empty()) return 0;
    if (level == 0) return Take(blocks_);
    const uint32_t block = Take(indirect_);
    std::vector<uint8_t> contents(block_size_);
    for (uint32_t at = 0; at < block_size_ && !blocks_.empty(); at += 4) {
      StoreLe(&contents[at], Next(level - 1));
    }
    write_(block, contents);
    return block;
  }

 private:
  static uint32_t Take(std::span<const uint64_t>& list) {
    const uint64_t block = list.front();
    list = list.subspan(1);
    // Loses nothing: BuildIndirectBlocks has refused numbers above 32 bits.
    return static_cast<uint32_t>(block);
  }

  std::span<const uint64_t> blocks_;
  std::span<const uint64_t> indirect_;
  const uint32_t block_size_;
  const WriteNode& write_;
};

}  // namespace

std::optional<uint64_t> CountIndirectBlocks(uint64_t blocks, uint32_t block_size) {
  const uint64_t pointers = block_size / 4;
  uint64_t rest = blocks - std::min<uint64_t>(blocks, kDirectBlocks);
  uint64_t count = 0;
  uint64_t covered = 1;  // by one pointer of a block of this level
  for (uint32_t level = 1; level <= kLevels && rest > 0; ++level) {
    const uint64_t here = std::min(rest, covered * pointers);
    // One round for each depth of this tree. With 1024-byte blocks, 300 blocks leave 288 after the
    // direct ones: 256 need one block at level 1, the other 32 need two at level 2, together 3.
    for (uint64_t each = covered; each > 0; each /= pointers)
      count += DivideUp(here, each * pointers);
    rest -= here;
    covered *= pointers;
  }
  if (rest > 0) return std::nullopt;
  return count;
}

uint64_t LargestFile(uint32_t block_size, bool has_extents) {
  if (has_extents) return (uint64_t{1} << 32) * block_size - 1;
  const uint64_t pointers = block_size / 4;
  const uint64_t blocks =
      kDirectBlocks + pointers + pointers * pointers + pointers * pointers * pointers;
  return blocks * block_size;
}

bool BuildIndirectBlocks(std::span<const uint64_t> blocks, std::span<const uint64_t> indirect,
                         uint32_t block_size, std::span<uint8_t> map, const WriteNode& write) {
  const auto is_too_large = [](uint64_t block) {
    return block > std::numeric_limits<uint32_t>::max();
  };
  // A file too large to map gives nothing here, which is unequal to any size and so fails as well.
  if (CountIndirectBlocks(blocks.size(), block_size) != indirect.size() ||
      std::ranges::any_of(blocks, is_too_large) || std::ranges::any_of(indirect, is_too_large)) {
    return false;
  }
  Builder builder(blocks, indirect, block_size, write);
  for (uint32_t pointer = 0; pointer < kBlockPointers; ++pointer) {
    const uint32_t level = pointer < kDirectBlocks ? 0 : pointer - kDirectBlocks + 1;
    StoreLe(&map[pointer * 4], builder.Next(level));
  }
  return true;
}

}  // namespace ext
