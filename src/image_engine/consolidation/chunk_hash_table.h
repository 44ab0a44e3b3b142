// The chunks that an image holds already, by the digests of their data. Tables grow to many
// millions of chunks.
#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <tuple>
#include <vector>

#include "encryption/md5.h"
#include "image_engine/streams/chunk_index.h"

namespace resizer {

struct KnownChunk {
  // A chunk whose place will only be known later has this one.
  static constexpr ChunkEntry kNoPlaceYet{0xffffff595a5a5546, 0};

  ChunkEntry place;
  Md5::Digest digest;
};

// Chunks of one form only: the same digest means the same data and the same blocks then. They are
// numbered from 1 on as they come, and none is ever removed. For any thread.
class ChunkHashTable {
 public:
  // Takes the chunk even when its digest is known. All that add answer the chunk's number.
  uint32_t Append(const KnownChunk& chunk);
  // Leaves a chunk that is known as it is.
  uint32_t FindOrInsert(const KnownChunk& chunk);
  // Of several places, the last one in the image counts.
  uint32_t InsertOrUpdate(const KnownChunk& chunk);

  std::optional<ChunkEntry> Lookup(const Md5::Digest& digest);
  // A number that was never given is an internal error.
  KnownChunk GetEntry(uint32_t number) const;

 private:
  uint32_t AddEntry(const KnownChunk& chunk);
  uint32_t FindOrAdd(const KnownChunk& chunk);
  // Where the digest's number stands in the index or, as it is not there, belongs.
  uint32_t& FindSlot(const Md5::Digest& digest);
  // Comes before FindSlot. Leaves room for one more.
  void CompleteIndex();

  mutable std::mutex mutex_;
  std::deque<KnownChunk> entries_;
  std::vector<uint32_t> index_;  // a power of two of slots with numbers of entries; 0: free
  uint32_t indexed_ = 0;         // entries that are in the index
};

// Which chunks a table is for: the bytes of a block, the blocks of a chunk, and whether chunks are
// stored in the clear.
using ChunkTableKey = std::tuple<uint32_t, uint32_t, bool>;
using ChunkHashTables = std::map<ChunkTableKey, ChunkHashTable>;

}  // namespace resizer
