// A decompressed chunk: the data of its present blocks, one behind the other, and the bitmap that
// tells which blocks these are.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "image_engine/chunk_geometry.h"

namespace resizer {

// Bytes that the present ones among the chunk's first `blocks` take. Bits behind the chunk's last
// block do not count.
size_t PackedSize(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap, uint32_t blocks);
inline size_t PackedSize(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap) {
  return PackedSize(geometry, bitmap, geometry.blocks_per_chunk());
}

// Copies `count` sectors of the chunk, from its sector `first` on, to `target`.
void CopyPackedSectors(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap,
                       const uint8_t* data, uint32_t first, uint32_t count, uint8_t* target);

}  // namespace resizer
