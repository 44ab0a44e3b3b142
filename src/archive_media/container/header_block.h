// The block that makes a container's changes visible: sizes, the roots of its maps, a checksum.
//
// Blocks 1 and 2 hold a copy each. The valid one with the greater sequence number counts; a commit
// writes the other.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

namespace backupmedia {

// Blocks 0 to 2 hold the volume header and the two copies.
inline constexpr uint64_t kFirstDataBlock = 3;

struct ContainerHeader {
  static constexpr uint32_t kSize = 48;

  uint32_t checksum = 0;
  uint32_t sequence = 0;     // never 0
  uint32_t random = 0;       // tells commits with equal content apart
  uint32_t reset_count = 0;  // how often freed blocks became free for use
  uint32_t region_start = 0;
  uint32_t region_size = 0;
  uint64_t allocation_cursor = 0;  // blocks before it were looked at since the last reset
  uint64_t logical_size = 0;
  uint64_t committed_size = 0;

  friend bool operator==(const ContainerHeader&, const ContainerHeader&) = default;
};

// The roots that follow the header, each in `region_size` bytes.
enum class MapRegion {
  kBlocks = 0,     // logical block -> physical block
  kAllocated = 1,  // blocks in use, each mapped to itself
  kReserved = 2,   // blocks that were in use at the last reset: not to be written yet
};

// Empty when the checksum does not hold or a region lies outside the block.
std::optional<ContainerHeader> ParseHeaderBlock(std::span<const uint8_t> block);

std::span<uint8_t> RegionOf(std::span<uint8_t> block, const ContainerHeader& header,
                            MapRegion region);

// Puts the header before the regions that `block` already holds, with a checksum over both.
void SealHeaderBlock(ContainerHeader& header, std::span<uint8_t> block);

}  // namespace backupmedia
