#include "image_engine/consolidation/known_chunks.h"

#include <algorithm>

#include "image_engine/codec/compressor.h"
#include "image_engine/streams/chunk_maps.h"

namespace resizer {

void ChunkHashTable::InsertOrUpdate(const Md5::Digest& digest, const ChunkEntry& chunk) {
  const auto [known, is_new] = chunks_.try_emplace(digest, chunk);
  if (!is_new && chunk.position > known->second.position) known->second = chunk;
}

std::optional<ChunkEntry> ChunkHashTable::Lookup(const Md5::Digest& digest) const {
  const auto found = chunks_.find(digest);
  if (found == chunks_.end()) return std::nullopt;
  return found->second;
}

ChunkHashTable& KnownChunks::GetTable(const ChunkGeometry& geometry, uint32_t compression) {
  return tables_[{geometry.block_bytes(), geometry.blocks_per_chunk(),
                  compression == compression::kStored}];
}

void KnownChunks::AddPartitions(ri_file& image, const ImageList& items) {
  for (uint32_t i = 0; i < items.count(); ++i) {
    const auto* partition = items.Get<PartitionItem>(i);
    if (!partition || partition->ranges[PartitionItem::kChunkDigests].length == 0) continue;
    ChunkIndex index = ReadChunkIndex(image, partition->ranges[PartitionItem::kChunkIndex]);
    if (index.header.Find(index_records::kRandomAccess)) continue;  // its blocks may change
    SequentialChunkMap map = LoadSequentialChunkMap(index);
    if (map.deduplicated) continue;
    std::erase_if(map.chunks, [](const ChunkEntry& chunk) { return chunk.size == 0; });
    const auto digests = ReadChunkDigests(image, *partition, map.chunks.size());
    ChunkHashTable& table = GetTable(map.geometry, map.compression);
    for (size_t n = 0; n < digests.size(); ++n) table.InsertOrUpdate(digests[n], map.chunks[n]);
  }
}

std::vector<Md5::Digest> ReadChunkDigests(ri_file& image, const PartitionItem& partition,
                                          uint64_t stored_chunks) {
  const ImageRange range = partition.ranges[PartitionItem::kChunkDigests];
  constexpr size_t kSize = std::tuple_size_v<Md5::Digest>;
  if (range.length == 0 || range.length != stored_chunks * kSize) return {};
  const std::vector<uint8_t> bytes = ReadBytes(image, range);
  std::vector<Md5::Digest> digests(stored_chunks);
  for (size_t n = 0; n < digests.size(); ++n) {
    std::copy_n(&bytes[n * kSize], kSize, digests[n].begin());
  }
  return digests;
}

}  // namespace resizer
