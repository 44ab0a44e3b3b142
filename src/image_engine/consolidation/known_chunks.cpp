/*
 * Reads a stored partition's chunk map and digests, pairs them by index and enters the pairs in
 * the hash table kept for that chunk layout.
 */
#include "image_engine/consolidation/known_chunks.h"

#include <algorithm>

#include "image_engine/compressor.h"
#include "image_engine/streams/chunk_maps.h"
#include "image_engine/streams/chunk_notes.h"

namespace resizer {

ChunkHashTable& GetTable(ChunkHashTables& tables, const ChunkGeometry& geometry,
                         uint32_t compression) {
  // The key tells only stored from compressed, so chunks of different compression methods share a
  // table when their geometry is the same.
  return tables[{geometry.block_bytes(), geometry.blocks_per_chunk(),
                 compression == compression::kStored}];
}

void AddKnownChunks(ri_file& image, const PartitionItem& partition, ChunkHashTables& tables,
                    AddChunk add) {
  if (partition.ranges[PartitionItem::kChunkDigests].length == 0) return;
  ChunkIndex index = ReadChunkIndex(image, partition.ranges[PartitionItem::kChunkIndex]);
  if (index.header.Find(index_records::kRandomAccess)) return;  // its blocks may change
  SequentialChunkMap map = LoadSequentialChunkMap(index, partition.info);
  if (map.deduplicated) return;
  // Digests are matched by index to what remains, so empty entries must go first: sizes 5, 0, 7
  // leave two chunks, and digest 1 belongs to the one of size 7.
  std::erase_if(map.chunks, [](const ChunkEntry& chunk) { return chunk.size == 0; });
  const auto digests = ReadChunkDigests(image, partition, map.chunks.size());
  ChunkHashTable& table = GetTable(tables, map.geometry, map.compression);
  for (size_t n = 0; n < digests.size(); ++n) (table.*add)({map.chunks[n], digests[n]});
}

}  // namespace resizer
