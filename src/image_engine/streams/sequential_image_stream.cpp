/*
 * Serves a partition's sectors from chunks that are each one record in the image: a bitmap, then
 * compressed blocks. Io splits a range by chunks, looks each up with FindChunk, and either writes
 * zeros or loads the chunk and copies sectors out of it. `record_` and `data_` hold the current
 * chunk's bitmap and unpacked blocks and are valid only together. ReadStoredChunk hands out
 * records as they are stored, past these buffers.
 */
#include "image_engine/streams/sequential_image_stream.h"

#include <algorithm>
#include <cstring>

#include "fs_processors/errors.h"
#include "image_engine/image_io.h"
#include "image_engine/streams/packed_chunk.h"

namespace resizer {

// The buffers are sized once from the map: `record_` for a bitmap and the largest compressed data,
// `data_` for a full chunk. Both have room for the reference bytes besides.
SequentialImageStream::SequentialImageStream(ri_file& image, ChunkIndex index,
                                             const PartitionSectors& sectors,
                                             DeduplicationResolver* resolver)
    : image_(image),
      map_(LoadSequentialChunkMap(index, sectors)),
      resolver_(resolver),
      decompressor_(CreateDecompressor(map_.compression)),
      reference_bytes_(ReferenceBytes(map_.geometry)),
      largest_record_(map_.geometry.bitmap_bytes() + reference_bytes_ +
                      decompressor_->MaxOutputSize(map_.geometry.chunk_bytes())),
      record_(std::make_unique_for_overwrite<uint8_t[]>(largest_record_)),
      data_(std::make_unique_for_overwrite<uint8_t[]>(map_.geometry.chunk_bytes() +
                                                      reference_bytes_)) {
  // The size is that of the sectors that can be read, which may be fewer than the partition has.
  SetLayout(map_.geometry, sectors.stored);
}

void SequentialImageStream::Io(Common::Error& status, Fdisk::IoOperation operation,
                               uint64_t position, void* buffer, uint64_t count) {
  status = CatchErrors([&] {
    if (operation != Fdisk::IoOperation::kRead) {
      ThrowInternalError(Here(), "Internal error: attempt to write to SequentialImageStream");
    }
    // Comes before the first chunk, so a range that goes too far leaves the buffer untouched.
    CheckRange(position, count);
    auto* target = static_cast<uint8_t*>(buffer);
    ForEachChunk(position, count, [&](uint64_t chunk, uint32_t first, uint32_t sectors) {
      const size_t bytes = size_t{sectors} * GetSectorSize();
      const ChunkEntry entry = FindChunk(chunk);
      // Needs no load, so the current chunk stays at hand.
      if (entry.size == 0) {
        std::memset(target, 0, bytes);
      } else {
        LoadChunk(chunk, entry);
        CopyPackedSectors(map_.geometry, bitmap(), data_.get(), first, sectors, target);
      }
      target += bytes;
    });
  });
}

uint32_t SequentialImageStream::ReadStoredChunk(uint64_t chunk, std::span<uint8_t> buffer) {
  const ChunkEntry entry = FindChunk(chunk);
  if (entry.size == 0) {
    // A chunk that is not stored is told as a bitmap without present blocks, with no data behind
    // it.
    std::ranges::fill(buffer.first(map_.geometry.bitmap_bytes()), uint8_t{0});
    return map_.geometry.bitmap_bytes();
  }
  ReadRecord(entry, buffer.data());
  return entry.size;
}

void SequentialImageStream::Preload() {
  RangeSet ranges;
  // Entries of chunks that are not stored have size 0, which Insert leaves out.
  for (const ChunkEntry& entry : map_.chunks) ranges.Insert(entry.position, entry.size);
  PreloadRanges(image_, ranges);
}

DeduplicationResolver* SequentialImageStream::GetDeduplicationResolver() {
  if (!map_.deduplicated) return nullptr;
  // Thrown when a stored chunk is first loaded, not on opening: absent chunks and raw records can
  // still be read without the resolver.
  if (!resolver_) throw DedupInvalid(Here());
  return resolver_;
}

ChunkEntry SequentialImageStream::FindChunk(uint64_t chunk) const {
  // The table may end before the partition does; chunks behind it count as not stored.
  if (chunk >= map_.chunks.size()) return {0, 0};
  const ChunkEntry& entry = map_.chunks[chunk];
  // A record has at least its bitmap and at most what `record_` holds. LoadChunk relies on both,
  // for its read and for cutting off the bitmap.
  if (entry.size != 0 &&
      (entry.size < map_.geometry.bitmap_bytes() || entry.size > largest_record_)) {
    ThrowInternalError(Here(), "Internal error: invalid compressed chunk size in partition stream");
  }
  return entry;
}

void SequentialImageStream::ReadRecord(const ChunkEntry& entry, uint8_t* target) {
  ReadImageAt(Here(), image_, entry.position, {target, entry.size});
}

void SequentialImageStream::LoadChunk(uint64_t chunk, const ChunkEntry& entry) {
  if (chunk == current_) return;
  // Both buffers are about to change, so a failure below must leave no chunk marked as current.
  current_ = kNoChunk;
  ReadRecord(entry, record_.get());
  // Needs the new record, as the size comes from its bitmap: 5 present blocks of 4096 bytes make
  // 20480.
  const uint64_t size = PackedSize(map_.geometry, bitmap());
  UnpackBlocks(*decompressor_,
               std::span(record_.get(), entry.size).subspan(map_.geometry.bitmap_bytes()), size,
               {data_.get(), size + reference_bytes_}, GetDeduplicationResolver());
  current_ = chunk;
}

// A view of the start of `record_`, so its content changes with the next load.
std::span<const uint8_t> SequentialImageStream::bitmap() const {
  return {record_.get(), map_.geometry.bitmap_bytes()};
}

}  // namespace resizer
