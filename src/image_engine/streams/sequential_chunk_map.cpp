/*
 * Decodes a partition's chunk index: first the header's records, then the table, whose decoding
 * needs the count and compression from the header.
 */
#include "image_engine/streams/sequential_chunk_map.h"

#include "image_engine/compressor.h"

namespace resizer {

namespace {

constexpr uint16_t kEntryCountRecord = 6;
constexpr uint16_t kNoLongerUsedRecord = 7;
constexpr uint16_t kDeduplicatedRecord = 212;

}  // namespace

SequentialChunkMap LoadSequentialChunkMap(ChunkIndex& index) {
  StoreReader& header = index.header;
  const ChunkGeometry geometry = ReadChunkGeometry(header);
  const uint64_t count = header.ReadNumber<uint64_t>(kEntryCountRecord).value_or(0);
  // Read only to be dropped, so that CheckAllRead does not find it left over.
  header.ReadNumber<uint32_t>(kNoLongerUsedRecord);
  const uint32_t compression =
      header.ReadFlag(kStoredInTheClearRecord) ? compression::kStored : compression::kZlib;
  const bool deduplicated = header.ReadFlag(kDeduplicatedRecord);
  // Must follow all reads of the header, as it refuses records that nobody asked for.
  header.CheckAllRead();
  return {geometry, compression, deduplicated, DecodeChunkTable(index.table, count, compression)};
}

}  // namespace resizer
