// How a block map stores its changed pages: each gets a new block, and its parent changes with it.
// Taking and freeing blocks can change the map once more, so passes go over the tree until one
// changes nothing; only then pages are written.
#include <utility>

#include "archive_media/container/block_map.h"
#include "kernel/errors/error.h"

namespace backupmedia {

namespace {

constexpr uint32_t kHighestLevel = 255;

}  // namespace

void BlockMap::Flush(Store& store) {
  if (!changed_) return;
  do {
    settled_ = true;
    PlaceBelow(*root_, store);
    FitRoot();
  } while (!settled_);
  WritePlaced(*root_, store);
  changed_ = false;
}

void BlockMap::MarkChanged(Page& page) {
  if (page.state == State::kClean) page.state = State::kChanged;
  changed_ = true;
  settled_ = false;
}

bool BlockMap::NeedsPlace(const Page& page) const {
  if (page.state != State::kPlaced) return page.state == State::kChanged;
  return page.extents.empty() || PiecesNeeded(page.extents, block_size_) > 1;
}

void BlockMap::PlaceBelow(Page& parent, Store& store) {
  for (size_t i = 0; i < parent.children.size();) {
    if (Page* child = parent.children[i].get()) {
      PlaceBelow(*child, store);
      if (NeedsPlace(*child) && !Place(parent, i, store)) continue;
    }
    ++i;
  }
}

// False when the page was empty and is gone.
bool BlockMap::Place(Page& parent, size_t index, Store& store) {
  Page& page = *parent.children[index];
  if (page.physical != 0 && (page.state == State::kChanged || page.extents.empty())) {
    store.ReleaseBlock(std::exchange(page.physical, 0));
  }
  if (page.extents.empty()) {
    Remove(parent, index);
    return false;
  }

  std::vector<uint64_t> blocks;
  if (page.physical != 0) blocks.push_back(page.physical);
  while (blocks.size() < PiecesNeeded(page.extents, block_size_)) {
    blocks.push_back(store.AllocateBlock());
  }
  Split(parent, index, blocks);
  return true;
}

void BlockMap::Remove(Page& parent, size_t index) {
  const uint64_t first = parent.extents[index].first;
  parent.extents.erase(parent.extents.begin() + index);
  parent.children.erase(parent.children.begin() + index);
  MarkChanged(parent);
  if (index > 0 || parent.extents.empty()) return;

  // The next page takes over the range, and so do the first pages below it.
  for (Page* page = &parent;; page = &Child(*page, 0)) {
    page->extents[0].first = first;
    MarkChanged(*page);
    if (page->level == 1) return;
  }
}

// Spreads a page evenly over `blocks`, of which it keeps the first.
void BlockMap::Split(Page& parent, size_t index, std::span<const uint64_t> blocks) {
  Page& page = *parent.children[index];
  const size_t total = page.extents.size();
  // Nothing may fail once extents have left the page.
  parent.extents.reserve(parent.extents.size() + blocks.size() - 1);
  parent.children.reserve(parent.children.size() + blocks.size() - 1);
  for (size_t piece = blocks.size() - 1; piece > 0; --piece) {
    const size_t from = total * piece / blocks.size();
    auto added = std::make_unique<Page>();
    added->level = page.level;
    added->physical = blocks[piece];
    added->state = State::kPlaced;
    added->extents.assign(page.extents.begin() + from, page.extents.end());
    if (page.level > 0) {
      added->children.resize(page.children.size() - from);
      std::move(page.children.begin() + from, page.children.end(), added->children.begin());
      page.children.resize(from);
    }
    page.extents.resize(from);
    parent.extents.insert(parent.extents.begin() + index + 1,
                          {added->extents[0].first, blocks[piece], 1});
    parent.children.insert(parent.children.begin() + index + 1, std::move(added));
  }
  page.physical = blocks[0];
  page.state = State::kPlaced;
  parent.extents[index].physical = blocks[0];
  MarkChanged(parent);
}

// Puts a new root above one that no longer fits its region.
void BlockMap::FitRoot() {
  if (root_->extents.empty()) root_->level = 0;
  if (PiecesNeeded(root_->extents, region_size_ - 1) == 1) return;
  if (root_->level == kHighestLevel) throw Common::Error(Here(), file_errors::kDiskFull);

  auto above = MakePage(root_->level + 1, 0, {{0, 0, 1}});
  above->children[0] = std::move(root_);
  root_ = std::move(above);
  MarkChanged(*root_->children[0]);
}

void BlockMap::WritePlaced(Page& page, Store& store) {
  for (const std::unique_ptr<Page>& child : page.children) {
    if (!child) continue;
    WritePlaced(*child, store);
    if (child->state != State::kPlaced) continue;
    std::vector<uint8_t> bytes(block_size_);
    EncodePage(child->extents, bytes);
    store.WriteBlock(child->physical, bytes);
    child->state = State::kClean;
  }
}

}  // namespace backupmedia
