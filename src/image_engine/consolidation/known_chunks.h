// The chunks of partitions that an image holds already, by the digests that it stores of their
// data: what comes a second time need not be written again.
#pragma once

#include "image_engine/consolidation/chunk_hash_table.h"
#include "image_engine/image_list.h"

namespace resizer {

ChunkHashTable& GetTable(ChunkHashTables& tables, const ChunkGeometry& geometry,
                         uint32_t compression);

// Takes the chunks of a partition whose digests are stored, unless they may change or are no data
// of their own. `image` is in the clear. `add` says how.
using AddChunk = uint32_t (ChunkHashTable::*)(const KnownChunk&);
void AddKnownChunks(ri_file& image, const PartitionItem& partition, ChunkHashTables& tables,
                    AddChunk add = &ChunkHashTable::InsertOrUpdate);

}  // namespace resizer
