// What a chunk index tells about a partition whose chunks lie whole in the image's stream, each
// written once.
#pragma once

#include <cstdint>
#include <vector>

#include "image_engine/chunk_geometry.h"
#include "image_engine/chunk_index.h"

namespace resizer {

struct SequentialChunkMap {
  ChunkGeometry geometry;
  uint32_t compression;            // of the chunks, as CreateDecompressor takes it
  bool deduplicated;               // decompressed chunks must go through a DeduplicationResolver
  std::vector<ChunkEntry> chunks;  // those behind are not stored
};

// Throws CorruptImage, or UnsupportedImageVersion for a header with more than is known here.
SequentialChunkMap LoadSequentialChunkMap(ChunkIndex& index);

}  // namespace resizer
