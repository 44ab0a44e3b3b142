#include "image_engine/blocks/slot_tree.h"

#include <algorithm>
#include <utility>

#include "fs_processors/errors.h"

namespace resizer {

namespace {

constexpr size_t kCacheBytes = 256 << 10;

// The slots below each number of the root: the smallest tree that has more than `slots`.
uint64_t FindRootSpan(uint64_t slots, uint32_t fanout) {
  uint64_t span = 1;
  for (slots /= fanout; slots != 0; slots /= fanout) span *= fanout;
  return span;
}

// Changing the slots of a chunk must find all blocks above them cached: its leaves, the one before
// them, and their branches.
size_t CacheCapacity(uint32_t block_size, uint32_t fanout, uint32_t slots_per_chunk) {
  constexpr size_t kDeepest = 10;  // 127 numbers in a block, 2^64 slots
  const size_t leaves = slots_per_chunk / fanout + 2;
  return std::max(kCacheBytes / block_size, 2 * leaves + 2 * kDeepest);
}

// The slots behind kSequentialChunk are no block numbers.
void MarkShared(ChecksummedBlock& block, uint32_t from) {
  for (uint32_t i = from; i < block.count(); ++i) {
    const uint32_t value = block.Get(i);
    if (value == kSequentialChunk) {
      i += kSequentialSlots - 1;
    } else if (value != kNoBlock) {
      block.Set(i, value | kSharedBlock);
    }
  }
}

}  // namespace

SlotTree::SlotTree(BlockStorage& storage, BlockAllocator* allocator, uint32_t chunk_count,
                   uint32_t slots_per_chunk)
    : storage_(storage),
      allocator_(allocator),
      slots_per_chunk_(slots_per_chunk),
      fanout_(ChecksummedBlock::CountFor(storage.block_size())),
      root_span_(FindRootSpan(uint64_t{chunk_count} * slots_per_chunk, fanout_)),
      cache_(storage, CacheCapacity(storage.block_size(), fanout_, slots_per_chunk)),
      root_(storage.block_size()) {}

void SlotTree::Open(uint32_t root, uint32_t root_copy) {
  const bool copy_is_sound = ReadRoot(root_copy);
  if (!copy_is_sound && !ReadRoot(root)) throw CorruptImage(Here());
  root_places_ = {root, root_copy};
  // A commit writes the first place first, which must not be the only sound one.
  if (!copy_is_sound && root_copy != kNoBlock) std::swap(root_places_[0], root_places_[1]);
}

// A number behind the storage's end would some day name a block of something else.
void SlotTree::Resume(uint32_t root, uint32_t root_copy) {
  const uint64_t block_count = storage_.GetBlockCount();
  if (root >= block_count || (root_copy >= block_count && root_copy != kNoBlock)) {
    throw CorruptImage(Here());
  }
  Open(root, root_copy);
}

void SlotTree::BeginPointInTime() {
  MarkShared(root_, 0);
  root_places_[0] = allocator_->TakeReserved();
  root_places_[1] = allocator_->preserving() ? allocator_->TakeReserved() : kNoBlock;
  root_.MarkChanged();
}

bool SlotTree::ReadRoot(uint32_t block) {
  try {
    if (block == kNoBlock || block >= storage_.GetBlockCount()) return false;
    root_.Read(storage_, block);
    return true;
  } catch (const Common::Error&) {
    return false;
  }
}

uint32_t SlotTree::Get(uint64_t slot) {
  const ChecksummedBlock* leaf = FindLeaf(slot, false);
  return leaf ? leaf->Get(slot % fanout_) : kNoBlock;
}

uint64_t SlotTree::SkipAbsent(uint64_t slot) {
  const ChecksummedBlock* block = &root_;
  uint64_t rest = slot;
  for (uint64_t span = root_span_; span > 1; span /= fanout_) {
    const uint32_t child = block->Get(static_cast<uint32_t>(rest / span)) & ~kSharedBlock;
    rest %= span;
    if (child == kNoBlock) return slot - rest + span;
    block = &cache_.Get(child);
  }
  return slot;
}

void SlotTree::Claim(uint64_t first, uint64_t count) {
  for (uint64_t slot = first; slot < first + count; slot += fanout_ - slot % fanout_) {
    FindLeaf(slot, true);
  }
}

void SlotTree::Set(uint64_t first, std::span<const uint32_t> values) {
  Claim(first, values.size());  // nothing fails behind this
  ChecksummedBlock* leaf = nullptr;
  for (uint64_t slot = first; slot < first + values.size(); ++slot) {
    if (!leaf || slot % fanout_ == 0) leaf = FindLeaf(slot, true);
    leaf->Set(slot % fanout_, values[slot - first]);
  }
}

// Null when there is none; with `change`, it is made and may be changed, as may all above it.
ChecksummedBlock* SlotTree::FindLeaf(uint64_t slot, bool change) {
  ChecksummedBlock* block = &root_;
  uint64_t rest = slot;
  for (uint64_t span = root_span_; span > 1; span /= fanout_) {
    const auto index = static_cast<uint32_t>(rest / span);
    rest %= span;
    if (change) MakeOwn(*block, index, span == fanout_, slot - rest);
    const uint32_t child = block->Get(index) & ~kSharedBlock;
    if (child == kNoBlock) return nullptr;
    block = &cache_.Get(child);
  }
  return block;
}

// Sees to it that the child at `index` may be changed: makes it, or moves its content to a new
// block. `first_slot` is the first one below the child.
void SlotTree::MakeOwn(ChecksummedBlock& parent, uint32_t index, bool is_leaf,
                       uint64_t first_slot) {
  const uint32_t old = parent.Get(index) & ~kSharedBlock;
  const bool shared = old != parent.Get(index);
  if (old == kNoBlock) {
    cache_.MakeRoom();
    const uint32_t made = allocator_->TakeReserved();
    cache_.Create(made);
    parent.Set(index, made);
    return;
  }
  if (!shared && allocator_->MayChange(old)) return;

  const uint32_t overhang = shared && is_leaf ? CountOverhang(first_slot) : 0;
  ChecksummedBlock& child = cache_.Get(old);
  const uint32_t moved = allocator_->TakeReserved();
  cache_.Move(old, moved);
  parent.Set(index, moved);
  if (shared) {
    MarkShared(child, overhang);
  } else {
    allocator_->Release(old);
  }
}

// How many slots at a leaf's start belong to a sequential chunk that begins in the leaf before.
uint32_t SlotTree::CountOverhang(uint64_t first_slot) {
  if (first_slot == 0) return 0;
  const uint64_t chunk = (first_slot - 1) / slots_per_chunk_ * slots_per_chunk_;
  const uint64_t end = chunk + kSequentialSlots;
  return end > first_slot && Get(chunk) == kSequentialChunk
             ? static_cast<uint32_t>(end - first_slot)
             : 0;
}

void SlotTree::Commit() {
  cache_.WriteChanged();
  if (!allocator_->preserving()) {
    if (root_.changed()) root_.Write(storage_, root_places_[0]);
    return;
  }
  storage_.Commit();
  allocator_->BeginCommit();
  // The place that is written first may be damaged on disk: the other is the sound one until this
  // one is, and then they change roles.
  for (size_t i = 0; i < root_places_.size(); ++i) {
    root_.Write(storage_, root_places_[0]);
    storage_.Commit();
    std::swap(root_places_[0], root_places_[1]);
  }
  allocator_->EndCommit();
}

}  // namespace resizer
