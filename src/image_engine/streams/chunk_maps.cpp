/*
 * Loads and stores the chunk maps of partitions, disks and extra files. A loader takes the records
 * that its kind of item may have, lets CheckAllRead look for others, and checks count and sizes
 * before it decodes the table, because the count decides how much memory that takes. The storing
 * functions write the records of their kind and leave the count, the compression flag and the
 * table to the chunk index.
 */
#include "image_engine/streams/chunk_maps.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "fs_processors/errors.h"
#include "image_engine/compressor.h"

namespace resizer {

namespace {

uint64_t ReadEntryCount(StoreReader& header) {
  // Without the record the count is 0, which makes an empty map.
  return header.ReadNumber<uint64_t>(index_records::kEntryCount).value_or(0);
}

// Of a disk or a file, whose chunks are all stored: an image has no more of them than bytes. A
// small index can claim more than memory holds.
uint64_t ReadStoredCount(ChunkIndex& index) {
  const uint64_t count = ReadEntryCount(index.header);
  if (count > index.image_size) throw CorruptImage(Here());
  return count;
}

uint32_t ReadCompression(StoreReader& header) {
  // Without the flag, chunks and table alike are taken as zlib.
  return header.ReadFlag(index_records::kStoredInTheClear) ? compression::kStored
                                                           : compression::kZlib;
}

uint32_t ReadChunkSize(StoreReader& header) {
  return header.ReadNumber<uint32_t>(index_records::kChunkSize).value_or(0);
}

// A table is small and read often.
uint32_t TableCompression(uint32_t compression) {
  constexpr uint32_t kBest = 10;
  // Stored chunks need a stored table, since one flag tells the reader about both. Other settings
  // give way to kBest: the flag stays off, and the reader unpacks with zlib.
  return compression == compression::kStored ? compression : kBest;
}

}  // namespace

void CheckChunkCount(uint64_t count, const ChunkGeometry& geometry,
                     const PartitionSectors& sectors) {
  constexpr uint64_t kMostSpare = 1024;
  // Comes first, because ChunkCount works with this number.
  geometry.CheckSectorCount(sectors.all);
  // Where the geometry gives 4 chunks, 1028 entries pass and 1029 do not.
  if (count > geometry.ChunkCount(sectors.all) + kMostSpare) throw CorruptImage(Here());
}

SequentialChunkMap LoadSequentialChunkMap(ChunkIndex& index, const PartitionSectors& sectors) {
  StoreReader& header = index.header;
  const ChunkGeometry geometry = ReadChunkGeometry(header);
  const uint64_t count = ReadEntryCount(header);
  const uint32_t compression = ReadCompression(header);
  const bool deduplicated = header.ReadFlag(index_records::kDeduplicated);
  // The value is dropped. It is read so that CheckAllRead does not meet an unread record in images
  // that have it.
  header.ReadNumber<uint32_t>(index_records::kNoLongerUsed);
  header.CheckAllRead();
  geometry.CheckSectorCount(sectors.stored);
  // The limit rests on `sectors.all`, while the line above checks the stored sectors on their own.
  CheckChunkCount(count, geometry, sectors);
  return {geometry, compression, deduplicated, DecodeChunkTable(index.table, count, compression)};
}

DiskChunkMap LoadDiskChunkMap(ChunkIndex& index) {
  StoreReader& header = index.header;
  DiskChunkMap map;
  map.sector_size = header.ReadNumber<uint32_t>(index_records::kSectorSize).value_or(0);
  map.sectors_per_chunk = ReadChunkSize(header);
  map.compression = ReadCompression(header);
  const uint64_t count = ReadStoredCount(index);
  const bool has_wide_sectors = header.ReadFlag(index_records::kWideSectors);
  header.CheckAllRead();
  // A missing record reads as 0 and fails here, too. The limit counts 4 bytes more for each
  // sector: with 512 bytes, a chunk has at most kLargestChunk / 516 sectors. Dividing avoids a
  // product that could overflow.
  if (map.sector_size < 512 || !std::has_single_bit(map.sector_size) ||
      map.sectors_per_chunk == 0 ||
      map.sectors_per_chunk > kLargestChunk / (uint64_t{map.sector_size} + 4)) {
    throw CorruptImage(Here());
  }
  map.chunks = DecodeDiskChunkTable(index.table, count, map.compression, has_wide_sectors);
  // The order comes from the image, so it is checked, not assumed. Entries with equal first
  // sectors pass.
  if (!std::ranges::is_sorted(map.chunks, {}, &DiskChunkEntry::first_sector)) {
    throw CorruptImage(Here());
  }
  return map;
}

ExtraFileChunkMap LoadExtraFileChunkMap(ChunkIndex& index) {
  StoreReader& header = index.header;
  ExtraFileChunkMap map;
  map.chunk_size = ReadChunkSize(header);
  map.compression = ReadCompression(header);
  const uint64_t count = ReadStoredCount(index);
  header.CheckAllRead();
  // Zero stands for a missing record as well, since ReadChunkSize then returns 0.
  if (map.chunk_size == 0 || map.chunk_size > kLargestChunk) throw CorruptImage(Here());
  map.chunks = DecodeChunkTable(index.table, count, map.compression);
  return map;
}

std::vector<uint8_t> StoreChunkMap(const SequentialChunkMap& map) {
  StoreWriter header;
  WriteChunkGeometry(map.geometry, header);
  // Written only when set: the loader takes a missing flag as false.
  if (map.deduplicated) header.AddFlag(index_records::kDeduplicated);
  return StoreChunkIndex(std::move(header), map.chunks, TableCompression(map.compression));
}

// Says nothing of the sectors' width, as StoreDiskChunkIndex adds that flag itself.
std::vector<uint8_t> StoreChunkMap(const DiskChunkMap& map) {
  StoreWriter header;
  header.AddNumber(index_records::kSectorSize, map.sector_size);
  header.AddNumber(index_records::kChunkSize, map.sectors_per_chunk);
  return StoreDiskChunkIndex(std::move(header), map.chunks, TableCompression(map.compression));
}

// The chunk size is the one record of its own that this kind has.
std::vector<uint8_t> StoreChunkMap(const ExtraFileChunkMap& map) {
  StoreWriter header;
  header.AddNumber(index_records::kChunkSize, map.chunk_size);
  return StoreChunkIndex(std::move(header), map.chunks, TableCompression(map.compression));
}

}  // namespace resizer
