// Changes the data of partitions while points in time are copied to another image.
#pragma once

#include <cstdint>
#include <vector>

#include "image_engine/codec/compressor.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

class ChunkTransformer {
 public:
  virtual ~ChunkTransformer() = default;

  // Comes before the chunks of a partition with blocks of `block_size` bytes, and answers whether
  // it wants to see them.
  virtual bool Begin(uint32_t block_size, bool has_references) = 0;
  // May change a chunk's blocks, which lie one behind the other, but not their number; answers
  // whether it did. With references there are further bytes behind them, which must be gone then.
  virtual bool TransformChunk(std::vector<uint8_t>& data, uint64_t size, bool is_metadata) = 0;
};

// Puts data in the place of references to it, so that the new image needs nothing beside it.
class UndedupTransformer final : public ChunkTransformer {
 public:
  // `inner` sees the chunks afterwards; it may be null.
  UndedupTransformer(DeduplicationResolver& resolver, ChunkTransformer* inner)
      : resolver_(resolver), inner_(inner) {}

  bool Begin(uint32_t block_size, bool has_references) override;
  bool TransformChunk(std::vector<uint8_t>& data, uint64_t size, bool is_metadata) override;

 private:
  DeduplicationResolver& resolver_;
  ChunkTransformer* const inner_;
  bool resolves_ = false;
  bool inner_takes_part_ = false;
};

// Transforms the chunks of one partition.
class ChunkRecompressor {
 public:
  // `compression` is for the changed chunks.
  ChunkRecompressor(const ImageStream& stream, uint32_t compression, ChunkTransformer& transformer);

  // A stored chunk; it is compressed anew when it was changed.
  void Process(std::vector<uint8_t>& record, bool is_metadata);

 private:
  const ChunkGeometry geometry_;
  const size_t reference_bytes_;
  ChunkTransformer& transformer_;
  const std::unique_ptr<Compressor> compressor_;
  const std::unique_ptr<Compressor> decompressor_;
  std::vector<uint8_t> data_;
};

}  // namespace resizer
