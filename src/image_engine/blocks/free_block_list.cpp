#include "image_engine/blocks/free_block_list.h"

#include <algorithm>
#include <iterator>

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
  if (blocks_.size() < 2 * PageSize() || page_failed_) return;
  try {
    WritePage();
  } catch (const Common::Error&) {  // the blocks stay in memory, and FlushAll tries again
    page_failed_ = true;
  }
}

void FreeBlockList::FlushAll() {
  while (!blocks_.empty()) WritePage();
  page_failed_ = false;
}

// A page lists its own block, too.
void FreeBlockList::LoadPage() {
  page_.Read(storage_, start_);
  std::set<uint32_t> listed{start_};
  for (uint32_t i = 0; i < PageSize() && page_.Get(i) != kNoBlock; ++i) {
    listed.insert(page_.Get(i));
  }
  if (*listed.rbegin() >= storage_.GetBlockCount()) throw CorruptImage(Here());
  blocks_.merge(listed);  // cannot fail: a page counts as a whole or not at all
  start_ = page_.Get(PageSize());
}

// Takes the last blocks, and leaves a full page of the first ones, which are taken next.
void FreeBlockList::WritePage() {
  const size_t spare = blocks_.size() > PageSize() ? blocks_.size() - PageSize() : blocks_.size();
  const auto first =
      std::prev(blocks_.end(), static_cast<ptrdiff_t>(std::min<size_t>(spare, PageSize())));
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
