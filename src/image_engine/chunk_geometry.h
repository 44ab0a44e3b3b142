// How a partition is cut into chunks: sectors make blocks, which are stored or absent as a whole;
// blocks make chunks, which are compressed as a whole.
#pragma once

#include <cstdint>

namespace resizer {

// Bytes of any chunk. Leaves room for what a stored one may have beyond its data: its bitmap, and a
// thousandth when the data does not compress.
inline constexpr uint64_t kLargestChunk = 0xff000000;

// Valid whatever it was made from: no figure is 0, and the sizes of a chunk, of its bitmap and of
// its stored record fit into 32 bits.
class ChunkGeometry {
 public:
  ChunkGeometry() = default;  // the smallest one: a sector is a chunk

  // Takes what an image says; throws CorruptImage when nobody can have written it.
  // `sector_offset`: the grid of chunks begins that many sectors before sector 0.
  ChunkGeometry(uint32_t sector_size, uint32_t sectors_per_block, uint32_t blocks_per_chunk,
                uint32_t sector_offset);

  uint32_t sector_size() const { return sector_size_; }
  uint32_t sectors_per_block() const { return sectors_per_block_; }
  uint32_t blocks_per_chunk() const { return blocks_per_chunk_; }
  uint32_t sector_offset() const { return sector_offset_; }

  uint32_t sectors_per_chunk() const { return blocks_per_chunk_ * sectors_per_block_; }
  uint32_t block_bytes() const { return sectors_per_block_ * sector_size_; }
  uint32_t chunk_bytes() const { return sectors_per_chunk() * sector_size_; }
  uint32_t bitmap_bytes() const { return (blocks_per_chunk_ + 7) / 8; }

  // Chunks of a partition of `sector_count` sectors, which is a size that CheckSectorCount took.
  uint64_t ChunkCount(uint64_t sector_count) const {
    return (sector_offset_ + sector_count - 1) / sectors_per_chunk() + 1;
  }

  // Throws CorruptImage for a partition without sectors, or one whose last byte no signed 64-bit
  // position reaches.
  void CheckSectorCount(uint64_t sector_count) const;

 private:
  uint32_t sector_size_ = 512;
  uint32_t sectors_per_block_ = 1;
  uint32_t blocks_per_chunk_ = 1;
  uint32_t sector_offset_ = 0;
};

}  // namespace resizer
