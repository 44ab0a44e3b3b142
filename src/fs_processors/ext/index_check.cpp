/*
 * Collects the index nodes of a directory and the lowest and highest name hash of each block, then
 * walks the index from its root to see that each block is reached exactly once and that the hashes
 * in the leaves lie in the range their entries claim. Names count for the block added last, so
 * AddBlock has to come before the AddName calls for its names. IsSound ends a directory and clears
 * the state for the next.
 */
#include "fs_processors/ext/index_check.h"

#include <algorithm>

#include "fs_formats/ext/name_hash.h"

namespace resizer {

void HashIndexCheck::AddBlock(uint64_t logical, std::span<const uint8_t> block) {
  blocks_.emplace_back();
  if (logical == 0) {
    root_ = ext::IndexNode::ReadRoot(block);
  } else if (auto node = ext::IndexNode::Read(block)) {
    nodes_.emplace(logical, std::move(*node));
  }
}

void HashIndexCheck::AddName(std::string_view name) {
  if (!root_) return;
  const auto hash = ext::HashName(name, ext::SelectHashVersion(superblock_, root_->hash_version),
                                  superblock_.HashSeed());
  has_unknown_hash_ = has_unknown_hash_ || !hash;
  Hashes& block = blocks_.back();
  // Counting an unknown hash as 0 does not change the answer, since has_unknown_hash_ alone makes
  // IsSound false.
  block.lowest = std::min(block.lowest, hash.value_or(0));
  block.highest = std::max(block.highest, hash.value_or(0));
}

bool HashIndexCheck::IsSound() {
  bool is_sound = false;
  if (root_ && !has_unknown_hash_) {
    blocks_[0].is_reached = true;
    is_sound = IsSoundBelow(*root_, root_->levels, ~0u) &&
               std::ranges::all_of(blocks_, &Hashes::is_reached);
  }
  root_.reset();
  nodes_.clear();
  blocks_.clear();
  has_unknown_hash_ = false;
  return is_sound;
}

bool HashIndexCheck::IsSoundBelow(const ext::IndexNode& node, uint32_t levels, uint32_t end) {
  for (size_t i = 0; i < node.entries.size(); ++i) {
    const uint32_t start = node.entries[i].hash;
    // A range ends where the next entry starts; the last one ends where its parent's does.
    const uint32_t next = i + 1 < node.entries.size() ? node.entries[i + 1].hash : end;
    if (start > next || !Reach(node.entries[i].block, levels, start, next)) return false;
  }
  return true;
}

bool HashIndexCheck::Reach(uint32_t block, uint32_t levels, uint32_t start, uint32_t end) {
  // Refusing a block that was reached before also ends any loop in the index.
  if (block >= blocks_.size() || blocks_[block].is_reached) return false;
  Hashes& hashes = blocks_[block];
  hashes.is_reached = true;
  if (levels > 0) {
    const auto node = nodes_.find(block);
    return node != nodes_.end() && IsSoundBelow(node->second, levels - 1, end);
  }
  // The lowest bit of `start` does not count: 0x101 admits hashes from 0x100 on. A leaf without
  // names passes, as its lowest is ~0u and its highest 0.
  return hashes.lowest >= (start & ~1u) && hashes.highest <= end;
}

}  // namespace resizer
