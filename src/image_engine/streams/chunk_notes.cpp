/*
 * Reads two optional tables that lie beside a partition's chunks and are indexed by a chunk's
 * place among the stored ones. The digests come back as a list, while the bits are unpacked once
 * in the constructor and then serve every query. A table without bytes is not an error: the list
 * is empty, or `bits_` stays unset.
 */
#include "image_engine/streams/chunk_notes.h"

#include <algorithm>

#include "image_engine/compressor.h"

namespace resizer {

std::vector<Md5::Digest> ReadChunkDigests(ri_file& image, const PartitionItem& partition,
                                          uint64_t stored_chunks) {
  const ImageRange range = partition.ranges[PartitionItem::kChunkDigests];
  constexpr size_t kSize = std::tuple_size_v<Md5::Digest>;
  // A length that does not fit counts as no digests, not as damage: with 16-byte digests, 3 stored
  // chunks need exactly 48 bytes.
  if (range.length == 0 || range.length != stored_chunks * kSize) return {};
  const std::vector<uint8_t> bytes = ReadBytes(image, range);
  std::vector<Md5::Digest> digests(stored_chunks);
  for (size_t n = 0; n < digests.size(); ++n) {
    std::copy_n(&bytes[n * kSize], kSize, digests[n].begin());
  }
  return digests;
}

PresentBlocks::PresentBlocks(ri_file& image, const PartitionItem& partition,
                             const ChunkGeometry& geometry, uint32_t compression,
                             uint64_t stored_chunks)
    : blocks_per_chunk_(geometry.blocks_per_chunk()) {
  const ImageRange range = partition.ranges[PartitionItem::kPresentBlocks];
  if (range.length == 0) return;
  const std::vector<uint8_t> packed = ReadBytes(image, range);
  std::vector<uint8_t> bytes;
  const uint64_t size = CreateDecompressor(compression)->ProcessToBuffer(packed, bytes);
  // The smaller number wins, so the copy below stays inside `bytes` and bits behind the last
  // stored chunk are dropped.
  bits_.emplace(std::min(8 * size, blocks_per_chunk_ * stored_chunks));
  std::copy_n(bytes.data(), bits_->byte_count(), bits_->bytes());
  // Clears what lies behind the last bit: with 13 bits, `rest` is 5 and the mask 0x1f keeps bits 0
  // to 4 of the second byte.
  if (const uint64_t rest = bits_->count() % 8) {
    bits_->bytes()[bits_->byte_count() - 1] &= 0xff >> (8 - rest);
  }
}

std::vector<uint8_t> PresentBlocks::GetBitmap(uint64_t n) const {
  std::vector<uint8_t> bitmap((blocks_per_chunk_ + 7) / 8);
  // Without a table the one run spans the chunk, so all its blocks are set.
  ForEachRun(
      n, [&](uint64_t first, uint64_t count) { SetBitRange(bitmap.data(), first, first + count); });
  return bitmap;
}

}  // namespace resizer
