// What a volume's present change has changed so far: enough to undo it, and to put its steps in
// order. Only cached_volume.cpp uses this; what it means is told in cached_volume.h.
#pragma once

#include <algorithm>
#include <cstdint>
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
    uint64_t writes;
    uint64_t step;  // in which it was changed first

    bool IsOnDevice() const { return block->writes != writes; }  // or something newer
  };

  bool active() const { return !changes_.empty(); }
  uint64_t undone() const { return undone_; }

  // The turn of a block that is changed now.
  uint64_t step() const { return step_; }
  // It has to come after the blocks that start in [first, end).
  void BeginStep(uint64_t first, uint64_t end);
  void StepTo(uint64_t turn) { step_ = std::max(step_, turn); }

  void Begin() { changes_.emplace_back(); }
  void Remember(const BlockRef& block);
  void Keep();
  // `top` is the last turn of the volume's blocks. Answers whether any of it is on the device.
  bool Undo(uint64_t top) noexcept;

  // As it was before the outermost change; null when no change has touched it.
  Before* Find(const CachedBlock& block);

 private:
  using Images = std::map<uint64_t, Before>;  // by first sector

  std::vector<Images> changes_;  // outermost first
  uint64_t step_ = 0;
  uint64_t undone_ = 0;
};
