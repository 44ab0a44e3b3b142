/*
 * Decides which earlier points and partitions a new point relates to. CollectPreviousPartitions
 * narrows the points by type, sorts them by second identifier, marks those that deduplicate, which
 * relies on that order, and gathers their partitions by the place of their chunk index.
 * FindBestMatch scans that result from the back, so its order settles ties. FindBasePointInTime
 * works on the image list alone and gives AnnouncePointInTime the point to name as base.
 */
#include "image_engine/previous/previous_points.h"

#include <algorithm>
#include <tuple>

#include "fs_processors/errors.h"

namespace resizer {

namespace {

// Points of types 1 and 4 build on the first one or on another such point, whatever lies between.
constexpr uint32_t kOnFirst = 1;
constexpr uint32_t kOnRow = 4;

bool StartsRow(uint32_t type) { return type == kOnFirst || type == kOnRow; }

struct Point {
  uint32_t item;
  const PointInTime* point;
  bool deduplicates = false;
};

// The points that a new one can build on, in the image's order.
std::vector<Point> ChoosePoints(const ImageList& items, uint32_t end, uint32_t type) {
  std::vector<Point> points;
  for (uint32_t item = 0; item < end; ++item) {
    if (const auto* point = items.Get<PointInTime>(item)) points.push_back({item, point});
  }
  const auto starts_row = [](const Point& point) { return StartsRow(point.point->type); };
  // Needs at least one point; CollectPreviousPartitions ensures it by checking that item 0 is one.
  const auto second = points.begin() + 1;
  const auto first_row = std::find_if(second, points.end(), starts_row);
  // The first row decides how the image is divided; without one, the new point's own type does.
  const uint32_t effective_type = first_row == points.end() ? type : first_row->point->type;
  const auto boundary = effective_type == kOnFirst ? second : first_row;
  if (boundary == points.end()) return points;
  // Take a first point, A, B of type 4, C, D of type 4 and E. A new point of type 4 keeps the
  // first point and A. One of a type that starts no row keeps these and also D and E, the latest
  // row. Were B of type 1, A would be dropped in both cases.
  if (StartsRow(type)) {
    points.erase(boundary, points.end());
  } else {
    // base() lies one behind the point found, hence the - 1. This branch is reached only if
    // first_row exists, so the search succeeds and does not end before `boundary`.
    const auto last_row = std::find_if(points.rbegin(), points.rend(), starts_row).base() - 1;
    points.erase(boundary, last_row);
  }
  return points;
}

void MarkDeduplicating(std::vector<Point>& points, Deduplication deduplication) {
  bool is_first = true;  // of its machine
  for (size_t i = 0; i < points.size(); ++i) {
    // Compares neighbours only, so points of one machine have to stand together.
    const bool is_last = i + 1 == points.size() || points[i + 1].point->second_identifier !=
                                                       points[i].point->second_identifier;
    switch (deduplication) {
      case Deduplication::kOff:
        break;
      case Deduplication::kLastPoints:
        points[i].deduplicates = is_last;
        break;
      case Deduplication::kFirstAndLastPoints:
        points[i].deduplicates = is_first || is_last;
        break;
      case Deduplication::kAllPoints:
        points[i].deduplicates = true;
        break;
    }
    // The point after a machine's last one is the first of the next machine.
    is_first = is_last;
  }
}

}  // namespace

std::vector<PreviousPartition> CollectPreviousPartitions(const ImageList& items, uint32_t end,
                                                         uint32_t type,
                                                         Deduplication deduplication) {
  end = std::min(end, items.count());
  if (type == PointInTime::kFirst || end == 0) return {};
  if (!items.Get<PointInTime>(0)) {
    ThrowInternalError(Here(), "Internal error: first item is not a PIT");
  }
  std::vector<Point> points = ChoosePoints(items, end, type);
  // Stable, so that points of one machine stay in the image's order and "last" means the latest.
  std::ranges::stable_sort(points, {},
                           [](const Point& point) { return point.point->second_identifier; });
  MarkDeduplicating(points, deduplication);

  std::vector<PreviousPartition> partitions;
  for (const Point& point : points) {
    // A point's partitions are the items between it and the next point.
    for (uint32_t item = point.item + 1; item < end && !items.Get<PointInTime>(item); ++item) {
      const auto* partition = items.Get<PartitionItem>(item);
      if (!partition || partition->ranges[PartitionItem::kChunkDigests].length == 0) continue;
      partitions.push_back({item, partition, point.point, point.deduplicates});
    }
  }
  const auto index_place = [](const PreviousPartition& each) {
    return each.partition->ranges[PartitionItem::kChunkIndex].offset;
  };
  std::ranges::stable_sort(partitions, {}, index_place);
  // Removes only neighbouring repeats, so the sort has to come first. Of several partitions with
  // one index the first in point order stays, and its `deduplicates` is the one that counts.
  const auto repeated = std::ranges::unique(partitions, {}, index_place);
  partitions.erase(repeated.begin(), repeated.end());
  return partitions;
}

const PreviousPartition* FindBestMatch(std::span<const PreviousPartition> previous,
                                       const PartitionItem& partition,
                                       const Identifier& second_identifier) {
  const PreviousPartition* best = nullptr;
  // One more than the largest distance, 2 * 1 + 1 = 3, so that any partition with the same
  // geometry is accepted at first.
  int best_distance = 4;
  for (size_t i = previous.size(); i-- > 0;) {
    const PreviousPartition& each = previous[i];
    if (!SamePartitionGeometry(*each.partition, partition)) continue;
    const bool other_machine = each.point->second_identifier != second_identifier;
    const bool other_way =
        each.partition->descriptor.sector_by_sector != partition.descriptor.sector_by_sector;
    const int distance = 2 * other_machine + other_way;
    // Going backwards, an equal distance does not replace the find, so the one with the highest
    // index place wins.
    if (distance >= best_distance) continue;
    best = &each;
    best_distance = distance;
  }
  return best;
}

std::optional<uint32_t> FindBasePointInTime(const ImageList& items, uint32_t first,
                                            uint32_t point) {
  const auto* subject = items.Get<PointInTime>(point);
  if (!subject || !items.Get<PointInTime>(first)) {
    ThrowInternalError(Here(), "Internal error: item is not PIT");
  }
  if (first == point || subject->type == PointInTime::kFirst) return std::nullopt;
  if (subject->type == kOnFirst) return first;
  // With points at items 0, 3, 6 (type 4) and 9, a subject of type 4 at item 12 stops at 6 and
  // builds on 3. One of a type that starts no row goes on and builds on 9.
  uint32_t base = first;
  // A point directly before the subject holds nothing to build on.
  for (uint32_t item = first; item + 1 < point; ++item) {
    const auto* earlier = items.Get<PointInTime>(item);
    if (!earlier) continue;
    if (subject->type == kOnRow && StartsRow(earlier->type)) break;
    base = item;
  }
  return base;
}

void AnnouncePointInTime(ImageFileWriter& writer, const ImageList& items, uint32_t point) {
  const std::optional<uint32_t> base = FindBasePointInTime(items, 0, point);
  // FindBasePointInTime throws if `point` is not a point in time, so the pointer used next is not
  // null.
  writer.Announce(items.Get<PointInTime>(point)->identifier,
                  base ? &items.Get<PointInTime>(*base)->identifier : nullptr);
}

bool SamePartitionGeometry(const PartitionItem& a, const PartitionItem& b) {
  const auto figures = [](const PartitionItem& item) {
    const PartitionInfo& info = item.info;
    // The tuple refers to fields of `a` and `b` and copies nothing. sector_by_sector is left out,
    // which lets FindBestMatch pair partitions that differ in it and weigh that separately.
    return std::tie(info.sector_size, info.start_sector, info.sector_count, info.kind,
                    info.file_system_sectors, info.block_size, info.block_count, info.record_size,
                    info.fat.reserved_sectors, info.fat.sectors_per_fat, info.fat.fat_count,
                    info.fat.root_directory_sectors, info.volume_identifier,
                    item.descriptor.value_106);
  };
  return figures(a) == figures(b);
}

}  // namespace resizer
