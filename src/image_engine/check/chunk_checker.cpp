/*
 * Unpacks the stored chunk of each job and throws when the result does not fit its format.
 * FormatOf turns an item's chunk map into such a format, leaving is_full and digest at their
 * defaults. Process judges disk and extra file chunks by their unpacked size alone; partition
 * chunks go to CheckPartitionChunk, which takes the expected size from the bitmap in front of the
 * data. Buffer and decompressors are kept from job to job, so threads must not share a checker.
 */
#include "image_engine/check/chunk_checker.h"

#include "fs_processors/errors.h"
#include "image_engine/streams/packed_chunk.h"

namespace resizer {

namespace {

// Nobody looks at the bits behind a chunk's last block.
std::vector<uint8_t> WithoutSpareBits(std::span<const uint8_t> bitmap, uint32_t blocks) {
  std::vector<uint8_t> used(bitmap.begin(), bitmap.end());
  // With 13 blocks, 13 % 8 = 5 and 0xff >> 3 = 0x1f keeps the low five bits. A multiple of 8 would
  // give an empty mask, hence the condition.
  if (blocks % 8 != 0) used.back() &= 0xff >> (8 - blocks % 8);
  return used;
}

}  // namespace

ChunkFormat FormatOf(const SequentialChunkMap& map) {
  return {.kind = ChunkFormat::Kind::kPartition,
          .geometry = map.geometry,
          .largest_data = map.geometry.chunk_bytes(),
          .compression = map.compression,
          .deduplicated = map.deduplicated};
}

ChunkFormat FormatOf(const DiskChunkMap& map) {
  return {.kind = ChunkFormat::Kind::kDisk,
          .geometry = {},
          .unit_size = map.sector_size + 4,
          .largest_data = map.chunk_bytes(),
          .compression = map.compression};
}

ChunkFormat FormatOf(const ExtraFileChunkMap& map) {
  return {.kind = ChunkFormat::Kind::kExtraFile,
          .geometry = {},
          .largest_data = map.chunk_size,
          .compression = map.compression};
}

uint64_t LargestRecord(const ChunkFormat& format) {
  const uint64_t references = format.deduplicated ? ReferenceBytes(format.geometry) : 0;
  const uint64_t bitmap =
      format.kind == ChunkFormat::Kind::kPartition ? format.geometry.bitmap_bytes() : 0;
  // The bitmap lies uncompressed before the packed data, so it is added outside the compressor's
  // bound.
  return bitmap +
         CreateDecompressor(format.compression)->MaxOutputSize(format.largest_data + references);
}

void ChunkChecker::Process(JobQueue::Job& job) {
  const auto& chunk = static_cast<const CheckJob&>(job);
  const ChunkFormat& format = *chunk.format;
  if (format.kind == ChunkFormat::Kind::kPartition) return CheckPartitionChunk(chunk);
  if (data_.size() < format.largest_data) data_.resize(format.largest_data);
  const uint64_t size = GetDecompressor(format.compression)
                            .Process(chunk.record, std::span(data_).first(format.largest_data));
  // For 512-byte sectors the unit is 516: 1032 bytes pass, 1000 do not. A unit of 1 lets any size
  // through.
  if (size % format.unit_size != 0 || (format.is_full && size != format.largest_data)) {
    throw CorruptImage(Here());
  }
}

void ChunkChecker::CheckPartitionChunk(const CheckJob& chunk) {
  const ChunkFormat& format = *chunk.format;
  if (format.deduplicated && !resolver_) throw DedupInvalid(Here());
  const size_t bitmap_bytes = format.geometry.bitmap_bytes();
  // Must come before first(), which requires that many bytes.
  if (chunk.record.size() < bitmap_bytes) throw CorruptImage(Here());
  const auto bitmap = std::span(chunk.record).first(bitmap_bytes);
  const size_t size = PackedSize(format.geometry, bitmap);
  // References unpack behind the blocks and need room, but the digest below covers only the first
  // `size` bytes.
  const size_t room = size + (format.deduplicated ? ReferenceBytes(format.geometry) : 0);
  if (data_.size() < room) data_.resize(room);
  UnpackBlocks(GetDecompressor(format.compression), std::span(chunk.record).subspan(bitmap_bytes),
               size, std::span(data_).first(room), format.deduplicated ? resolver_ : nullptr,
               /*only_check=*/true);

  if (format.digest == ChunkFormat::Digest::kNone) return;
  Md5 digest;
  digest.Update(WithoutSpareBits(bitmap, format.geometry.blocks_per_chunk()));
  if (format.digest == ChunkFormat::Digest::kOfBitmapAndData) {
    digest.Update(std::span(data_).first(size));
  }
  if (digest.Finish() != chunk.digest) throw CorruptImage(Here());
}

Compressor& ChunkChecker::GetDecompressor(uint32_t compression) {
  // Created on first use.
  auto& decompressor = decompressors_[compression == compression::kStored ? 0 : 1];
  if (!decompressor) decompressor = CreateDecompressor(compression);
  return *decompressor;
}

}  // namespace resizer
