// The chunk index tells where an item's chunks lie (docs/formats/chunks.md): one byte with the
// length of its header, the header's records, and a table.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "image_engine/chunk_geometry.h"
#include "image_engine/image_io.h"
#include "image_engine/records/tagged_store.h"

namespace resizer {

struct ChunkIndex {
  std::vector<uint8_t> bytes;
  StoreReader header;              // both point into `bytes`
  std::span<const uint8_t> table;  // compressed; empty for a partition that can be rewritten
  uint64_t image_size;             // bytes
};

// The records of every kind of header.
namespace index_records {
inline constexpr uint16_t kSectorSize = 2;
inline constexpr uint16_t kSectorsPerBlock = 3;
inline constexpr uint16_t kChunkSize = 4;  // blocks of a partition, sectors of a disk, else bytes
inline constexpr uint16_t kSectorOffset = 5;
inline constexpr uint16_t kEntryCount = 6;  // of a partition that can be rewritten: its chunks
inline constexpr uint16_t kNoLongerUsed = 7;
inline constexpr uint16_t kStoredInTheClear = 99;  // flag: chunks and table are not compressed
inline constexpr uint16_t kWideSectors = 199;      // flag, of a disk's table
inline constexpr uint16_t kDeduplicated = 212;     // flag

// Of a partition that can be rewritten: its chunks lie in blocks, and there is no table.
inline constexpr uint16_t kRandomAccess = 155;  // flag
inline constexpr uint16_t kSlotsPerChunk = 20;
inline constexpr uint16_t kSectorsPerStorageBlock = 140;
inline constexpr uint16_t kRoot = 156;
inline constexpr uint16_t kRootCopy = 210;
}  // namespace index_records

// The header's records that say how a partition is cut into chunks.
ChunkGeometry ReadChunkGeometry(StoreReader& header);
void WriteChunkGeometry(const ChunkGeometry& geometry, StoreWriter& header);

// Throws CorruptImage for a range outside the stream or an index without a header.
ChunkIndex ReadChunkIndex(ri_file& stream, ImageRange range);

struct ChunkEntry {
  uint64_t position;  // in the image's stream
  uint32_t size;      // 0: not stored
};

struct DiskChunkEntry : ChunkEntry {
  uint64_t first_sector;  // that the chunk holds
};

// Decode the table of a partition or an extra file, and that of a disk. `count` is outside input,
// too: the table must hold exactly that many entries, else CorruptImage.
std::vector<ChunkEntry> DecodeChunkTable(std::span<const uint8_t> table, uint64_t count,
                                         uint32_t compression);
std::vector<DiskChunkEntry> DecodeDiskChunkTable(std::span<const uint8_t> table, uint64_t count,
                                                 uint32_t compression, bool has_wide_sectors);

// The start of an index with these records, which the table follows.
std::vector<uint8_t> StartChunkIndex(std::span<const uint8_t> records);

// The other way round: an index whose header has these records and the number of entries. Entries
// without size keep no position.
std::vector<uint8_t> StoreChunkIndex(StoreWriter header, std::span<const ChunkEntry> entries,
                                     uint32_t compression);
std::vector<uint8_t> StoreDiskChunkIndex(StoreWriter header,
                                         std::span<const DiskChunkEntry> entries,
                                         uint32_t compression);

}  // namespace resizer
