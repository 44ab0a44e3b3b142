/*
 * Translates places in the source into places in the target. The constructor sorts the runs by
 * source, Find looks a unit up among them by binary search, and Convert calls Find for run after
 * run of an attribute to build its run list in target clusters.
 */
#include "fs_processors/ntfs/resize/cluster_map.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

ClusterRatio::ClusterRatio(uint32_t source_cluster, uint32_t target_cluster)
    : unit_sectors(std::min(source_cluster, target_cluster)),
      source(source_cluster / unit_sectors),
      target(target_cluster / unit_sectors) {}

ClusterMap::ClusterMap(const ClusterRatio& ratio, std::vector<UnitRun> runs)
    : ratio_(ratio), runs_(std::move(runs)) {
  std::ranges::sort(runs_, {}, &UnitRun::source);
}

std::optional<UnitRun> ClusterMap::Find(uint64_t source) const {
  // The run before the first one that begins behind `source` is the only one that can hold it.
  const auto next = std::ranges::upper_bound(runs_, source, {}, &UnitRun::source);
  if (next == runs_.begin()) return std::nullopt;
  const UnitRun& run = *std::prev(next);
  const uint64_t skipped = source - run.source;
  if (skipped >= run.length) return std::nullopt;
  return UnitRun{source, run.target + skipped, run.length - skipped};
}

ntfs::RunList ClusterMap::Convert(const ntfs::RunList& runs) const {
  const uint32_t size = ratio_.target;
  ntfs::RunList converted(runs.first_vcn() * ratio_.source / size);
  const auto fill_to = [&](uint64_t vcn) {
    if (vcn > converted.end_vcn()) converted.Append(ntfs::kHole, vcn - converted.end_vcn());
  };
  for (const ntfs::Run& run : runs.runs()) {
    if (run.is_hole()) continue;
    uint64_t vcn = run.vcn * ratio_.source;  // in units
    const uint64_t end = run.end() * ratio_.source;
    for (uint64_t source = run.lcn * ratio_.source; vcn < end;) {
      const std::optional<UnitRun> found = Find(source);
      if (!found) ThrowInternalError(Here(), "Internal error: free block in a run list");
      const uint64_t length = std::min(found->length, end - vcn);
      // A target cluster that an earlier run began holds these units too.
      const uint64_t first = std::max(vcn / size, converted.end_vcn());
      const uint64_t last = (vcn + length - 1) / size;
      fill_to(first);
      // Only target clusters that `converted` lacks are appended. With 4 units each, units 2 to 9
      // that go to 42 and on have first 1 and last 2 when cluster 0 is already there, so two
      // clusters from 42 / 4 + 1 = 11 are appended.
      if (first <= last) {
        converted.Append(found->target / size + (first - vcn / size), last - first + 1);
      }
      vcn += length;
      source += length;
    }
  }
  fill_to(DivideUp(runs.end_vcn() * ratio_.source, size));
  return converted;
}

}  // namespace resizer
