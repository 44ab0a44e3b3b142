// Where the blocks of a fork lie. A fork is one of the two contents of a file; the volume's own
// files have one each.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "fs_formats/hfsplus/big_endian.h"
#include "kernel/rounding.h"

namespace hfsplus {

// Allocation blocks that follow each other.
struct Extent {
  uint32_t start = 0;
  uint32_t count = 0;

  uint64_t End() const { return uint64_t{start} + count; }
  bool operator==(const Extent&) const = default;
};

// A fork as catalog records and the volume header describe it: 80 bytes. What does not fit into its
// eight extents stands in the tree of further extents.
namespace fork {
inline constexpr Field<uint64_t> kLogicalSize{0};
inline constexpr Field<uint32_t> kClumpSize{8};  // bytes by which it should grow
inline constexpr Field<uint32_t> kTotalBlocks{12};
inline constexpr size_t kExtents = 16;
inline constexpr size_t kSize = 80;
}  // namespace fork

// The extents of a fork in their order, in the groups of eight in which they are stored.
class ExtentsDescriptorArray {
 public:
  static constexpr size_t kGroupLength = 8;
  static constexpr size_t kGroupBytes = kGroupLength * 8;

  // Adds a stored group up to its first empty extent. False when it is not sound: an extent that
  // has only half of itself or leaves the volume, or more blocks than the volume has.
  [[nodiscard]] bool AppendGroup(const uint8_t* group, uint32_t volume_blocks);
  // Adds blocks at the end; joins them with the last extent when they follow it.
  void Append(Extent extent);

  uint32_t total() const { return total_; }
  bool empty() const { return extents_.empty(); }
  std::span<const Extent> extents() const { return extents_; }

  // The volume's blocks from a block of the fork on, up to the end of the extent. Nothing when the
  // fork ends before.
  std::optional<Extent> Map(uint32_t fork_block) const;

  // Keeps the first blocks and answers the others.
  std::vector<Extent> Truncate(uint32_t keep);

  size_t GroupCount() const { return DivideUp(extents_.size(), kGroupLength); }
  // The block of the fork at which a group begins.
  uint32_t GroupStart(size_t group) const { return starts_[group * kGroupLength]; }
  // As stored; all zeros behind the last one.
  std::array<uint8_t, kGroupBytes> Group(size_t group) const;

 private:
  void Push(Extent extent);

  std::vector<Extent> extents_;
  std::vector<uint32_t> starts_;  // of each extent within the fork
  uint32_t total_ = 0;
};

}  // namespace hfsplus
