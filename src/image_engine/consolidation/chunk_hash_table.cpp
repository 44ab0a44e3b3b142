/*
 * Keeps chunks in a list in the order of their numbers, and beside it an open-addressed index from
 * digests to these numbers. Append leaves the index alone; CompleteIndex catches up before the
 * next search, so that adding many chunks stays cheap. The public methods take the mutex, the
 * private ones count on it being held.
 */
#include "image_engine/consolidation/chunk_hash_table.h"

#include <algorithm>
#include <bit>

#include "fs_processors/errors.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

constexpr uint32_t kMostEntries = 0xe0000000;
constexpr size_t kSmallestIndex = 8;

}  // namespace

uint32_t ChunkHashTable::Append(const KnownChunk& chunk) {
  const std::lock_guard lock(mutex_);
  return AddEntry(chunk);
}

uint32_t ChunkHashTable::FindOrInsert(const KnownChunk& chunk) {
  const std::lock_guard lock(mutex_);
  return FindOrAdd(chunk);
}

uint32_t ChunkHashTable::InsertOrUpdate(const KnownChunk& chunk) {
  const std::lock_guard lock(mutex_);
  const uint32_t number = FindOrAdd(chunk);
  ChunkEntry& place = entries_[number - 1].place;
  // The position of kNoPlaceYet is huge, so by comparison alone a real place would never replace
  // it.
  const bool has_place = place.position != KnownChunk::kNoPlaceYet.position || place.size != 0;
  if (!has_place || chunk.place.position > place.position) place = chunk.place;
  return number;
}

std::optional<ChunkEntry> ChunkHashTable::Lookup(const Md5::Digest& digest) {
  const std::lock_guard lock(mutex_);
  CompleteIndex();
  const uint32_t number = FindSlot(digest);
  if (number == 0) return std::nullopt;
  return entries_[number - 1].place;
}

KnownChunk ChunkHashTable::GetEntry(uint32_t number) const {
  const std::lock_guard lock(mutex_);
  if (number == 0 || number > entries_.size()) {
    ThrowInternalError(Here(), "Internal error: index out of range");
  }
  return entries_[number - 1];
}

uint32_t ChunkHashTable::AddEntry(const KnownChunk& chunk) {
  if (entries_.size() >= kMostEntries) throw NotEnoughMemory(Here());
  entries_.push_back(chunk);
  return static_cast<uint32_t>(entries_.size());
}

uint32_t ChunkHashTable::FindOrAdd(const KnownChunk& chunk) {
  CompleteIndex();
  uint32_t& slot = FindSlot(chunk.digest);
  // CompleteIndex has entered all earlier entries, so the new number is also the new count of
  // indexed ones.
  if (slot == 0) indexed_ = slot = AddEntry(chunk);
  return slot;
}

uint32_t& ChunkHashTable::FindSlot(const Md5::Digest& digest) {
  const size_t mask = index_.size() - 1;
  size_t slot = LoadLe<uint64_t>(digest.data()) & mask;
  while (index_[slot] != 0 && entries_[index_[slot] - 1].digest != digest) slot = (slot + 1) & mask;
  return index_[slot];
}

void ChunkHashTable::CompleteIndex() {
  const size_t needed = entries_.size() + 1;
  // 8 slots serve up to 5 entries; with 6, needed is 7, more than 6, and the index is built anew
  // with 16.
  if (needed > index_.size() / 4 * 3) {
    index_ = std::vector<uint32_t>(std::max(kSmallestIndex, std::bit_ceil(2 * needed)));
    indexed_ = 0;
  }
  while (indexed_ < entries_.size()) {
    uint32_t& slot = FindSlot(entries_[indexed_].digest);
    ++indexed_;
    // Of entries with the same digest, the first keeps the slot.
    if (slot == 0) slot = indexed_;
  }
}

}  // namespace resizer
