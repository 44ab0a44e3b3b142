// Which blocks a file consists of, as sorted runs. Blocks that no run covers are holes.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace ext {

// Logical blocks [logical, logical + length) of a file lie from `physical` on.
struct Extent {
  uint64_t logical = 0;
  uint64_t physical = 0;
  uint32_t length = 0;
  bool unwritten = false;  // allocated, but reads as zeros

  uint64_t end() const { return logical + length; }

  friend bool operator==(const Extent&, const Extent&) = default;
};

class ExtentList {
 public:
  // `blocks` has the physical block of each logical one, 0 for a hole.
  static ExtentList FromBlockArray(std::span<const uint64_t> blocks);

  // False, and nothing changes, when `extent` is empty, wraps, or overlaps another one.
  [[nodiscard]] bool Insert(const Extent& extent);
  // Adds one block, to the last extent when it goes on there. A physical block of 0 is a hole.
  [[nodiscard]] bool Append(uint64_t logical, uint64_t physical);

  // The extent that holds the block, else the next one; null when there is none. Valid until the
  // list changes.
  const Extent* FindExtent(uint64_t logical) const;
  // 0 for a hole; nothing behind the last extent.
  std::optional<uint64_t> MapBlock(uint64_t logical) const;

  const std::vector<Extent>& extents() const { return extents_; }
  uint64_t logical_length() const { return extents_.empty() ? 0 : extents_.back().end(); }
  uint64_t mapped_blocks() const { return mapped_blocks_; }

 private:
  std::vector<Extent> extents_;
  uint64_t mapped_blocks_ = 0;
};

}  // namespace ext
