// Puts changed chunks in the place of stored ones while points in time are copied.
#pragma once

#include <cstdint>
#include <vector>

#include "image_engine/chunk_transformer.h"
#include "image_engine/compressor.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

// Puts data in the place of references to it, so that the new image needs nothing beside it.
class UndedupTransformer final : public ChunkTransformer {
 public:
  // `inner` sees the chunks afterwards; it may be null.
  UndedupTransformer(DeduplicationResolver& resolver, ChunkTransformer* inner)
      : resolver_(resolver), inner_(inner) {}

  bool Begin(uint32_t block_size, bool has_references) override;
  bool TransformChunk(std::vector<uint8_t>& data, uint64_t size, bool is_metadata) override;
  // Takes off the mark of references.
  bool TransformHeader(std::vector<uint8_t>& records) override;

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

// A chunk index with the header that the transformer, which may be null, puts in the place of its
// own. The other arguments are for Begin.
std::vector<uint8_t> TransformIndex(std::vector<uint8_t> index, ChunkTransformer* transformer,
                                    uint32_t block_size, bool has_references);

}  // namespace resizer
