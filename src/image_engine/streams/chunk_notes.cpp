#include "image_engine/streams/chunk_notes.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "image_engine/codec/compressor.h"

namespace resizer {

namespace {

constexpr size_t kDigestSize = std::tuple_size_v<Md5::Digest>;

}  // namespace

ChunkDigests::ChunkDigests(ri_file& image, const PartitionItem& partition, uint64_t stored_chunks)
    : bytes_(ReadBytes(image, partition.ranges[PartitionItem::kChunkDigests])) {
  if (!bytes_.empty() && bytes_.size() != stored_chunks * kDigestSize) throw CorruptImage(Here());
}

Md5::Digest ChunkDigests::Get(uint64_t n) const {
  Md5::Digest digest;
  std::copy_n(bytes_.begin() + n * kDigestSize, kDigestSize, digest.begin());
  return digest;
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
  bits_.emplace(std::min(8 * size, blocks_per_chunk_ * stored_chunks));
  std::copy_n(bytes.data(), bits_->byte_count(), bits_->bytes());
  if (const uint64_t rest = bits_->count() % 8) {
    bits_->bytes()[bits_->byte_count() - 1] &= 0xff >> (8 - rest);
  }
}

std::vector<uint8_t> PresentBlocks::GetBitmap(uint64_t n) const {
  std::vector<uint8_t> bitmap((blocks_per_chunk_ + 7) / 8);
  ForEachRun(
      n, [&](uint64_t first, uint64_t count) { SetBitRange(bitmap.data(), first, first + count); });
  return bitmap;
}

}  // namespace resizer
