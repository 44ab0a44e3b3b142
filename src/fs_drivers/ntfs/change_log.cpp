/*
 * Keeps the bytes that blocks had before a change, and either puts them back in Undo() or hands
 * them to the enclosing change in Keep().
 */
#include "fs_drivers/ntfs/change_log.h"

#include <algorithm>

namespace ntfs {

void ChangeLog::Remember(const BlockRef& block) {
  // Only the first image counts: a later one would hold bytes already changed.
  if (!active() || changes_.back().contains(block.first_sector())) return;
  const auto bytes = block.bytes();
  changes_.back().emplace(block.first_sector(),
                          Before{block, std::vector<uint8_t>(bytes.begin(), bytes.end())});
}

void ChangeLog::Keep() {
  Images images = std::move(changes_.back());
  changes_.pop_back();
  if (active()) changes_.back().merge(images);  // what the outer change has seen is older
}

void ChangeLog::Undo() noexcept {
  for (const auto& [sector, before] : changes_.back()) {
    std::ranges::copy(before.bytes, before.block.bytes().begin());
    before.block.MarkDirty();
  }
  changes_.pop_back();
  ++undone_;
}

}  // namespace ntfs
