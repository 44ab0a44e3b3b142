// The chunks of partitions that an image holds already, by the digests that it stores of their
// data: what comes a second time need not be written again.
#pragma once

#include <cstring>
#include <map>
#include <optional>
#include <tuple>
#include <unordered_map>

#include "encryption/md5.h"
#include "image_engine/image_list.h"
#include "image_engine/streams/chunk_index.h"

namespace resizer {

// Chunks of one form only: the same digest means the same data and the same blocks then.
class ChunkHashTable {
 public:
  // Of several places, the last one in the image counts.
  void InsertOrUpdate(const Md5::Digest& digest, const ChunkEntry& chunk);
  std::optional<ChunkEntry> Lookup(const Md5::Digest& digest) const;

 private:
  struct Hash {
    size_t operator()(const Md5::Digest& digest) const {
      size_t hash;
      std::memcpy(&hash, digest.data(), sizeof(hash));
      return hash;
    }
  };

  std::unordered_map<Md5::Digest, ChunkEntry, Hash> chunks_;
};

class KnownChunks {
 public:
  // Takes the chunks of all partitions among `items`. `image` is in the clear.
  void AddPartitions(ri_file& image, const ImageList& items);

  ChunkHashTable& GetTable(const ChunkGeometry& geometry, uint32_t compression);

 private:
  // Bytes of a block, blocks of a chunk, whether they are stored in the clear.
  std::map<std::tuple<uint32_t, uint32_t, bool>, ChunkHashTable> tables_;
};

// One for each chunk that is stored, in their order; none when the image has no digests of the
// partition.
std::vector<Md5::Digest> ReadChunkDigests(ri_file& image, const PartitionItem& partition,
                                          uint64_t stored_chunks);

}  // namespace resizer
