#include "fs_processors/ntfs/resize/cluster_placement.h"

#include <algorithm>
#include <numeric>

#include "fs_processors/errors.h"

namespace resizer {

ClusterPlacement::ClusterPlacement(const ClusterDemand& demand, const ClusterRatio& ratio,
                                   const FSProcessor& source, const FSProcessor& target,
                                   bool keep_in_place)
    : ratio_(ratio),
      source_(source.info()),
      target_(target.info()),
      used_(target.info().block_count),
      placed_(demand.blocks().size()) {
  const auto& groups = demand.groups();
  PlaceGroup(demand, groups[0]);  // the boot area, at the beginning
  if (keep_in_place) KeepInPlace(demand);
  std::vector<size_t> order(placed_.size());
  std::iota(order.begin(), order.end(), size_t{0});
  const bool by_files = ratio_.target > 1;
  if (keep_in_place || by_files) {
    for (const ClusterDemand::Group& group : groups) PlaceGroup(demand, group);
  }
  // Data that moves within a drive keeps its order there, so that little stands in its own way.
  if (by_files && source.Overlaps(target)) {
    std::ranges::sort(order, {},
                      [&](size_t i) { return demand.runs()[demand.blocks()[i].first_run].source; });
  }
  for (const size_t i : order) PlaceRest(demand, i);
  for (size_t i = 0; i < left_over_.size(); ++i) {
    const ClusterBlock& block = demand.blocks()[left_blocks_[i]];
    for (uint64_t done = left_over_[i].from; done < left_over_[i].to;) {
      const BitRun gap = NextGap(left_over_[i].to - done);
      Put(demand, block, done, gap.length(), gap.from);
      done += gap.length();
    }
  }
  map_ = ClusterMap(ratio_, std::move(runs_));
}

// Takes `clusters` of a block from its cluster `skipped` on.
void ClusterPlacement::Put(const ClusterDemand& demand, const ClusterBlock& block, uint64_t skipped,
                           uint64_t clusters, uint64_t target) {
  used_.SetRange(target, target + clusters, true);
  const uint64_t unit = target * ratio_.target;
  const uint64_t sector = target_.start_sector + unit * ratio_.unit_sectors;
  for (size_t i = block.first_run; i < block.first_run + block.run_count; ++i) {
    UnitRun run = demand.runs()[i];
    if (block.run_count == 1 && block.clusters > 1) {
      run.source += skipped * ratio_.target;
      run.length = clusters * ratio_.target;
    }
    run.target += unit;
    runs_.push_back(run);
    // A cluster with gaps is written even where it lies: they must be zeros.
    const bool stays = source_.drive == target_.drive && target_.drive &&
                       run.length == clusters * ratio_.target &&
                       source_.start_sector + run.source * ratio_.unit_sectors == sector;
    if (!stays) moves_.push_back(run);
  }
}

// The target's cluster that lies where the block is now.
std::optional<uint64_t> ClusterPlacement::PresentPlace(const ClusterDemand& demand,
                                                       const ClusterBlock& block) const {
  const uint64_t cluster_sectors = uint64_t{ratio_.target} * ratio_.unit_sectors;
  std::optional<uint64_t> place;
  for (size_t i = block.first_run; i < block.first_run + block.run_count; ++i) {
    const UnitRun& run = demand.runs()[i];
    const uint64_t sector = source_.start_sector + run.source * ratio_.unit_sectors;
    const uint64_t before = target_.start_sector + run.target * ratio_.unit_sectors;
    // The block's first clusters may lie in front of the target.
    const int64_t distance = static_cast<int64_t>(sector - before);
    if (distance % static_cast<int64_t>(cluster_sectors) != 0) return std::nullopt;
    const uint64_t cluster = distance / static_cast<int64_t>(cluster_sectors);
    if (place && *place != cluster) return std::nullopt;
    place = cluster;
  }
  return place;
}

void ClusterPlacement::KeepGroup(const ClusterDemand& demand, const ClusterDemand::Group& group) {
  std::optional<uint64_t> next;
  std::optional<uint64_t> first;
  for (size_t i = group.first; i < group.end; ++i) {
    const std::optional<uint64_t> place = PresentPlace(demand, demand.blocks()[i]);
    if (!place || (next && *place != *next)) return;
    if (!first) first = place;
    next = *place + demand.blocks()[i].clusters;
  }
  if (!first || *first > used_.count() || *next > used_.count() || *next < *first ||
      used_.CountSetBits(*first, *next) != 0) {
    return;
  }
  uint64_t place = *first;
  for (size_t i = group.first; i < group.end; ++i) {
    Put(demand, demand.blocks()[i], 0, demand.blocks()[i].clusters, place);
    place += demand.blocks()[i].clusters;
    placed_[i] = true;
  }
}

void ClusterPlacement::KeepInPlace(const ClusterDemand& demand) {
  std::vector<bool> in_group(placed_.size());
  for (const ClusterDemand::Group& group : demand.groups()) {
    std::fill(in_group.begin() + group.first, in_group.begin() + group.end, true);
    if (group.first < group.end && !placed_[group.first]) KeepGroup(demand, group);
  }
  for (size_t i = 0; i < placed_.size(); ++i) {
    if (in_group[i]) continue;
    const ClusterBlock& block = demand.blocks()[i];
    const std::optional<uint64_t> place = PresentPlace(demand, block);
    if (!place) continue;
    placed_[i] = true;
    // What lies outside the target or where something else is already has to move.
    const auto leave = [&](uint64_t from, uint64_t to) {
      if (from >= to) return;
      left_over_.push_back({from, to});
      left_blocks_.push_back(i);
    };
    const auto begin = static_cast<int64_t>(*place);
    const uint64_t outside =
        begin < 0 ? std::min(block.clusters, static_cast<uint64_t>(-begin)) : 0;
    leave(0, outside);
    for (uint64_t done = outside; done < block.clusters;) {
      const uint64_t cluster = *place + done;
      const uint64_t end = std::min(*place + block.clusters, used_.count());
      if (cluster >= end) {
        leave(done, block.clusters);
        break;
      }
      BitRun taken = used_.FindSetRun(cluster, end);
      if (taken.length() == 0) taken = {end, end};
      if (taken.from > cluster) Put(demand, block, done, taken.from - cluster, cluster);
      leave(taken.from - *place, taken.to - *place);
      done = taken.to - *place;
    }
  }
}

// The first gap of free clusters that is long enough; empty when there is none.
BitRun ClusterPlacement::FindGap(uint64_t clusters) const {
  for (uint64_t position = first_free_; position < used_.count();) {
    BitRun taken = used_.FindSetRun(position);
    if (taken.length() == 0) taken = {used_.count(), used_.count()};
    if (taken.from - position >= clusters) return {position, position + clusters};
    position = taken.to;
  }
  return {};
}

// The next free clusters, at most so many.
BitRun ClusterPlacement::NextGap(uint64_t most) {
  while (first_free_ < used_.count()) {
    BitRun taken = used_.FindSetRun(first_free_);
    if (taken.length() == 0) taken = {used_.count(), used_.count()};
    if (taken.from > first_free_) {
      const BitRun gap{first_free_, std::min(taken.from, first_free_ + most)};
      first_free_ = gap.to;
      return gap;
    }
    first_free_ = taken.to;
  }
  throw FullCopyingRequired(Here());
}

void ClusterPlacement::PlaceGroup(const ClusterDemand& demand, const ClusterDemand::Group& group) {
  uint64_t clusters = 0;
  for (size_t i = group.first; i < group.end; ++i) clusters += demand.blocks()[i].clusters;
  if (clusters == 0 || placed_[group.first]) return;
  const BitRun gap = FindGap(clusters);
  if (gap.length() == 0) throw FullCopyingRequired(Here());
  uint64_t place = gap.from;
  for (size_t i = group.first; i < group.end; ++i) {
    Put(demand, demand.blocks()[i], 0, demand.blocks()[i].clusters, place);
    place += demand.blocks()[i].clusters;
    placed_[i] = true;
  }
}

void ClusterPlacement::PlaceRest(const ClusterDemand& demand, size_t i) {
  if (placed_[i]) return;
  placed_[i] = true;
  const ClusterBlock& block = demand.blocks()[i];
  for (uint64_t done = 0; done < block.clusters;) {
    const BitRun gap = NextGap(block.clusters - done);
    Put(demand, block, done, gap.length(), gap.from);
    done += gap.length();
  }
}

ntfs::RunList ClusterPlacement::Allocate(uint64_t clusters) {
  ntfs::RunList runs;
  if (clusters == 0) return runs;
  const BitRun gap = FindGap(clusters);
  if (gap.length() > 0) {
    used_.SetRange(gap.from, gap.to, true);
    runs.Append(gap.from, gap.length());
    return runs;
  }
  while (runs.end_vcn() < clusters) {
    const BitRun part = NextGap(clusters - runs.end_vcn());
    used_.SetRange(part.from, part.to, true);
    runs.Append(part.from, part.length());
  }
  return runs;
}

void ClusterPlacement::Release(const ntfs::RunList& runs) {
  for (const ntfs::Run& run : runs.runs()) {
    if (run.is_hole()) continue;
    used_.SetRange(run.lcn, run.lcn + run.length, false);
    first_free_ = std::min(first_free_, run.lcn);
  }
}

}  // namespace resizer
