#include "fs_drivers/change_log.h"

#include <algorithm>

void ChangeLog::BeginStep(uint64_t first, uint64_t end) {
  for (const Images& images : changes_) {
    for (auto i = images.lower_bound(first); i != images.end() && i->first < end; ++i) {
      CachedBlock& block = *i->second.block;
      if (block.is_allocation_map) continue;
      block.awaited = true;
      step_ = std::max(step_, block.turn + 1);
    }
  }
}

void ChangeLog::Remember(const BlockRef& ref) {
  if (!active() || changes_.back().contains(ref.first_sector())) return;
  const auto bytes = ref.bytes();
  const CachedBlock& block = *ref;
  changes_.back().emplace(block.first, Before{ref,
                                              {bytes.begin(), bytes.end()},
                                              block.dirty,
                                              block.awaited,
                                              block.turn,
                                              block.last_change,
                                              block.writes,
                                              step_});
}

void ChangeLog::Keep() {
  Images images = std::move(changes_.back());
  changes_.pop_back();
  if (active()) {
    changes_.back().merge(images);  // what the outer change has seen is older
  } else {
    step_ = 0;
  }
}

// What has reached the device goes back in reverse: what came later leads to what came before.
bool ChangeLog::Undo(uint64_t top) noexcept {
  bool any_on_device = false;
  for (const auto& [sector, before] : changes_.back()) {
    CachedBlock& block = *before.block;
    std::ranges::copy(before.bytes, before.block.bytes().begin());
    const bool is_on_device = before.IsOnDevice();
    any_on_device |= is_on_device;
    block.dirty = before.dirty || is_on_device;
    block.units_marked = false;
    block.awaited = before.awaited || is_on_device;
    block.turn = is_on_device ? top + 1 + (step_ - before.step) : before.turn;
  }
  changes_.pop_back();
  if (!active()) step_ = 0;
  ++undone_;
  return any_on_device;
}

ChangeLog::Before* ChangeLog::Find(const CachedBlock& block) {
  for (Images& images : changes_) {
    const auto found = images.find(block.first);
    if (found != images.end()) return &found->second;
  }
  return nullptr;
}
