// Expands the compressed parts of files in a copy.
//
// The copied data stays where the placement put it, and further clusters follow it in the file.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_processors/ntfs/resize/cluster_placement.h"

namespace resizer {

class UnitExpansion {
 public:
  // Takes the further clusters from `placement`. Both outlive the expansion. FullCopyingRequired:
  // there are too few.
  UnitExpansion(const ClusterDemand& demand, ClusterPlacement& placement);

  // `runs` are those of a whole compressed attribute in the target, whose parts have `unit`
  // clusters there, or share one when that is 0. Answers them with the further clusters.
  ntfs::RunList Fill(const ntfs::RunList& runs, uint32_t unit) const;

  const Bitmap& files() const { return demand_.expanded_files(); }

  // Once the compressed data is in its place.
  void Write(FSProcessor& target) const;

 private:
  struct Place {
    uint64_t first_cluster = 0;  // of the compressed data, in the target
    uint64_t further = 0;        // where its further clusters begin in `room_`
  };
  struct Piece {
    uint64_t sector = 0;
    uint64_t count = 0;
  };
  std::vector<Piece> FindCompressed(const UnitToExpand& unit) const;

  const ClusterDemand& demand_;
  const ClusterMap& map_;
  const ClusterRatio ratio_;
  ntfs::RunList room_;
  std::vector<Place> places_;  // by first cluster; only of units that have further ones
};

}  // namespace resizer
