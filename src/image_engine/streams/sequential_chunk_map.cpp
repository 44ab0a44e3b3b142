#include "image_engine/streams/sequential_chunk_map.h"

#include "image_engine/compressor.h"

namespace resizer {

SequentialChunkMap LoadSequentialChunkMap(ChunkIndexBlock index) {
  StoreReader& header = index.header;
  const auto number = [&](uint16_t id) { return header.ReadNumber<uint32_t>(id).value_or(0); };
  const ChunkGeometry geometry(number(2), number(3), number(4), number(5));
  const uint64_t count = header.ReadNumber<uint64_t>(6).value_or(0);
  number(7);  // older images have it; it says nothing that is needed
  const uint32_t compression = header.ReadFlag(99) ? compression::kStored : compression::kZlib;
  const bool deduplicated = header.ReadFlag(212);
  header.CheckAllRead();
  return {geometry, compression, deduplicated, DecodeChunkTable(index.table, count, compression)};
}

}  // namespace resizer
