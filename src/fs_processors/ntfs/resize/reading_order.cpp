/*
 * Works out, in the constructor, the order in which blocks are read and the target clusters that
 * come free meanwhile. FindParts maps the blocks' runs to target clusters; FindPlaces divides the
 * target into places and counts the unread parts in each. Read lowers these counts, Release turns
 * an emptied place into free clusters, and ClearPlace picks what to read when `room_` is used up.
 */
#include "fs_processors/ntfs/resize/reading_order.h"

#include <algorithm>
#include <tuple>

#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

ReadingOrder::ReadingOrder(const ClusterDemand& demand, const PartitionInfo& source,
                           const PartitionInfo& target, const std::vector<bool>& placed,
                           const Bitmap& used)
    : demand_(demand),
      source_(source),
      target_(target),
      placed_(placed),
      used_(used),
      is_read_(placed.size()) {
  FindParts();
  FindPlaces();
  // One call of ClearPlace may do no more than drop an outdated entry, hence the loop. It may also
  // read this very block, which ends the wait.
  for (const Part& part : parts_) {
    while (room_ <= 0 && !is_read_[part.block]) ClearPlace();
    Read(part.block);
  }
  for (size_t i = 0; i < is_read_.size(); ++i) Read(i);  // what lies outside the target
}

template <typename Visitor>
void ReadingOrder::ForEachPart(size_t i, Visitor visit) const {
  const ClusterRatio& ratio = demand_.ratio();
  const uint64_t cluster_sectors = uint64_t{ratio.target} * ratio.unit_sectors;
  const uint64_t target_end = target_.start_sector + target_.block_count * cluster_sectors;
  const auto within_target = [&](uint64_t sector) {
    return std::clamp(sector, target_.start_sector, target_end) - target_.start_sector;
  };
  const ClusterBlock& block = demand_.blocks()[i];
  for (size_t k = block.first_run; k < block.first_run + block.run_count; ++k) {
    const UnitRun& run = demand_.runs()[k];
    if (demand_.IsFurther(run.source)) continue;
    const uint64_t sector = source_.start_sector + run.source * ratio.unit_sectors;
    // Clusters touched in part count as well: with 8 sectors per cluster, sectors 6 to 18 of the
    // target give clusters 0 to 3, end excluded. A run outside the target is clamped to nothing.
    const uint64_t first = within_target(sector);
    const uint64_t end = within_target(sector + run.length * ratio.unit_sectors);
    if (first < end) visit(BitRun{first / cluster_sectors, DivideUp(end, cluster_sectors)});
  }
}

template <typename Visitor>
void ReadingOrder::ForEachPlace(const BitRun& clusters, Visitor visit) {
  // Finds the exact start because FindPlaces cuts at the start of each part. The last place, at
  // the target's end, stops the loop.
  auto place = std::ranges::lower_bound(places_, clusters.from, {}, &Place::first);
  for (; place->first < clusters.to; ++place) visit(*place);
}

void ReadingOrder::FindParts() {
  for (size_t i = 0; i < demand_.blocks().size(); ++i) {
    ForEachPart(i, [&](const BitRun& clusters) { parts_.push_back({clusters, i}); });
  }
  std::ranges::sort(parts_, {}, [](const Part& part) {
    return std::tuple(part.clusters.from, part.clusters.to, part.block);
  });
}

// Only in its first and its last cluster a part may have others beside it.
void ReadingOrder::FindPlaces() {
  places_.push_back({0});
  // Parts 0-3 and 2-6, ends excluded, in a target of 8 clusters give places at 0, 1, 2, 3, 5, 6
  // and 8. Two parts are left at 2, none at 6, which is released at once.
  const auto cut_at = [&](uint64_t cluster) {
    if (cluster > places_.back().first) places_.push_back({cluster});
  };
  for (const Part& part : parts_) {
    cut_at(part.clusters.from);
    cut_at(part.clusters.from + 1);
    cut_at(part.clusters.to - 1);
    cut_at(part.clusters.to);
  }
  cut_at(target_.block_count);
  for (const Part& part : parts_) {
    ForEachPlace(part.clusters, [](Place& place) { ++place.left; });
  }
  for (size_t i = 0; i + 1 < places_.size(); ++i) {
    if (places_[i].left == 0) Release(places_[i]);
  }
}

void ReadingOrder::Read(size_t block) {
  if (is_read_[block]) return;
  is_read_[block] = true;
  blocks_.push_back(block);
  if (!placed_[block]) room_ -= demand_.blocks()[block].clusters;
  ForEachPart(block, [&](const BitRun& clusters) {
    ForEachPlace(clusters, [&](Place& place) {
      if (--place.left == 0) {
        Release(place);
      } else if (!by_left_.empty()) {
        List(place);
      }
    });
  });
  // Further clusters follow the data that they expand.
  const size_t next = block + 1;
  if (next == is_read_.size()) return;
  if (demand_.IsFurther(demand_.runs()[demand_.blocks()[next].first_run].source)) Read(next);
}

// `place` must be an element of `places_` other than the last, since its end is read from the next
// one. If it spans 10 to 20 and 13 to 15 are used, 10-13 and 15-20 become free and `room_` grows
// by 8.
void ReadingOrder::Release(const Place& place) {
  const uint64_t end = (&place + 1)->first;
  for (uint64_t position = place.first; position < end;) {
    const BitRun taken = used_.FindSetRun(position, end);
    if (taken.from > position) clusters_.push_back({position, taken.from});
    room_ += taken.from - position;
    position = taken.to;
  }
}

// Reads all that lies where the least is left.
void ReadingOrder::ClearPlace() {
  // Read lists nothing while the queue is empty, so it is filled here at the first need and again
  // after it has run out.
  if (by_left_.empty()) {
    for (const Place& place : places_) {
      if (place.left > 0) List(place);
    }
    // Something must be, unless the device now tells of clusters that two files share.
    if (by_left_.empty()) throw CorruptRunList(Here());
  }
  const auto [left, number] = by_left_.top();
  by_left_.pop();
  const Place& place = places_[number];
  // Outdated: more has been read there since, and a lower count was listed or the place is free.
  if (left != place.left) return;
  auto part = std::ranges::upper_bound(parts_, place.first, {},
                                       [](const Part& each) { return each.clusters.to; });
  for (; part != parts_.end() && part->clusters.from <= place.first; ++part) Read(part->block);
}

}  // namespace resizer
