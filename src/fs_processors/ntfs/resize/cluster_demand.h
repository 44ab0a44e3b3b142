// What a target must find room for, cluster by cluster, and what may not be torn apart.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_processors/ntfs/ntfs_maps.h"
#include "fs_processors/ntfs/resize/cluster_map.h"

namespace resizer {

// Neighbouring clusters of the target, filled from the source. Either one run fills them all, or it
// is a single cluster, which several runs may share and none need fill.
struct ClusterBlock {
  uint64_t clusters = 0;
  size_t first_run = 0;
  size_t run_count = 0;
};

// A compressed part of a file that the target's larger clusters cannot keep compressed.
struct UnitToExpand {
  std::vector<uint64_t>
      sources;          // a unit of each target cluster that it lies in, at its place there
  uint32_t length = 0;  // units in each of these clusters
};

class ClusterDemand {
 public:
  // With clusters that are not larger, from the map of used clusters alone; otherwise every file of
  // the volume is read, for each of its parts must keep its place within the larger clusters.
  // `kept_files`, which may be null, leaves the others out.
  ClusterDemand(NtfsVolume& volume, const NtfsMaps& maps, const Bitmap* kept_files,
                const ClusterRatio& ratio);

  const ClusterRatio& ratio() const { return ratio_; }
  const std::vector<ClusterBlock>& blocks() const { return blocks_; }
  // Sources, and places counted from the beginning of the run's block.
  const std::vector<UnitRun>& runs() const { return runs_; }
  const std::vector<UnitToExpand>& to_expand() const { return to_expand_; }

  // Blocks that must stay neighbours: [first, end). The boot area comes first, and belongs at the
  // target's beginning.
  struct Group {
    size_t first = 0;
    size_t end = 0;
  };
  const std::vector<Group>& groups() const { return groups_; }

 private:
  void TakeUsedClusters(Bitmap used);
  void TakeFiles(const Bitmap& records, const Bitmap* kept_files);
  void TakeAttribute(const ntfs::Attribute& first, const ntfs::RunList& runs);
  void TakeRun(uint64_t vcn, uint64_t lcn, uint64_t length);
  void FindUnitsToExpand(const ntfs::RunList& runs, uint32_t unit);
  void TakeWhole(uint64_t first, uint64_t clusters);

  NtfsVolume& volume_;
  const ClusterRatio ratio_;
  std::vector<ClusterBlock> blocks_;
  std::vector<UnitRun> runs_;
  std::vector<UnitToExpand> to_expand_;
  std::vector<Group> groups_;
  uint64_t shared_vcn_ = ~uint64_t{0};  // of the last block, when it is a single cluster
};

// Data that a copy makes anew, whose old clusters nobody needs.
bool IsRemade(uint64_t record, const ntfs::Attribute& attribute);

}  // namespace resizer
