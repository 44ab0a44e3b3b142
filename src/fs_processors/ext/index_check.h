// Checks that an indexed directory's index leads to each of its names.
#pragma once

#include <map>
#include <string_view>
#include <vector>

#include "fs_formats/ext/directory_index.h"
#include "fs_formats/ext/superblock.h"

namespace resizer {

class HashIndexCheck {
 public:
  explicit HashIndexCheck(const ext::Superblock& superblock) : superblock_(superblock) {}

  // Blocks come in their order, from the first on; after each the names that it holds, without "."
  // and "..".
  void AddBlock(uint64_t logical, std::span<const uint8_t> block);
  void AddName(std::string_view name);
  // After the last one; then the next directory can follow.
  bool IsSound();

 private:
  struct Hashes {
    uint32_t lowest = ~0u;
    uint32_t highest = 0;
    bool is_reached = false;
  };

  bool IsSoundBelow(const ext::IndexNode& node, uint32_t levels, uint32_t end);
  bool Reach(uint32_t block, uint32_t levels, uint32_t start, uint32_t end);

  const ext::Superblock& superblock_;
  std::optional<ext::IndexNode> root_;
  std::map<uint64_t, ext::IndexNode> nodes_;  // and leaves without entries that look like one
  std::vector<Hashes> blocks_;
  bool has_unknown_hash_ = false;
};

}  // namespace resizer
