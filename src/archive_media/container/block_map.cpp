/*
 * Finds and changes mappings by walking from the root to the one lowest page responsible for a
 * block. Lookup and MapRange both go through Descend, which loads missing pages by way of Child
 * and cuts the count to what that page covers. Changes stay in memory and are marked for Flush;
 * StoreRoot then puts the root into the header region. Loaded pages are kept for later walks until
 * their extents exceed a limit, and are dropped only while nothing is changed.
 */
#include "archive_media/container/block_map.h"

#include <algorithm>
#include <iterator>

#include "archive_media/container/extent_list.h"
#include "kernel/errors/error.h"

namespace backupmedia {

namespace {

constexpr uint32_t kSmallestRegion = 32;

// Bounds the memory that pages take: some 50 MB. No sound way down the tree comes near it.
constexpr uint64_t kMostExtents = 1 << 21;

}  // namespace

BlockMap::BlockMap(Source& source, uint32_t block_size, std::span<const uint8_t> root)
    : source_(&source), block_size_(block_size), region_size_(static_cast<uint32_t>(root.size())) {
  if (root.size() < kSmallestRegion) throw Common::Error(Here(), file_errors::kFileCorrupted);
  // The region's first byte is the root's level; its extents follow.
  root_ = MakePage(root[0], 0, DecodePage(root.subspan(1)));
}

BlockMap::Run BlockMap::Lookup(uint64_t block, uint64_t count) {
  const std::vector<BlockExtent>& extents = Descend(block, count).extents;
  const auto next = std::ranges::upper_bound(extents, block, {}, &BlockExtent::first);
  // The extent before `next` is the only one that can hold the block. With an extent of 5 blocks
  // from 10 to physical 100, a lookup of 10 blocks from 12 gives {102, 3}.
  if (next != extents.begin() && next[-1].end() > block) {
    const BlockExtent& extent = next[-1];
    return {extent.physical + (block - extent.first), std::min(count, extent.end() - block)};
  }
  // In a gap, the count ends where the next extent begins, so an unmapped run never hides mapped
  // blocks.
  if (next != extents.end()) count = std::min(count, next->first - block);
  return {0, count};
}

void BlockMap::MapRange(uint64_t first, uint64_t physical, uint64_t count) {
  // Each round changes one lowest page. If 100 blocks are mapped and the first page covers 40 of
  // them, the second round enters the other 60, with `physical` moved on by 40. A physical of 0
  // must stay 0, as it means unmapping.
  while (count > 0) {
    uint64_t part = count;
    Page& page = Descend(first, part);
    if (EnterExtent(page.extents, {first, physical, part})) MarkChanged(page);
    first += part;
    if (physical != 0) physical += part;
    count -= part;
  }
}

void BlockMap::StoreRoot(std::span<uint8_t> region) const {
  // This fits because Flush has made the root small enough for the region less this byte.
  region[0] = static_cast<uint8_t>(root_->level);
  EncodePage(root_->extents, region.subspan(1));
}

std::unique_ptr<BlockMap::Page> BlockMap::MakePage(uint32_t level, uint64_t physical,
                                                   std::vector<BlockExtent> extents) {
  auto page = std::make_unique<Page>();
  page->level = level;
  page->physical = physical;
  page->extents = std::move(extents);
  if (level > 0) page->children.resize(page->extents.size());
  return page;
}

BlockMap::Page& BlockMap::Child(Page& parent, size_t index) {
  std::unique_ptr<Page>& child = parent.children[index];
  if (!child) {
    const uint64_t block = parent.extents[index].physical;
    std::vector<uint8_t> bytes(block_size_);
    source_->ReadBlock(block, bytes);
    // The level is counted down from the parent and not taken from the page, so a walk ends after
    // at most 255 steps even if damaged pages lead in a circle.
    child = MakePage(parent.level - 1, block, DecodePage(bytes));
    extents_read_ += child->extents.size();
  }
  return *child;
}

// The lowest page for `block`; `count` shrinks to the blocks that this page covers.
BlockMap::Page& BlockMap::Descend(uint64_t block, uint64_t& count) {
  // Changed pages exist nowhere but in memory, so they must not be dropped. As `changed_` stays
  // set throughout Flush, this also keeps the pages it is working on alive when the store changes
  // this same map.
  if (extents_read_ > kMostExtents && !changed_) ForgetPages();
  const uint64_t extents_before = extents_read_;

  Page* page = root_.get();
  while (page->level > 0) {
    const auto next = std::ranges::upper_bound(page->extents, block, {}, &BlockExtent::first);
    const bool too_much = extents_read_ - extents_before > kMostExtents;
    // A block before the first extent has no page to lead to. The root's leftmost path has to
    // start low enough for every block asked for.
    if (next == page->extents.begin() || too_much) {
      throw Common::Error(Here(), file_errors::kFileCorrupted);
    }
    // An extent of an upper page reaches up to the start of the next one, whatever its own count
    // says.
    if (next != page->extents.end()) count = std::min(count, next->first - block);
    page = &Child(*page, std::distance(page->extents.begin(), next) - 1);
  }
  return *page;
}

void BlockMap::ForgetPages() {
  for (std::unique_ptr<Page>& child : root_->children) child.reset();
  extents_read_ = 0;
}

}  // namespace backupmedia
