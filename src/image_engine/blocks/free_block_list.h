// The blocks of an image that hold nothing any more, shared by all its partitions.
//
// Most of them are written down in pages, which lie in free blocks themselves. Blocks that are only
// in memory are lost without FlushAll; it comes before the owner notes the start.
#pragma once

#include <set>

#include "image_engine/blocks/checksummed_block.h"

namespace resizer {

class FreeBlockList {
 public:
  // The storage outlives the list and has its block size. `start`: as noted last, or kNoBlock.
  // Throws CorruptImage for a damaged page.
  FreeBlockList(BlockStorage& storage, uint32_t start);

  bool HasFree() const { return !blocks_.empty() || start_ != kNoBlock; }

  // A free block at `near` or as soon as possible behind it, else the first one. Comes after
  // HasFree.
  uint32_t Take(uint32_t near = kNoBlock);
  void Free(uint32_t block);

  void FlushAll();
  uint32_t start() const { return start_; }

 private:
  uint32_t PageSize() const { return page_.count() - 1; }
  void LoadPage();
  void WritePage();

  BlockStorage& storage_;
  ChecksummedBlock page_;
  uint32_t start_ = kNoBlock;  // the newest page that is not loaded
  std::set<uint32_t> blocks_;
  bool page_failed_ = false;  // no more tries before the next FlushAll
};

}  // namespace resizer
