/*
 * Rejects figures from an image that would break the unchecked arithmetic of ChunkGeometry's
 * accessors.
 */
#include "image_engine/chunk_geometry.h"

#include <bit>

#include "fs_processors/errors.h"

namespace resizer {

ChunkGeometry::ChunkGeometry(uint32_t sector_size, uint32_t sectors_per_block,
                             uint32_t blocks_per_chunk, uint32_t sector_offset)
    : sector_size_(sector_size),
      sectors_per_block_(sectors_per_block),
      blocks_per_chunk_(blocks_per_chunk),
      sector_offset_(sector_offset) {
  const uint64_t sectors = uint64_t{sectors_per_block} * blocks_per_chunk;
  // The sector size is tested before it divides. Dividing the limit avoids an overflowing product:
  // 512-byte sectors allow 0xff000000 / 512 = 8355840 per chunk.
  if (sector_size < 512 || !std::has_single_bit(sector_size) || sectors == 0 ||
      sectors > kLargestChunk / sector_size || sector_offset >= sectors) {
    throw CorruptImage(Here());
  }
}

void ChunkGeometry::CheckSectorCount(uint64_t sector_count) const {
  // Zero sectors with offset 0 would wrap around in ChunkCount.
  if (sector_count == 0 || sector_count > INT64_MAX / sector_size_) throw CorruptImage(Here());
}

}  // namespace resizer
