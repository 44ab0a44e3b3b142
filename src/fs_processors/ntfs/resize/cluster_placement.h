// Gives everything that a target must hold its clusters.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "fs_processors/fs_processor.h"
#include "fs_processors/ntfs/resize/cluster_demand.h"

namespace resizer {

class ClusterPlacement {
 public:
  enum class Way {
    kInOrder,  // one after the other
    // Where source and target overlap:
    kKeepInPlace,  // all that can stays on its sectors; what is left goes into the gaps
    kWhereRead,    // each goes where all has been read by its turn, however scattered that is
  };
  // Even where data is scattered, `together` neighbouring clusters stay free. `demand` outlives the
  // placement. FullCopyingRequired: what must be neighbours would not be.
  ClusterPlacement(const ClusterDemand& demand, const FSProcessor& source,
                   const FSProcessor& target, Way way, uint64_t together);

  // Further clusters, neighbours if possible. FullCopyingRequired: there are too few.
  ntfs::RunList Allocate(uint64_t clusters);
  void Release(const ntfs::RunList& runs);

  const ClusterMap& map() const { return map_; }
  // The part of the map that has to be written.
  std::vector<UnitRun> TakeMoves() { return std::move(moves_); }
  const Bitmap& used() const { return used_; }  // clusters of the target

 private:
  // Clusters [from, to) of a block.
  struct Part {
    size_t block = 0;
    uint64_t from = 0;
    uint64_t to = 0;
  };

  std::vector<uint64_t> LowestSources() const;
  void KeepInPlace();
  void KeepGroup(const ClusterDemand::Group& group);
  void KeepBlock(size_t block);
  std::optional<uint64_t> PresentPlace(const ClusterBlock& block) const;
  void PlaceGroup(const ClusterDemand::Group& group);
  void PutGroup(const ClusterDemand::Group& group, uint64_t target);
  void PlaceInGaps(const Part& part);
  void Put(const Part& part, uint64_t target);
  BitRun FindGap(uint64_t clusters) const;
  BitRun NextGap(uint64_t most);

  const ClusterDemand& demand_;
  const ClusterRatio ratio_;
  const PartitionInfo& source_;
  const PartitionInfo& target_;
  Bitmap used_;
  uint64_t first_free_ = 0;   // nothing is free before it
  std::vector<BitRun> read_;  // free clusters to take before others, the first one last
  std::vector<bool> placed_;  // blocks
  std::map<size_t, uint64_t> group_places_;  // of blocks in groups, until it is their turn
  std::vector<Part> left_over_;              // of blocks that stay in place only in part
  std::vector<UnitRun> runs_;
  std::vector<UnitRun> moves_;
  ClusterMap map_;
};

}  // namespace resizer
