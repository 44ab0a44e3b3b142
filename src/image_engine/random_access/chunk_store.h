// The stored chunks of a partition that can be rewritten. Each lies in blocks of its own, or still
// where a sequential image wrote it.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs_processors/partition_info.h"
#include "image_engine/blocks/slot_tree.h"
#include "image_engine/image_io.h"
#include "image_engine/random_access/random_access_header.h"
#include "kernel/range_set.h"

namespace resizer {

class ChunkStore {
 public:
  static constexpr size_t kPrefixSize = 4;

  // All outlive the store; `allocator` may be null when nothing is written. `input` is the image's
  // stream, deciphered.
  ChunkStore(ri_file& input, BlockStorage& storage, SlotTree& tree, BlockAllocator* allocator,
             const RandomAccessHeader& header);

  // Empty for a chunk that is not stored. Valid until the next call.
  std::span<const uint8_t> Read(uint64_t chunk);
  // Its first `size` bytes, or none when it is not stored; for less than all of it.
  std::span<const uint8_t> ReadStart(uint64_t chunk, uint32_t size);
  bool IsStored(uint64_t chunk) { return !ReadSlots(chunk).empty(); }
  uint64_t FindStored(uint64_t chunk);  // from there on; the count of chunks when there is none
  uint32_t GetSize(uint64_t chunk);
  uint64_t GetPosition(uint64_t chunk);  // 0 when it is not stored
  // Where a sequential image wrote it; without length for every other chunk.
  ImageRange GetSequentialRange(uint64_t chunk);
  void AddRanges(uint64_t chunk, RangeSet& ranges);
  // Throws CorruptImage when a slot behind the end of its chunk names a block: then the slots are
  // shared out wrongly.
  void CheckSlots(const CancelFlag* cancel);

  // Puts a chunk in the place of the stored one, which stays in force when that fails. The first
  // kPrefixSize bytes of `record` are the store's, and it is filled up to whole blocks. Answers
  // whether the old one belonged to this point in time alone.
  bool Write(uint64_t chunk, std::vector<uint8_t>& record);

 private:
  std::vector<uint32_t> ReadSlots(uint64_t chunk);
  void ReadBlocks(std::span<const uint32_t> slots);
  uint32_t FindSize(size_t block_count, const uint8_t* first_block) const;

  ri_file& input_;
  BlockStorage& storage_;
  SlotTree& tree_;
  BlockAllocator* const allocator_;
  const uint32_t chunk_count_;
  const uint32_t slots_per_chunk_;
  std::vector<uint8_t> buffer_;
};

}  // namespace resizer
