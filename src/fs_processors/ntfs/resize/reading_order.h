// In which order to read data that moves to larger clusters on the sectors where it lies.
//
// A cluster of the target is free when all that lies there has been read, and each part of it may
// belong to another file. Data keeps its order as long as there is room for it. Without any, that
// comes next which lies where the least is left, so that little has to be held in memory.
#pragma once

#include <cstdint>
#include <queue>
#include <vector>

#include "fs_processors/ntfs/resize/cluster_demand.h"
#include "fs_processors/partition_info.h"

namespace resizer {

class ReadingOrder {
 public:
  // Blocks that are `placed` go to clusters of the target that are `used` already.
  ReadingOrder(const ClusterDemand& demand, const PartitionInfo& source,
               const PartitionInfo& target, const std::vector<bool>& placed, const Bitmap& used);

  // Of the demand.
  const std::vector<size_t>& blocks() const { return blocks_; }
  // The target's other clusters, in the order in which they become free.
  const std::vector<BitRun>& clusters() const { return clusters_; }

 private:
  // Where a run of a block lies, in clusters of the target.
  struct Part {
    BitRun clusters;
    size_t block = 0;
  };
  // Clusters of the target up to the next place. The same parts lie in each of them.
  struct Place {
    uint64_t first = 0;
    size_t left = 0;  // parts that have not been read
  };

  template <typename Visitor>
  void ForEachPart(size_t block, Visitor visit) const;
  template <typename Visitor>
  void ForEachPlace(const BitRun& clusters, Visitor visit);
  void FindParts();
  void FindPlaces();
  void Read(size_t block);
  void Release(const Place& place);
  void ClearPlace();
  void List(const Place& place) { by_left_.emplace(place.left, &place - places_.data()); }

  const ClusterDemand& demand_;
  const PartitionInfo& source_;
  const PartitionInfo& target_;
  const std::vector<bool>& placed_;
  const Bitmap& used_;

  std::vector<Part> parts_;    // by their clusters
  std::vector<Place> places_;  // the last one is the target's end
  std::vector<bool> is_read_;  // blocks
  int64_t room_ = 0;           // free clusters, less those that are needed for what has been read
  // How much is left at which place, by its number; what was listed when there was more stays.
  // Empty as long as there is room.
  using Left = std::pair<size_t, size_t>;
  std::priority_queue<Left, std::vector<Left>, std::greater<>> by_left_;

  std::vector<size_t> blocks_;
  std::vector<BitRun> clusters_;
};

}  // namespace resizer
