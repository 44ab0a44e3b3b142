/*
 * Turns a chunk's compressed blocks into packed data and copies sectors out of it. Since absent
 * blocks take no room there, a block's place follows from the number of present blocks before it,
 * which the bitmap gives.
 */
#include "image_engine/streams/packed_chunk.h"

#include <algorithm>
#include <cstring>

#include "fs_formats/bitmap.h"
#include "fs_processors/errors.h"

namespace resizer {

size_t PackedSize(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap, uint32_t blocks) {
  return CountSetBitsInRange(bitmap.data(), 0, blocks) * geometry.block_bytes();
}

void UnpackBlocks(Compressor& decompressor, std::span<const uint8_t> compressed, uint64_t size,
                  std::span<uint8_t> target, DeduplicationResolver* resolver, bool only_check) {
  if (compressed.empty() && size == 0) return;  // no block is present
  if (!resolver) {
    // Without a resolver the output must fill the expected size exactly.
    if (decompressor.Process(compressed, target.first(size)) != size) throw CorruptImage(Here());
    return;
  }
  // Here the output may be shorter or longer than `size`, so the whole target is offered. The rest
  // is zeroed so that the resolver sees no bytes of an earlier chunk.
  const uint64_t filled = decompressor.Process(compressed, target);
  std::ranges::fill(target.subspan(filled), uint8_t{0});
  resolver->Resolve(target, size, only_check);
}

void CopyPackedSectors(const ChunkGeometry& geometry, std::span<const uint8_t> bitmap,
                       const uint8_t* data, uint32_t first, uint32_t count, uint8_t* target) {
  if (count == 0) return;
  const uint32_t sectors_per_block = geometry.sectors_per_block();
  // With 4 sectors per block, 5 sectors from sector 6 on lie in blocks 1 and 2: `end_block` is 3,
  // `block` 1 and `skipped` 2.
  const uint32_t end_block = (first + count - 1) / sectors_per_block + 1;
  uint32_t block = first / sectors_per_block;
  uint32_t skipped = first % sectors_per_block;  // sectors of `block` in front of the range
  data += PackedSize(geometry, bitmap, block);

  // One run of present or of absent blocks at a time.
  while (count > 0) {
    const bool present = TestBit(bitmap.data(), block);
    uint32_t run_end = block + 1;
    while (run_end < end_block && TestBit(bitmap.data(), run_end) == present) ++run_end;

    // In that example, if both blocks are present, the run offers 2 * 4 - 2 = 6 sectors, of which
    // 5 are taken.
    const uint32_t sectors = std::min(count, (run_end - block) * sectors_per_block - skipped);
    const size_t bytes = size_t{sectors} * geometry.sector_size();
    if (present) {
      std::memcpy(target, data + size_t{skipped} * geometry.sector_size(), bytes);
      // Moves on by whole blocks, also when the run began inside one; absent runs leave `data`
      // where it is.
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
