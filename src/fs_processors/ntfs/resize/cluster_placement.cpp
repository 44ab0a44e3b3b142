/*
 * Settles in its constructor which target clusters each block of a demand gets, and marks them in
 * a bitmap of used clusters. Where gaps could tear groups apart, these get their places reserved
 * before blocks are spread over what is left. Put records the outcome: runs for the map and, among
 * them, the moves, in the order in which they were put. Allocate and Release work on the same
 * bitmap, and serve the constructor as well as callers who need further clusters afterwards.
 */
#include "fs_processors/ntfs/resize/cluster_placement.h"

#include <algorithm>
#include <numeric>

#include "fs_processors/errors.h"
#include "fs_processors/ntfs/resize/reading_order.h"

namespace resizer {

ClusterPlacement::ClusterPlacement(const ClusterDemand& demand, const FSProcessor& source,
                                   const FSProcessor& target, Way way, uint64_t together)
    : demand_(demand),
      ratio_(demand.ratio()),
      source_(source.info()),
      target_(target.info()),
      used_(target.info().block_count),
      placed_(demand.blocks().size()) {
  // Must come first: while nothing is used, the first gap found begins at cluster 0.
  PlaceGroup(demand_.groups()[0]);  // the boot area, at the beginning
  if (way == Way::kKeepInPlace) KeepInPlace();
  const bool by_files = ratio_.target > 1;
  // Blocks put in order, one behind the other, keep groups together by themselves; gaps or another
  // order need the places reserved. PlaceGroup passes over groups that have theirs already.
  if (way != Way::kInOrder || by_files) {
    for (const ClusterDemand::Group& group : demand_.groups()) PlaceGroup(group);
  }
  std::vector<size_t> order(placed_.size());
  std::iota(order.begin(), order.end(), size_t{0});
  ntfs::RunList left_free;
  if (way == Way::kWhereRead) {
    // Kept out of the way while the blocks are placed, and released after them.
    left_free = Allocate(together);
    const ReadingOrder reading(demand, source_, target_, placed_, used_);
    order = reading.blocks();
    read_.assign(reading.clusters().rbegin(), reading.clusters().rend());
  } else if (by_files && source.Overlaps(target)) {
    // Data that moves within a drive keeps its order there, so that little stands in its own way.
    const std::vector<uint64_t> sources = LowestSources();
    std::ranges::stable_sort(order, {}, [&](size_t i) { return sources[i]; });
  }
  for (const size_t i : order) {
    const Part whole{i, 0, demand_.blocks()[i].clusters};
    // Looked up before `placed_`, which is true for groups as well: their clusters are only
    // reserved, and the runs still have to be recorded. Blocks that KeepBlock dealt with are
    // skipped.
    if (const auto found = group_places_.find(i); found != group_places_.end()) {
      Put(whole, found->second);
    } else if (!placed_[i]) {
      PlaceInGaps(whole);
    }
  }
  read_.clear();
  Release(left_free);
  for (const Part& part : left_over_) PlaceInGaps(part);
  map_ = ClusterMap(ratio_, std::move(runs_));
}

// Of each block. Further clusters follow the data that they expand.
std::vector<uint64_t> ClusterPlacement::LowestSources() const {
  std::vector<uint64_t> sources;
  for (const ClusterBlock& block : demand_.blocks()) {
    const auto first = demand_.runs().begin() + block.first_run;
    const uint64_t lowest =
        std::ranges::min_element(first, first + block.run_count, {}, &UnitRun::source)->source;
    // With the value of the block before, the stable sort leaves the two in their order, one
    // behind the other. So a further block cannot be the first.
    sources.push_back(demand_.IsFurther(lowest) ? sources.back() : lowest);
  }
  return sources;
}

void ClusterPlacement::Put(const Part& part, uint64_t target) {
  const ClusterBlock& block = demand_.blocks()[part.block];
  const uint64_t clusters = part.to - part.from;
  used_.SetRange(target, target + clusters, true);
  const uint64_t unit = target * ratio_.target;
  const uint64_t sector = target_.start_sector + unit * ratio_.unit_sectors;
  for (size_t i = block.first_run; i < block.first_run + block.run_count; ++i) {
    UnitRun run = demand_.runs()[i];
    // With 4 units to a cluster, clusters 2 to 4 of a block are the part [2, 5): its source begins
    // 8 units further on, and 12 units are copied.
    if (block.clusters > 1) {  // one run that fills them
      run.source += part.from * ratio_.target;
      run.length = clusters * ratio_.target;
    }
    run.target += unit;
    runs_.push_back(run);
    // A cluster with gaps is written even where it lies: they must be zeros.
    const bool stays = source_.drive == target_.drive && run.length == clusters * ratio_.target &&
                       source_.start_sector + run.source * ratio_.unit_sectors == sector;
    if (!stays && !demand_.IsFurther(run.source)) moves_.push_back(run);
  }
}

void ClusterPlacement::PutGroup(const ClusterDemand::Group& group, uint64_t target) {
  for (size_t i = group.first; i < group.end; ++i) {
    const uint64_t clusters = demand_.blocks()[i].clusters;
    used_.SetRange(target, target + clusters, true);
    // Only noted here. The constructor calls Put at the block's turn, so that the moves come in
    // that order.
    group_places_[i] = target;
    placed_[i] = true;
    target += clusters;
  }
}

// The target's cluster that lies where the block is now.
std::optional<uint64_t> ClusterPlacement::PresentPlace(const ClusterBlock& block) const {
  const uint64_t cluster_sectors = uint64_t{ratio_.target} * ratio_.unit_sectors;
  std::optional<uint64_t> place;
  for (size_t i = block.first_run; i < block.first_run + block.run_count; ++i) {
    const UnitRun& run = demand_.runs()[i];
    if (demand_.IsFurther(run.source)) continue;
    const uint64_t sector = source_.start_sector + run.source * ratio_.unit_sectors;
    const uint64_t before = target_.start_sector + run.target * ratio_.unit_sectors;
    // The block's first clusters may lie in front of the target.
    const int64_t distance = static_cast<int64_t>(sector - before);
    if (distance % static_cast<int64_t>(cluster_sectors) != 0) return std::nullopt;
    // Divided as signed numbers: 2048 sectors in front of the target, with clusters of 8, give
    // -256, which is returned wrapped round as a huge unsigned value. KeepGroup and KeepBlock both
    // reckon with that.
    const uint64_t cluster = distance / static_cast<int64_t>(cluster_sectors);
    if (place && *place != cluster) return std::nullopt;
    place = cluster;
  }
  return place;
}

void ClusterPlacement::KeepInPlace() {
  std::vector<bool> in_group(placed_.size());
  for (const ClusterDemand::Group& group : demand_.groups()) {
    std::fill(in_group.begin() + group.first, in_group.begin() + group.end, true);
    // Groups go before single blocks, which could otherwise take the clusters that a group needs.
    // One that cannot stay is left to PlaceGroup.
    if (group.first < group.end && !placed_[group.first]) KeepGroup(group);
  }
  for (size_t i = 0; i < placed_.size(); ++i) {
    if (!in_group[i]) KeepBlock(i);
  }
}

// As a whole or not at all.
void ClusterPlacement::KeepGroup(const ClusterDemand::Group& group) {
  const std::optional<uint64_t> first = PresentPlace(demand_.blocks()[group.first]);
  if (!first || *first >= used_.count()) return;
  uint64_t next = *first;
  for (size_t i = group.first; i < group.end; ++i) {
    // A block without a present place differs from any number, and so gives up the group too.
    if (PresentPlace(demand_.blocks()[i]) != next) return;
    next += demand_.blocks()[i].clusters;
  }
  if (next <= used_.count() && used_.CountSetBits(*first, next) == 0) PutGroup(group, *first);
}

// What lies outside the target, or where something else is already, has to move.
void ClusterPlacement::KeepBlock(size_t i) {
  const uint64_t clusters = demand_.blocks()[i].clusters;
  const std::optional<uint64_t> place = PresentPlace(demand_.blocks()[i]);
  if (!place) return;
  // Set even if only some clusters stay: the others go to `left_over_`, and the constructor must
  // not place the block again.
  placed_[i] = true;
  const auto leave = [&](uint64_t from, uint64_t to) {
    if (from < to) left_over_.push_back({i, from, to});
  };
  const bool begins_before = static_cast<int64_t>(*place) < 0;
  uint64_t done = begins_before ? std::min(clusters, -*place) : 0;
  leave(0, done);
  // The sum wraps back for a place in front: -3 with 10 clusters ends at 7, and `done` begins at
  // 3.
  const uint64_t last = std::min(*place + clusters, used_.count());  // in the target
  while (done < clusters && *place + done < last) {
    const uint64_t cluster = *place + done;
    // A block of 10 at place 100, with 104 and 105 taken, puts [0, 4), leaves [4, 6) over, and
    // puts [6, 10) in the next round.
    const BitRun taken = used_.FindSetRun(cluster, last);
    const uint64_t free = taken.from - cluster;
    if (free > 0) Put({i, done, done + free}, cluster);
    leave(done + free, done + free + taken.length());
    done += free + taken.length();
  }
  leave(done, clusters);
}

// The first gap of free clusters that is long enough; empty when there is none.
BitRun ClusterPlacement::FindGap(uint64_t clusters) const {
  for (uint64_t position = first_free_; position < used_.count();) {
    const BitRun taken = used_.FindSetRun(position);
    if (taken.from - position >= clusters) return {position, position + clusters};
    position = taken.to;
  }
  return {};
}

// The next free clusters, at most so many.
BitRun ClusterPlacement::NextGap(uint64_t most) {
  if (!read_.empty()) {
    BitRun& next = read_.back();
    const BitRun gap{next.from, std::min(next.to, next.from + most)};
    next.from = gap.to;
    if (next.length() == 0) read_.pop_back();
    return gap;
  }
  while (first_free_ < used_.count()) {
    const BitRun taken = used_.FindSetRun(first_free_, first_free_ + most);
    if (taken.from > first_free_) {
      const BitRun gap{first_free_, taken.from};
      // Right only because the callers mark the gap as used at once; NextGap itself does not.
      first_free_ = gap.to;
      return gap;
    }
    first_free_ = taken.to;
  }
  throw FullCopyingRequired(Here());
}

void ClusterPlacement::PlaceGroup(const ClusterDemand::Group& group) {
  uint64_t clusters = 0;
  for (size_t i = group.first; i < group.end; ++i) clusters += demand_.blocks()[i].clusters;
  // An empty group is sorted out first, as its `first` need not be the number of a block.
  if (clusters == 0 || placed_[group.first]) return;
  const BitRun gap = FindGap(clusters);
  if (gap.length() == 0) throw FullCopyingRequired(Here());
  PutGroup(group, gap.from);
}

void ClusterPlacement::PlaceInGaps(const Part& part) {
  for (uint64_t done = part.from; done < part.to;) {
    const BitRun gap = NextGap(part.to - done);
    Put({part.block, done, done + gap.length()}, gap.from);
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
    // Keeps the rule that nothing is free before `first_free_`; searches would miss these clusters
    // otherwise.
    first_free_ = std::min(first_free_, run.lcn);
  }
}

}  // namespace resizer
