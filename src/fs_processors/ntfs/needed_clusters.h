// How many clusters data would take if clusters were larger.
#pragma once

#include <array>
#include <cstdint>

#include "fs_formats/ntfs/run_list.h"

namespace resizer {

// Entry k: with clusters of 2^k of today's.
using NeededClusters = std::array<uint64_t, 8>;

// Counts the runs of one piece of an attribute, which must come in their order. A larger cluster
// that two runs share counts once.
class NeededClustersCounter {
 public:
  void Add(const ntfs::Run& run) {
    if (run.is_hole()) return;
    for (unsigned k = 0; k < needed_.size(); ++k) {
      const uint64_t first = std::max(run.vcn >> k, behind_[k]);
      behind_[k] = ((run.end() - 1) >> k) + 1;
      needed_[k] += behind_[k] - first;
    }
  }
  const NeededClusters& needed() const { return needed_; }

 private:
  NeededClusters needed_{};
  NeededClusters behind_{};  // the last larger cluster counted
};

}  // namespace resizer
