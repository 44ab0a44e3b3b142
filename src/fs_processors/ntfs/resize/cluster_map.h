// Where each cluster of a volume goes when it is copied.
//
// Source and target may have clusters of different sizes. Both are counted in units: clusters of
// the smaller size. One source cluster or one target cluster is then one unit, or both are.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "fs_formats/ntfs/run_list.h"

namespace resizer {

struct ClusterRatio {
  uint32_t unit_sectors = 0;
  uint32_t source = 1;  // units of a cluster
  uint32_t target = 1;

  ClusterRatio() = default;
  ClusterRatio(uint32_t source_cluster, uint32_t target_cluster);
};

// Units [source, source + length) go to `target` and the following ones.
struct UnitRun {
  uint64_t source = 0;
  uint64_t target = 0;
  uint64_t length = 0;
};

class ClusterMap {
 public:
  ClusterMap() = default;
  // No unit comes twice in `runs`.
  ClusterMap(const ClusterRatio& ratio, std::vector<UnitRun> runs);

  const ClusterRatio& ratio() const { return ratio_; }

  // The rest of the run from `source` on; nothing for a unit that is not copied.
  std::optional<UnitRun> Find(uint64_t source) const;

  // The runs of an attribute in the target. With larger clusters there, `runs` are those of the
  // whole attribute. A cluster that is not copied is an internal error.
  ntfs::RunList Convert(const ntfs::RunList& runs) const;

 private:
  ClusterRatio ratio_;
  std::vector<UnitRun> runs_;  // by source
};

}  // namespace resizer
