/*
 * Decides which target cluster receives each piece of source data. The constructor lists the units
 * and directories that need room, both in ascending order, which the binary searches here rely on.
 * Assign then hands out clusters, and only after it can NewFirstCluster and FillTable answer,
 * since they translate source ranks and chains through its results. In place, everything is
 * compared in sectors of the drive, because source and target may begin at different sectors.
 */
#include "fs_processors/fat/fat_placement.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

FatPlacement::FatPlacement(const FatVolume& source, const FatContents& contents,
                           const FatVolume& target)
    : source_(source), target_(target) {
  const uint32_t from = source.layout.cluster_size;
  const uint32_t to = target.layout.cluster_size;
  // At most one of the two exceeds 1. From 64 sectors to 16, a cluster is split into 4 units; from
  // 8 to 32, 4 clusters are joined.
  units_per_cluster_ = std::max(1u, from / to);
  merged_clusters_ = std::max(1u, to / from);
  if (source.table.links().size() > FatVolume::kNotACluster / units_per_cluster_) {
    throw ResizeImpossible(Here());
  }
  ListUnits(contents);
  ListDirectories(contents);
}

void FatPlacement::ListUnits(const FatContents& contents) {
  // A bitmap puts the units in ascending order and counts one only once, even if two chains run
  // through it.
  Bitmap begins(source_.table.links().size() * units_per_cluster_);
  const uint32_t unit_sectors = source_.layout.cluster_size / units_per_cluster_;
  for (const FatContents::File& file : contents.files) {
    uint64_t units = DivideUp(file.sectors, unit_sectors);
    uint64_t clusters = 0;
    source_.table.ForEachInChain(file.first, [&](uint32_t rank) {
      // When clusters are joined, only every merged_clusters_-th one of a chain names a target
      // cluster.
      if (clusters++ % merged_clusters_ != 0) return;
      const uint64_t count = std::min<uint64_t>(units, units_per_cluster_);
      const uint64_t first = uint64_t{rank} * units_per_cluster_;
      if (merged_clusters_ > 1) {
        begins.Set(first);
      } else {
        // Split clusters get only as many units as the file fills. With clusters of 8 sectors and
        // units of 2, a file of 10 sectors needs 5 units: 4 in its first cluster, 1 in the second.
        // The other 3 get no room in the target.
        begins.SetRange(first, first + count, true);
        units -= count;
      }
    });
  }
  units_.reserve(begins.CountSetBits());
  for (const uint64_t unit : begins.Positions()) {
    units_.push_back(static_cast<uint32_t>(unit));
  }
}

void FatPlacement::ListDirectories(const FatContents& contents) {
  const uint32_t root = source_.Root();
  const uint32_t root_chain = root == FatVolume::kFixedRoot ? root : source_.table.RankOf(root);
  for (const FatContents::Directory& each : contents.directories) {
    const uint64_t bytes = uint64_t{each.entries} * fat::kEntrySize;
    // The root needs no clusters when the target keeps it in a fixed area of its own. Zero
    // clusters also tell NewFirstCluster that it has no first one.
    const bool lies_apart = each.first == root_chain && !target_.IsFat32();
    const uint32_t clusters = lies_apart ? 0 : DivideUp(bytes, target_.ClusterBytes());
    directories_.push_back({.first = each.first, .entries = each.entries, .clusters = clusters});
  }
  std::ranges::sort(directories_, {}, &Directory::first);
}

// Clusters that are bad or hold staying data are claimed first; directories and then the remaining
// units take the lowest free ones. `next` never goes back, so what is handed out ascends: with 0
// and 2 taken, it gives 1, 3, 4.
void FatPlacement::Assign(bool in_place) {
  taken_.Init(target_.layout.cluster_count);
  if (in_place) {
    FindBadClusters();
    FindStaying();
  }
  uint64_t next = 0;
  const auto take = [&] {
    while (taken_.Contains(next)) ++next;
    if (next == taken_.count()) throw BadBlocks(Here());
    taken_.Set(next);
    return static_cast<uint32_t>(next);
  };
  for (Directory& directory : directories_) {
    directory.place = directory_clusters_.size();
    for (uint32_t i = 0; i < directory.clusters; ++i) directory_clusters_.push_back(take());
  }
  clusters_.resize(units_.size());
  for (size_t i = 0; i < units_.size(); ++i) {
    if (!stays(i)) clusters_[i] = take();
  }
}

// Bad clusters of the source are bad in the target, too.
void FatPlacement::FindBadClusters() {
  const std::vector<uint32_t>& links = source_.table.links();
  const uint64_t data = TargetStart() + target_.layout.DataStart();
  const uint32_t size = target_.layout.cluster_size;
  for (uint32_t rank = 0; rank < links.size(); ++rank) {
    if (links[rank] != FatTable::kBad) continue;
    const uint64_t from = SourceStart() + source_.SectorOf(source_.table.ClusterOf(rank));
    const uint64_t to = from + source_.layout.cluster_size;
    if (from < data && to > TargetStart()) throw BadBlocks(Here());  // tables cannot go around it
    // What is left here and ends by `data` lies wholly before the target.
    if (to <= data) continue;
    // A target cluster that is touched only in part is bad as well. With data from sector 1000 and
    // clusters of 8, bad sectors 1004 to 1011 spoil clusters 0 and 1. What lies behind the
    // target's last cluster is cut off.
    const uint64_t end = std::min(DivideUp(to - data, size), taken_.count());
    for (uint64_t cluster = from > data ? (from - data) / size : 0; cluster < end; ++cluster) {
      // Several bad source clusters may fall into one larger target cluster, which is listed once.
      if (taken_.Test(cluster)) continue;
      taken_.Set(cluster);
      bad_.push_back(static_cast<uint32_t>(cluster));
    }
  }
}

void FatPlacement::FindStaying() {
  stays_.Init(units_.size());
  clusters_.resize(units_.size());
  const uint64_t data = TargetStart() + target_.layout.DataStart();
  const uint32_t size = target_.layout.cluster_size;
  for (size_t i = 0; i < units_.size(); ++i) {
    const uint64_t sector = SourceStart() + SourceSectorOf(units_[i]);
    // Data can stay only where a target cluster begins: with data from sector 1000 and clusters of
    // 8, a unit at 1016 stays as cluster 2, while one at 1020 has to move.
    if (sector < data || (sector - data) % size != 0) continue;
    const uint64_t cluster = (sector - data) / size;
    if (cluster >= taken_.count() || taken_.Test(cluster) || !LiesInOnePiece(units_[i])) continue;
    taken_.Set(cluster);
    stays_.Set(i);
    clusters_[i] = static_cast<uint32_t>(cluster);
  }
}

std::vector<uint32_t> FatPlacement::RanksOf(uint32_t unit) const {
  std::vector<uint32_t> ranks = {unit / units_per_cluster_};
  while (ranks.size() < merged_clusters_) {
    // A link holds the next rank plus kFirstLink; smaller values name no successor. A chain that
    // ends early gives fewer ranks than merged_clusters_.
    const uint32_t link = source_.table.links()[ranks.back()];
    if (link < FatTable::kFirstLink) break;
    ranks.push_back(link - FatTable::kFirstLink);
  }
  return ranks;
}

bool FatPlacement::LiesInOnePiece(uint32_t unit) const {
  if (merged_clusters_ == 1) return true;
  const std::vector<uint32_t> ranks = RanksOf(unit);
  const uint64_t first = source_.table.ClusterOf(ranks[0]);
  // Clusters 10, 11, 12 pass; 10, 11, 13 do not, though their ranks may follow each other.
  for (size_t i = 1; i < ranks.size(); ++i) {
    if (source_.table.ClusterOf(ranks[i]) != first + i) return false;
  }
  return true;
}

uint64_t FatPlacement::SourceSectorOf(uint32_t unit) const {
  const uint32_t unit_sectors = source_.layout.cluster_size / units_per_cluster_;
  return source_.SectorOf(source_.table.ClusterOf(unit / units_per_cluster_)) +
         unit % units_per_cluster_ * unit_sectors;
}

// Ranks skip unused clusters, so successive units may still have a gap between them. If ranks 4
// and 5 are clusters 10 and 12, the test of cluster 11 ends the run.
size_t FatPlacement::EndOfSourceRun(size_t from, size_t limit) const {
  const uint32_t first_rank = units_[from] / units_per_cluster_;
  const uint64_t first = source_.table.ClusterOf(first_rank);
  const Bitmap& used = source_.table.used_clusters();
  size_t to = from + 1;
  while (to < limit && units_[to] == units_[to - 1] + 1 &&
         used.Test(first + units_[to] / units_per_cluster_ - first_rank)) {
    ++to;
  }
  return to;
}

size_t FatPlacement::IndexOf(uint32_t unit) const {
  const auto found = std::ranges::lower_bound(units_, unit);
  return found != units_.end() && *found == unit ? found - units_.begin() : kNothing;
}

uint32_t FatPlacement::NewFirstCluster(uint32_t source_cluster) const {
  // kFixedRoot stands for a root outside the clusters and matches the directory listed under that
  // value. An unused or impossible cluster number gets kNoCluster.
  uint32_t rank = FatVolume::kFixedRoot;
  if (source_cluster < source_.layout.cluster_count &&
      source_.table.used_clusters().Test(source_cluster)) {
    rank = source_.table.RankOf(source_cluster);
  } else if (source_cluster != FatVolume::kFixedRoot) {
    return FatVolume::kNoCluster;
  }
  const auto directory = std::ranges::lower_bound(directories_, rank, {}, &Directory::first);
  if (directory != directories_.end() && directory->first == rank && directory->clusters != 0) {
    return directory_clusters_[directory->place];
  }
  if (rank == FatVolume::kFixedRoot) return FatVolume::kNoCluster;
  const size_t index = IndexOf(rank * units_per_cluster_);
  return index == kNothing ? FatVolume::kNoCluster : clusters_[index];
}

// Inside a split cluster the next unit is the next number; behind its last part the chain is
// followed. With 4 units per cluster, 5 leads to 6, and 7 leads to 36 if rank 1 links to rank 9.
// Joined clusters follow as many links as one target cluster takes.
uint32_t FatPlacement::NextUnit(uint32_t unit) const {
  if ((unit + 1) % units_per_cluster_ != 0) return unit + 1;
  uint32_t rank = unit / units_per_cluster_;
  for (uint32_t i = 0; i < merged_clusters_; ++i) {
    const uint32_t link = source_.table.links()[rank];
    if (link < FatTable::kFirstLink) return FatVolume::kNoCluster;
    rank = link - FatTable::kFirstLink;
  }
  return rank * units_per_cluster_;
}

void FatPlacement::FillTable(FatTable& table) const {
  table.Create(taken_);
  for (const uint32_t cluster : bad_) table.MarkBad(cluster);
  for (const Directory& directory : directories_) {
    for (uint32_t i = 1; i < directory.clusters; ++i) {
      const uint32_t* place = &directory_clusters_[directory.place + i];
      table.Link(place[-1], place[0]);
    }
  }
  for (size_t i = 0; i < units_.size(); ++i) {
    const uint32_t next = NextUnit(units_[i]);
    if (next == FatVolume::kNoCluster) continue;
    // Chains often run straight on, so the neighbour is tried before a search.
    const bool follows = i + 1 < units_.size() && units_[i + 1] == next;
    const size_t index = follows ? i + 1 : IndexOf(next);
    // A next unit without a place lies behind the file's data, so the chain stops here.
    if (index != kNothing) table.Link(clusters_[i], clusters_[index]);
  }
}

// Needs no Assign, only the lists of the constructor. On a tie the smallest remainder wins, and
// without data the answer is 0.
uint32_t FatPlacement::MostCommonRemainder() const {
  const uint32_t size = target_.layout.cluster_size;
  std::vector<uint64_t> counts(size);
  for (const uint32_t unit : units_) {
    if (LiesInOnePiece(unit)) ++counts[(SourceStart() + SourceSectorOf(unit)) % size];
  }
  return static_cast<uint32_t>(std::ranges::max_element(counts) - counts.begin());
}

}  // namespace resizer
