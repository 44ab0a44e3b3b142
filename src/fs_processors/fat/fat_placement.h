// Which cluster of a new FAT file system takes which data of an old one.
//
// Data is counted in units: a cluster of the source, or a part of one when the target's clusters
// are smaller. Unit u lies in the used cluster of rank u / units_per_cluster. A target cluster
// takes one unit, or, when it is larger, several clusters that follow each other in a chain; it is
// named by the first.
#pragma once

#include <span>
#include <vector>

#include "fs_processors/fat/fat_walk.h"

namespace resizer {

class FatPlacement {
 public:
  struct Directory {
    uint32_t first = 0;    // rank in the source, or kFixedRoot
    uint32_t entries = 0;  // at most
    uint32_t place = 0;    // of its first cluster in directory_clusters()
    uint32_t clusters = 0;
  };

  FatPlacement(const FatVolume& source, const FatContents& contents, const FatVolume& target);

  // Gives each piece of data a cluster of the target. With `in_place`, where source and target
  // overlap, data stays wherever a cluster of the target begins at it. BadBlocks when there are not
  // enough good clusters.
  void Assign(bool in_place);

  // Data by the order in which it lies in the source. The clusters that it goes to ascend as well,
  // but for data that stays.
  size_t data_count() const { return units_.size(); }
  uint32_t unit(size_t index) const { return units_[index]; }
  uint32_t cluster(size_t index) const { return clusters_[index]; }
  bool stays(size_t index) const { return stays_.count() != 0 && stays_.Test(index); }
  uint64_t staying() const { return stays_.CountSetBits(); }

  std::span<const Directory> directories() const { return directories_; }
  std::span<const uint32_t> directory_clusters() const { return directory_clusters_; }

  // The ranks of the source's clusters that make up one of the target's.
  std::vector<uint32_t> RanksOf(uint32_t unit) const;
  // The sector of the source where a unit begins.
  uint64_t SourceSectorOf(uint32_t unit) const;
  // Data [from, the answer) lies there without a gap. For clusters that are not joined.
  size_t EndOfSourceRun(size_t from, size_t limit) const;

  // Where the file or directory that begins in this cluster of the source begins now; kNoCluster
  // when nothing begins there.
  uint32_t NewFirstCluster(uint32_t source_cluster) const;

  // The target's table, with the data's chains as in the source.
  void FillTable(FatTable& table) const;

  // The remainder, divided by the target's cluster size, of the sector of the drive at which most
  // data begins that could stay.
  uint32_t MostCommonRemainder() const;

 private:
  static constexpr size_t kNothing = ~size_t{0};

  void ListUnits(const FatContents& contents);
  void ListDirectories(const FatContents& contents);
  void FindBadClusters();
  void FindStaying();
  bool LiesInOnePiece(uint32_t unit) const;
  uint32_t NextUnit(uint32_t unit) const;  // of the chain; kNoCluster behind its end
  size_t IndexOf(uint32_t unit) const;     // kNothing when it is not the first of a target cluster
  uint64_t SourceStart() const { return source_.partition().info().start_sector; }
  uint64_t TargetStart() const { return target_.partition().info().start_sector; }

  const FatVolume& source_;
  const FatVolume& target_;
  uint32_t units_per_cluster_ = 1;  // more when clusters are split
  uint32_t merged_clusters_ = 1;    // more when they are joined

  std::vector<uint32_t> units_;
  std::vector<uint32_t> clusters_;
  Bitmap stays_;                        // empty when nothing can
  std::vector<Directory> directories_;  // by `first`; the root may be the last
  std::vector<uint32_t> directory_clusters_;
  Bitmap taken_;  // clusters of the target
  std::vector<uint32_t> bad_;
};

}  // namespace resizer
