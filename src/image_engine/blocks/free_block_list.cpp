#include "image_engine/blocks/free_block_list.h"

#include <algorithm>
#include <vector>

#include "fs_processors/errors.h"

namespace resizer {

FreeBlockList::FreeBlockList(BlockStorage& storage, uint32_t start)
    : storage_(storage), page_(storage.block_size()), start_(start) {
  if (start_ != kNoBlock) LoadPage();
}

uint32_t FreeBlockList::Take(uint32_t near) {
  if (blocks_.empty()) LoadPage();
  auto found = near == kNoBlock ? blocks_.begin() : blocks_.lower_bound(near);
  if (found == blocks_.end()) found = blocks_.begin();
  const uint32_t block = *found;
  blocks_.erase(found);
  return block;
}

void FreeBlockList::Free(uint32_t block) {
  blocks_.insert(block);
  if (blocks_.size() < 2 * PageSize()) return;
  try {
    WritePage();
  } catch (const Common::Error&) {  // the blocks stay in memory, and FlushAll tries again
  }
}

void FreeBlockList::FlushAll() {
  while (!blocks_.empty()) WritePage();
}

// A page lists its own block, too.
void FreeBlockList::LoadPage() {
  page_.Read(storage_, start_);
  std::vector<uint32_t> listed{start_};
  for (uint32_t i = 0; i < PageSize() && page_.Get(i) != kNoBlock; ++i) {
    listed.push_back(page_.Get(i));
  }
  if (std::ranges::max(listed) >= storage_.GetBlockCount()) throw CorruptImage(Here());
  blocks_.insert(listed.begin(), listed.end());
  start_ = page_.Get(PageSize());
}

// Of more than a page, the first blocks stay in memory: they are taken next.
void FreeBlockList::WritePage() {
  auto first = blocks_.begin();
  if (blocks_.size() > PageSize()) std::advance(first, PageSize());
  page_.Clear();
  uint32_t count = 0;
  for (auto block = first; block != blocks_.end(); ++block) page_.Set(count++, *block);
  page_.Set(PageSize(), start_);
  const uint32_t place = *first;
  page_.Write(storage_, place);
  start_ = place;
  blocks_.erase(first, blocks_.end());
}

}  // namespace resizer
