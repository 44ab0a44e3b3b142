// One chunk in memory, with the data of its present blocks only.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "image_engine/chunk_geometry.h"
#include "image_engine/compressor.h"

namespace resizer {

class ChunkBuffer {
 public:
  explicit ChunkBuffer(const ChunkGeometry& geometry);  // begins without a block

  void Clear();
  // Takes a stored chunk; throws CorruptImage for a damaged one. Means nothing after a failure.
  void Decode(std::span<const uint8_t> stored, Compressor& decompressor);

  // Of sectors of the chunk. Writing makes their blocks present.
  void Read(uint32_t first, uint32_t count, uint8_t* target) const;
  void Write(uint32_t first, uint32_t count, const uint8_t* source);

  std::span<const uint8_t> bitmap() const { return bitmap_; }
  std::span<const uint8_t> data() const { return {data_.get(), size_}; }

 private:
  void AddBlocks(uint32_t first, uint32_t last);

  const ChunkGeometry geometry_;
  std::vector<uint8_t> bitmap_;
  const std::unique_ptr<uint8_t[]> data_;  // room for all blocks
  size_t size_ = 0;
};

}  // namespace resizer
