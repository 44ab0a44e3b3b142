#include "image_engine/packed_chunk.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace resizer {

namespace {

bool IsPresent(std::span<const uint8_t> bitmap, uint32_t block) {
  return (bitmap[block / 8] >> (block % 8) & 1) != 0;
}

}  // namespace

uint32_t CountPresentBlocks(const ChunkGeometry&, std::span<const uint8_t> bitmap,
                            uint32_t blocks) {
  const uint32_t whole_bytes = blocks / 8;
  int count = 0;
  uint32_t i = 0;
  for (uint64_t word; i + sizeof(word) <= whole_bytes; i += sizeof(word)) {
    std::memcpy(&word, &bitmap[i], sizeof(word));
    count += std::popcount(word);
  }
  for (; i < whole_bytes; ++i) count += std::popcount(bitmap[i]);
  if (const uint32_t rest = blocks % 8) {
    count += std::popcount(static_cast<uint8_t>(bitmap[i] & ((1 << rest) - 1)));
  }
  return static_cast<uint32_t>(count);
}

void CopyPackedSectors(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap,
                       const uint8_t* data, uint32_t first, uint32_t count, uint8_t* target) {
  if (count == 0) return;
  const uint32_t sectors_per_block = geometry.sectors_per_block();
  const uint32_t end_block = (first + count - 1) / sectors_per_block + 1;
  uint32_t block = first / sectors_per_block;
  uint32_t skipped = first % sectors_per_block;  // sectors of `block` in front of the range
  data += size_t{CountPresentBlocks(geometry, bitmap, block)} * geometry.block_bytes();

  // One run of present or of absent blocks at a time.
  while (count > 0) {
    const bool present = IsPresent(bitmap, block);
    uint32_t run_end = block + 1;
    while (run_end < end_block && IsPresent(bitmap, run_end) == present) ++run_end;

    const uint32_t sectors = std::min(count, (run_end - block) * sectors_per_block - skipped);
    const size_t bytes = size_t{sectors} * geometry.sector_size();
    if (present) {
      std::memcpy(target, data + size_t{skipped} * geometry.sector_size(), bytes);
      data += size_t{run_end - block} * geometry.block_bytes();
    } else {
      std::memset(target, 0, bytes);
    }
    target += bytes;
    count -= sectors;
    block = run_end;
    skipped = 0;
  }
}

}  // namespace resizer
