// How many clusters data would take if clusters were larger, or if it were not compressed.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>

#include "fs_formats/ntfs/attribute.h"
#include "fs_formats/ntfs/run_list.h"
#include "fs_processors/partition_info.h"
#include "kernel/rounding.h"

namespace resizer {

// Entry k: with clusters of 2^k of today's.
using NeededClusters = std::array<uint64_t, 8>;

// Counts the runs of one piece of an attribute, which must come in their order. A larger cluster
// that two runs share counts once. Compressed files are expanded when the size of clusters changes.
class NeededClustersCounter {
 public:
  NeededClustersCounter(const ntfs::Attribute& piece, uint32_t cluster_bytes)
      : unit_(UnitOf(piece, cluster_bytes)) {}

  void Add(const ntfs::Run& run) {
    if (run.is_hole()) return;
    needed_[0] += run.length;
    const uint64_t begin = run.vcn / unit_ * unit_;
    const uint64_t end = RoundUp(run.end(), unit_);
    for (unsigned k = 0; k < expanded_.size(); ++k) {
      const uint64_t first = std::max(begin >> k, behind_[k]);
      behind_[k] = std::max(behind_[k], ((end - 1) >> k) + 1);
      expanded_[k] += behind_[k] - std::min(first, behind_[k]);
      if (k > 0) needed_[k] = expanded_[k];
    }
  }
  const NeededClusters& needed() const { return needed_; }

  void AddTo(PartitionInfo::Ntfs& figures) const {
    for (size_t k = 0; k < needed_.size(); ++k) figures.needed_clusters[k] += needed_[k];
    figures.expansion_clusters += expanded_[0] - needed_[0];
  }

 private:
  // Only an attribute's first piece tells its unit; nearly all have 16 clusters.
  static uint32_t UnitOf(const ntfs::Attribute& piece, uint32_t cluster_bytes) {
    if ((piece.flags() & ntfs::attribute::kCompressionMask) == 0) return 1;
    if (piece.first_vcn() != 0) return 16;
    return std::max(1u, ntfs::CompressionUnit(piece, cluster_bytes));
  }

  const uint32_t unit_;
  NeededClusters needed_{};
  NeededClusters expanded_{};
  NeededClusters behind_{};  // the last larger cluster counted
};

}  // namespace resizer
