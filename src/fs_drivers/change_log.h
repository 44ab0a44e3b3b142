// What a volume's present change has changed so far: enough to undo it, and to put its steps in
// order. Only cached_volume.cpp uses this; what it means is told in cached_volume.h.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <list>
#include <map>
#include <vector>

#include "fs_drivers/cached_block.h"

class ChangeLog {
 public:
  // A block as it was before a change, which keeps it in memory until the end.
  struct Before {
    BlockRef block;
    std::vector<uint8_t> bytes;
    bool dirty;
    bool awaited;
    uint64_t turn;
    uint64_t last_change;
  };
  // What the device held where a change then wrote.
  struct Overwritten {
    uint64_t first;  // sector
    std::vector<uint8_t> bytes;
    std::vector<BlockRef> blocks;  // that were written there, until that is undone
  };

  bool active() const { return !changes_.empty(); }
  bool is_outermost() const { return changes_.size() == 1; }  // the present change
  uint64_t undone() const { return undone_; }

  // The turn of a block that is changed now.
  uint64_t step() const { return step_; }
  // It has to come after the blocks that start in [first, end).
  void BeginStep(uint64_t first, uint64_t end);
  void StepTo(uint64_t turn) { step_ = std::max(step_, turn); }

  void Begin() { changes_.push_back({{}, writes_.size()}); }
  void Remember(const BlockRef& block);
  void Keep();
  void Undo() noexcept;

  bool has_written() const { return !writes_.empty(); }
  void NoteWrite(Overwritten before) { writes_.push_front(std::move(before)); }
  // What undone changes have written, in the order in which it goes back.
  std::list<Overwritten>& undone_writes() { return undone_writes_; }

  // As it was before the outermost change; null when no change has touched it.
  Before* Find(const CachedBlock& block);

 private:
  using Images = std::map<uint64_t, Before>;  // by first sector

  struct Change {
    Images images;
    size_t earlier_writes;
  };

  std::vector<Change> changes_;    // outermost first
  std::list<Overwritten> writes_;  // last first
  std::list<Overwritten> undone_writes_;
  uint64_t step_ = 0;
  uint64_t undone_ = 0;
};
