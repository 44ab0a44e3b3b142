// The free blocks of a volume, as runs that are as long as they can be.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "fs_formats/hfsplus/extents.h"

namespace hfsplus {

class FreeSpace {
 public:
  uint32_t total() const { return total_; }
  uint32_t FirstFree() const { return runs_.empty() ? 0 : runs_.begin()->first; }  // 0: none

  // Some of them may be free already.
  void Add(Extent blocks);
  // Some of them may be taken already.
  void Remove(Extent blocks);

  // What is free here and not there.
  std::vector<Extent> Without(const FreeSpace& other) const;

  // Where up to `count` blocks should go that continue a file behind block `after`: right there,
  // else the next run that holds them all, else the longest. A multiple of `granule`, as `count`
  // is; nothing when no run is long enough.
  std::optional<Extent> Choose(uint32_t count, uint32_t after, uint32_t granule) const;

 private:
  using Runs = std::map<uint32_t, uint32_t>;  // start to length

  void Insert(uint32_t start, uint32_t count);
  void Erase(Runs::iterator run);
  // The first run that ends behind `block`.
  Runs::const_iterator FirstBehind(uint32_t block) const;

  Runs runs_;
  std::set<std::pair<uint32_t, uint32_t>> by_length_;  // length and start
  uint32_t total_ = 0;
};

}  // namespace hfsplus
