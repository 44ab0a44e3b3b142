// What a program may do to the chunks of an image: find data that lies elsewhere, and change what
// is copied.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace resizer {

// Finds data that an image does not hold a second time. `data` is a decompressed chunk, up to a bit
// for each sector longer than its blocks; afterwards its first `size` bytes are these blocks.
class DeduplicationResolver {
 public:
  virtual ~DeduplicationResolver() = default;
  virtual void Resolve(std::span<uint8_t> data, uint64_t size, bool only_check) = 0;
};

// Changes the data of partitions while points in time are copied to another image.
class ChunkTransformer {
 public:
  virtual ~ChunkTransformer() = default;

  // Comes before the chunks of a partition with blocks of `block_size` bytes, and answers whether
  // it wants to see them.
  virtual bool Begin(uint32_t block_size, bool has_references) = 0;
  // May change a chunk's blocks, which lie one behind the other, but not their number; answers
  // whether it did. With references there are further bytes behind them, which must be gone then.
  virtual bool TransformChunk(std::vector<uint8_t>& data, uint64_t size, bool is_metadata) = 0;
};

}  // namespace resizer
