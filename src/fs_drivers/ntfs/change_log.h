// Makes a change of many clusters as one: when a step of it fails, all of them are as before.
//
//   return volume.Change([&] { ... });     // NTFSDriver
//
// Changes nest, and an inner one that fails leaves the outer one as it was.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "fs_drivers/cached_volume.h"

namespace ntfs {

class ChangeLog {
 public:
  bool active() const { return !changes_.empty(); }

  void Begin() { changes_.emplace_back(); }
  // To be called before a block's bytes are changed. The block stays in memory until the end.
  void Remember(const BlockRef& block);
  void Keep();
  void Undo() noexcept;

  // How many changes were undone. Who keeps anything in memory that was read from the volume reads
  // it again when this number has moved.
  uint64_t undone() const { return undone_; }

 private:
  struct Before {
    BlockRef block;
    std::vector<uint8_t> bytes;
  };
  using Images = std::map<uint64_t, Before>;  // by first sector

  std::vector<Images> changes_;  // outermost first
  uint64_t undone_ = 0;
};

}  // namespace ntfs
