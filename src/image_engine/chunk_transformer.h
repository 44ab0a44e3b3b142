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

// Changes partitions and extra files while points in time are copied to another image.
class ChunkTransformer {
 public:
  virtual ~ChunkTransformer() = default;

  // Comes before the chunks of a partition, and again before the header of its chunk index;
  // `block_size` is in bytes. Of an extra file, whose chunks stay as they are, only the header
  // comes, with a block size of 1. Answers whether the transformer wants to see what follows.
  virtual bool Begin(uint32_t block_size, bool has_references) = 0;

  // May change a chunk's blocks, which lie one behind the other in the first `size` bytes, and
  // their size; what `data` is afterwards is stored. With references there are further bytes behind
  // the blocks. Answers whether it changed anything.
  virtual bool TransformChunk(std::vector<uint8_t>& data, uint64_t size, bool is_metadata) = 0;

  // May change the header's records (docs/formats/chunks.md), and has to when chunks have another
  // size than these say. Answers whether it did.
  virtual bool TransformHeader(std::vector<uint8_t>& records) = 0;
};

}  // namespace resizer
