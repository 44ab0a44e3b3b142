// Where the chunks of an item lie that are whole in the image's stream, each written once: what the
// item's chunk index says, by the kind of item.
//
// Loading throws CorruptImage, or UnsupportedImageVersion for a header with more than is known
// here.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "fs_processors/partition_info.h"
#include "image_engine/chunk_geometry.h"
#include "image_engine/streams/chunk_index.h"

namespace resizer {

// How many sectors a partition has. Those of its file system can be read, which may be fewer.
struct PartitionSectors {
  PartitionSectors(uint64_t count) : stored(count), all(count) {}
  PartitionSectors(const PartitionInfo& info)
      : stored(info.file_system_sectors), all(std::max(stored, info.sector_count)) {}

  uint64_t stored;
  uint64_t all;
};

// A partition's table may go on behind the file system, when a backup took all sectors, and a
// little behind the partition, with spare entries. Throws CorruptImage for one that goes on for
// long, before it is unpacked: a small one can claim more than memory holds.
void CheckChunkCount(uint64_t count, const ChunkGeometry& geometry,
                     const PartitionSectors& sectors);

struct SequentialChunkMap {  // of a partition
  ChunkGeometry geometry;
  uint32_t compression;            // of the chunks, as CreateDecompressor takes it
  bool deduplicated;               // decompressed chunks must go through a DeduplicationResolver
  std::vector<ChunkEntry> chunks;  // those behind are not stored
};
SequentialChunkMap LoadSequentialChunkMap(ChunkIndex& index, const PartitionSectors& sectors);

// A disk's chunk is a row of sectors, each with the low 4 bytes of its number in front.
struct DiskChunkMap {
  uint32_t sector_size;
  uint32_t sectors_per_chunk;  // at most
  uint32_t compression;
  std::vector<DiskChunkEntry> chunks;  // ascending by their first sectors

  // Of a decompressed chunk; fits into 32 bits.
  uint64_t chunk_bytes() const { return (uint64_t{sector_size} + 4) * sectors_per_chunk; }
};
DiskChunkMap LoadDiskChunkMap(ChunkIndex& index);

struct ExtraFileChunkMap {
  uint32_t chunk_size;  // of all chunks but the last, decompressed
  uint32_t compression;
  std::vector<ChunkEntry> chunks;
};
ExtraFileChunkMap LoadExtraFileChunkMap(ChunkIndex& index);

// The chunk index that says so.
std::vector<uint8_t> StoreChunkMap(const SequentialChunkMap& map);
std::vector<uint8_t> StoreChunkMap(const DiskChunkMap& map);
std::vector<uint8_t> StoreChunkMap(const ExtraFileChunkMap& map);

}  // namespace resizer
