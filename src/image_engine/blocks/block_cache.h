// The blocks of a slot tree that were used last.
#pragma once

#include <map>

#include "image_engine/blocks/checksummed_block.h"

namespace resizer {

// Changed blocks are written when they give way to others, and by WriteChanged. A reference stays
// valid until `capacity` other blocks were used.
class BlockCache {
 public:
  BlockCache(BlockStorage& storage, size_t capacity) : storage_(storage), capacity_(capacity) {}

  ChecksummedBlock& Get(uint32_t block);

  void MakeRoom();  // for one more block

  // Both throw CorruptImage when the new block is in use.
  ChecksummedBlock& Create(uint32_t block);  // an empty one, which takes the room that was made
  void Move(uint32_t from, uint32_t to);     // the content of a cached block; references follow

  void WriteChanged();

 private:
  void CheckUnused(uint32_t block) const;

  struct Entry {
    ChecksummedBlock block;
    uint64_t last_use;
  };

  BlockStorage& storage_;
  const size_t capacity_;
  std::map<uint32_t, Entry> blocks_;
  uint64_t uses_ = 0;
};

}  // namespace resizer
