// The index of a large directory. Its root lies behind the entry ".." of the first block, which
// spans it; further nodes are blocks that look like one unused entry. Everything else is a leaf, an
// ordinary block of entries.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace ext {

struct IndexNode {
  struct Entry {
    uint32_t hash;   // the lowest that lies there; bit 0: the block before holds some of it too
    uint32_t block;  // of the directory
  };

  static constexpr uint8_t kDeepest = 1;

  // Nothing when the sizes in them, or the order of their entries, cannot be right.
  static std::optional<IndexNode> ReadRoot(std::span<const uint8_t> block);
  static std::optional<IndexNode> Read(std::span<const uint8_t> block);

  // Of a root only.
  uint8_t hash_version = 0;
  uint8_t levels = 0;  // of nodes below it

  std::vector<Entry> entries;  // at least one; the first has hash 0
};

}  // namespace ext
