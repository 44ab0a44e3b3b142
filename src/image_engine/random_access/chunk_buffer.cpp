/*
 * Keeps one chunk in memory as a bitmap of its present blocks and, in data_, just those blocks,
 * packed in order. Clear and Decode replace the content, Write first has AddBlocks make room for
 * absent blocks, and Read copies sectors out. size_ has to match the bitmap throughout, since it
 * tells where the packed data ends.
 */
#include "image_engine/random_access/chunk_buffer.h"

#include <algorithm>
#include <cstring>

#include "fs_formats/bitmap.h"
#include "fs_processors/errors.h"
#include "image_engine/streams/packed_chunk.h"

namespace resizer {

// The data has room for a whole chunk from the start, so AddBlocks can grow it without a new
// allocation.
ChunkBuffer::ChunkBuffer(const ChunkGeometry& geometry)
    : geometry_(geometry),
      bitmap_(geometry.bitmap_bytes()),
      data_(std::make_unique_for_overwrite<uint8_t[]>(geometry.chunk_bytes())) {}

void ChunkBuffer::Clear() {
  std::ranges::fill(bitmap_, uint8_t{0});
  size_ = 0;
}

void ChunkBuffer::Decode(std::span<const uint8_t> stored, Compressor& decompressor) {
  if (stored.size() < bitmap_.size()) throw CorruptImage(Here());
  // A bitmap with no data behind it counts as an empty chunk, whatever its bits say.
  if (stored.size() == bitmap_.size()) return Clear();
  std::ranges::copy(stored.first(bitmap_.size()), bitmap_.begin());
  size_ = PackedSize(geometry_, bitmap_);
  const std::span<uint8_t> room(data_.get(), size_);
  if (decompressor.Process(stored.subspan(bitmap_.size()), room) != size_) {
    throw CorruptImage(Here());
  }
}

void ChunkBuffer::Read(uint32_t first, uint32_t count, uint8_t* target) const {
  CopyPackedSectors(geometry_, bitmap_, data_.get(), first, count, target);
}

void ChunkBuffer::Write(uint32_t first, uint32_t count, const uint8_t* source) {
  const uint32_t first_block = first / geometry_.sectors_per_block();
  // `count` must be at least 1. With 8 sectors per block, sectors 6 to 9 touch blocks 0 and 1;
  // once both are present they are adjacent, and one copy is enough.
  AddBlocks(first_block, (first + count - 1) / geometry_.sectors_per_block());
  uint8_t* const block = data_.get() + PackedSize(geometry_, bitmap_, first_block);
  const size_t skipped = first % geometry_.sectors_per_block();
  std::memcpy(block + skipped * geometry_.sector_size(), source,
              size_t{count} * geometry_.sector_size());
}

// Puts zeros where blocks from `first` to `last` are absent.
void ChunkBuffer::AddBlocks(uint32_t first, uint32_t last) {
  const size_t block_bytes = geometry_.block_bytes();
  const auto is_present = [&](uint32_t block) { return TestBit(bitmap_.data(), block); };
  uint8_t* place = data_.get() + PackedSize(geometry_, bitmap_, first);
  for (uint32_t block = first; block <= last;) {
    if (is_present(block)) {
      place += block_bytes;
      ++block;
      continue;
    }
    const uint32_t run = block;
    // Takes a whole run of absent blocks, so the data behind it moves once. For blocks 2 to 5 with
    // 3 present, room is made for 2, then for 4 and 5 together.
    for (; block <= last && !is_present(block); ++block) bitmap_[block / 8] |= 1 << block % 8;
    const size_t room = (block - run) * block_bytes;
    // The ranges can overlap, which memcpy would not allow.
    std::memmove(place + room, place, data_.get() + size_ - place);
    std::memset(place, 0, room);
    size_ += room;
    place += room;
  }
}

}  // namespace resizer
