// How a page of a container's block map is stored: a few bits for each extent, as the difference to
// the one before.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace backupmedia {

// Logical blocks [first, first + count) lie in the physical blocks from `physical` on. In a page
// above the lowest level: the child page for the blocks from `first` on lies in block `physical`.
struct BlockExtent {
  uint64_t first;
  uint64_t physical;
  uint64_t count;

  uint64_t end() const { return first + count; }
  uint64_t physical_end() const { return physical + count; }

  friend bool operator==(const BlockExtent&, const BlockExtent&) = default;
};

// Extents are sorted by `first` and do not overlap, and no physical block is 0; neither is stored
// otherwise nor accepted. No block number reaches 2^63, sums included. Both throw Common::Error.
void EncodePage(std::span<const BlockExtent> extents, std::span<uint8_t> page);
std::vector<BlockExtent> DecodePage(std::span<const uint8_t> page);

// How many pages of `page_size` bytes the extents need when each gets an equal share of them.
uint64_t PiecesNeeded(std::span<const BlockExtent> extents, uint32_t page_size);

}  // namespace backupmedia
