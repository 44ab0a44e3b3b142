/*
 * Keeps a stack of nested changes, each with the former bytes and write state of the blocks it
 * touched. Remember() has to run before a block's bytes change; Keep() then hands the images to
 * the change around, and Undo() copies them back into the blocks.
 */
#include "fs_drivers/change_log.h"

#include <algorithm>
#include <iterator>

void ChangeLog::BeginStep(uint64_t first, uint64_t end) {
  for (const Change& change : changes_) {
    const Images& images = change.images;
    for (auto i = images.lower_bound(first); i != images.end() && i->first < end; ++i) {
      CachedBlock& block = *i->second.block;
      if (block.is_allocation_map) continue;
      block.awaited = true;
      // The highest turn decides: with blocks of turns 0 and 2 in the range, the step becomes 3.
      step_ = std::max(step_, block.turn + 1);
    }
  }
}

void ChangeLog::Remember(const BlockRef& ref) {
  if (!active() || changes_.back().images.contains(ref.first_sector())) return;
  const auto bytes = ref.bytes();
  const CachedBlock& block = *ref;
  changes_.back().images.emplace(block.first, Before{ref,
                                                     {bytes.begin(), bytes.end()},
                                                     block.dirty,
                                                     block.awaited,
                                                     block.turn,
                                                     block.last_change});
}

void ChangeLog::Keep() {
  Images images = std::move(changes_.back().images);
  changes_.pop_back();
  if (active()) {
    // merge() leaves out sectors that the outer change already has.
    changes_.back().images.merge(images);  // what the outer change has seen is older
  } else {
    step_ = 0;
    writes_.clear();
  }
}

void ChangeLog::Undo() noexcept {
  // New writes go to the front, so with 5 in the list and 3 earlier ones, the first 2 belong to
  // this change.
  const auto end = std::next(writes_.begin(), writes_.size() - changes_.back().earlier_writes);
  for (auto write = writes_.begin(); write != end; ++write) {
    for (const BlockRef& block : write->blocks) block->dirty = true;
    write->blocks.clear();
  }
  // Inner changes are undone before outer ones, so appending keeps the last write first.
  undone_writes_.splice(undone_writes_.end(), writes_, writes_.begin(), end);
  for (const auto& [sector, before] : changes_.back().images) {
    CachedBlock& block = *before.block;
    std::ranges::copy(before.bytes, before.block.bytes().begin());
    // None is read anew before the device has back what it held. Of a map, it may have more.
    block.dirty = before.dirty || block.is_allocation_map || !undone_writes_.empty();
    block.units_marked = false;
    // Of a clean block, they are from its last life.
    block.awaited = before.dirty && before.awaited;
    block.turn = before.dirty ? before.turn : 0;
    block.last_change = before.last_change;
  }
  changes_.pop_back();
  // An inner undo leaves the step raised, as the outer change goes on.
  if (!active()) step_ = 0;
  ++undone_;
}

ChangeLog::Before* ChangeLog::Find(const CachedBlock& block) {
  // Outermost first, so the oldest image wins.
  for (Change& change : changes_) {
    const auto found = change.images.find(block.first);
    if (found != change.images.end()) return &found->second;
  }
  return nullptr;
}
