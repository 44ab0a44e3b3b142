// The chunk index tells where an item's chunks lie (docs/formats/chunks.md): one byte with the
// length of its header, the header's records, and a table.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "image_engine/chunk_geometry.h"
#include "image_engine/image_io.h"
#include "image_engine/tagged_store.h"

namespace resizer {

struct ChunkIndex {
  std::vector<uint8_t> bytes;
  StoreReader header;              // both point into `bytes`
  std::span<const uint8_t> table;  // compressed; empty for a partition that can be rewritten
};

// A flag of the header: chunks and table have compression::kStored.
inline constexpr uint16_t kStoredInTheClearRecord = 99;
// Another one: the chunks lie in blocks that can be rewritten, and there is no table.
inline constexpr uint16_t kRandomAccessRecord = 155;

// The header's records that say how a partition is cut into chunks.
ChunkGeometry ReadChunkGeometry(StoreReader& header);
void WriteChunkGeometry(const ChunkGeometry& geometry, StoreWriter& header);

// Throws CorruptImage for a range outside the stream or an index without a header.
ChunkIndex ReadChunkIndex(ri_file& stream, ImageRange range);

struct ChunkEntry {
  uint64_t position;  // in the image's stream
  uint32_t size;      // 0: not stored
};

// Decodes the table of a partition or an extra file. `count` is outside input, too: the table must
// hold exactly that many entries, else CorruptImage.
std::vector<ChunkEntry> DecodeChunkTable(std::span<const uint8_t> table, uint64_t count,
                                         uint32_t compression);

}  // namespace resizer
