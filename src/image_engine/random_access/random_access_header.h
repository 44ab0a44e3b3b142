// What an image says of a partition that can be rewritten (docs/formats/random_access.md).
#pragma once

#include <cstdint>
#include <vector>

#include "image_engine/blocks/block_storage.h"
#include "image_engine/chunk_geometry.h"
#include "image_engine/records/tagged_store.h"

namespace resizer {

struct RandomAccessHeader {
  ChunkGeometry geometry;
  uint32_t compression = 0;      // only whether it is kStored comes from the image
  uint32_t chunk_count = 0;      // that have slots
  uint32_t slots_per_chunk = 0;  // as many blocks as a chunk may take
  uint32_t root = kNoBlock;      // of the slot tree
  uint32_t root_copy = kNoBlock;
};

// The compression for what is written to a partition: as it is `wanted`, but data that is stored in
// the clear goes on so, and other data never becomes that.
uint32_t ChooseCompression(bool stored_in_the_clear, uint32_t wanted);

// Throws CorruptImage or, for a header with more in it than this, UnsupportedImageVersion. `wanted`
// as above.
RandomAccessHeader ReadRandomAccessHeader(StoreReader& store, uint32_t block_size, uint32_t wanted);

// The header of a new partition, still without its tree.
RandomAccessHeader MakeRandomAccessHeader(const ChunkGeometry& geometry, uint64_t sector_count,
                                          uint32_t block_size, uint32_t compression);

std::vector<uint8_t> StoreRandomAccessHeader(const RandomAccessHeader& header, uint32_t block_size);

}  // namespace resizer
