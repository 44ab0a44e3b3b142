// A decompressed chunk: the data of its present blocks, one behind the other, and the bitmap that
// tells which blocks these are.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "image_engine/chunk_geometry.h"
#include "image_engine/compressor.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

// Bytes that the present ones among the chunk's first `blocks` take. Bits behind the chunk's last
// block do not count.
size_t PackedSize(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap, uint32_t blocks);
inline size_t PackedSize(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap) {
  return PackedSize(geometry, bitmap, geometry.blocks_per_chunk());
}

// Bytes that a deduplicated chunk may have beside its blocks, once it is decompressed.
inline size_t ReferenceBytes(const ChunkGeometry& geometry) {
  return (size_t{geometry.sectors_per_chunk()} + 7) / 8;
}

// Decompresses a chunk's present blocks, which take `size` bytes, to the start of `target`. With a
// resolver, which may be null, that has room for ReferenceBytes more. Throws CorruptImage when
// anything else comes out.
void UnpackBlocks(Compressor& decompressor, std::span<const uint8_t> compressed, uint64_t size,
                  std::span<uint8_t> target, DeduplicationResolver* resolver,
                  bool only_check = false);

// Copies `count` sectors of the chunk, from its sector `first` on, to `target`.
void CopyPackedSectors(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap,
                       const uint8_t* data, uint32_t first, uint32_t count, uint8_t* target);

}  // namespace resizer
