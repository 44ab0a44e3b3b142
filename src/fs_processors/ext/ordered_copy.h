// Copies blocks from one partition to another, or within the place that both share; then no block
// is overwritten before it has been read.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "fs_processors/block_writer.h"
#include "fs_processors/ext/ext_volume.h"

namespace resizer {

class OrderedCopy {
 public:
  struct Plan {
    // Blocks of the source.
    Bitmap contents;
    std::function<uint64_t(uint64_t block)> find_place;  // in the target
    // On several threads at once, unless both overlap.
    std::function<void(uint64_t block, std::span<uint8_t> contents)> update;
    // Both partitions share their blocks; what lies `shift` further on in the target is the same.
    bool overlap = false;
    int64_t shift = 0;
  };

  OrderedCopy(ExtVolume& source, ExtVolume& target, Plan plan);

  void Run();

 private:
  void Copy(uint64_t block);
  void CopyCircle(std::span<const uint64_t> chain);
  // Which block that is still to be copied lies where this one goes.
  uint64_t FindOccupant(uint64_t block) const;
  void Add(uint64_t block);
  void Flush();

  ExtVolume& source_;
  Plan plan_;
  const size_t at_once_;  // blocks
  BlockWriter writer_;
  std::vector<uint64_t> batch_;
  std::vector<uint64_t> places_;  // of the batch
};

}  // namespace resizer
