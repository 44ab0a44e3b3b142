/*
 * Serves checksummed blocks from a map by number, where a growing use counter finds the block to
 * evict, and writes changed ones back to the storage.
 */
#include "image_engine/blocks/block_cache.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

ChecksummedBlock& BlockCache::Get(uint32_t block) {
  const auto found = blocks_.find(block);
  if (found != blocks_.end()) {
    found->second.last_use = ++uses_;
    return found->second.block;
  }
  // Read before MakeRoom, so that a block that cannot be read evicts nothing.
  ChecksummedBlock read(storage_.block_size());
  read.Read(storage_, block);
  MakeRoom();
  return blocks_.emplace(block, Entry{std::move(read), ++uses_}).first->second.block;
}

void BlockCache::MakeRoom() {
  if (blocks_.size() < capacity_) return;
  const auto oldest = std::ranges::min_element(
      blocks_, {}, [](const auto& cached) { return cached.second.last_use; });
  // If this throws, the changed block is still cached and its content is not lost.
  if (oldest->second.block.changed()) oldest->second.block.Write(storage_, oldest->first);
  blocks_.erase(oldest);
}

ChecksummedBlock& BlockCache::Create(uint32_t block) {
  CheckUnused(block);
  const Entry empty{ChecksummedBlock(storage_.block_size()), ++uses_};
  ChecksummedBlock& created = blocks_.emplace(block, empty).first->second.block;
  created.MarkChanged();
  return created;
}

void BlockCache::Move(uint32_t from, uint32_t to) {
  CheckUnused(to);
  // Moving the map's node keeps the entry at its address, so references stay valid. `from` must be
  // cached, or the node is empty and has no key.
  auto node = blocks_.extract(from);
  node.key() = to;
  node.mapped().block.MarkChanged();
  blocks_.insert(std::move(node));
}

// Free blocks and blocks in use both come from the image, which may contradict itself.
void BlockCache::CheckUnused(uint32_t block) const {
  if (blocks_.contains(block)) throw CorruptImage(Here());
}

void BlockCache::WriteChanged() {
  for (auto& [number, cached] : blocks_) {
    if (cached.block.changed()) cached.block.Write(storage_, number);
  }
}

}  // namespace resizer
