#include "fs_processors/fat/fat_target_layout.h"

#include <algorithm>
#include <bit>

#include "fs_formats/fat/directory.h"
#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

constexpr uint32_t kMostReservedSectors = 0xffff;
constexpr uint32_t kMostFat16Clusters = 65518;
constexpr uint32_t kMostFat32Clusters = 0x0fffffee;
constexpr uint32_t kLeastFat32Clusters = 0x10000;  // fewer only on request
// Systems disagree on the width of the entries when there are 4085 or 4086 clusters.
constexpr uint32_t kMostFat12Clusters = 4084;
constexpr uint32_t kLeastFat16Clusters = 4087;

uint32_t MostRootSectors(uint32_t sector_size) {
  constexpr uint32_t kBytes = 0x1fffe0;  // of 65,535 entries
  return kBytes / sector_size;
}

class Planner {
 public:
  Planner(const FatTarget& target, const ResizeParameters& parameters)
      : target_(target), parameters_(parameters) {
    layout_.kind = target.kind;
    layout_.sector_size = target.sector_size;
    sectors_ = std::min<uint64_t>(target.sector_count, 0xffffffff);
  }

  fat::Layout Run();

 private:
  bool IsFat32() const { return target_.kind == FileSystemKind::kFat32; }
  uint64_t NeededClusters() const { return LeastClusters(layout_, target_.source, parameters_); }
  void SizeRootDirectory();
  void ChooseClusterSize();
  void ChooseSmallest(uint32_t largest_cluster);
  // Fits in as many clusters of this size as there is room for. The answer is whether such a file
  // system is one that systems like.
  bool Divide(uint32_t cluster_size);
  uint64_t CountFittingClusters() const;
  [[noreturn]] void ThrowImpossible(ErrorSiteId site) const {
    if (target_.source) throw ResizeImpossible(site);
    throw FormatImpossible(site);
  }

  const FatTarget& target_;
  const ResizeParameters& parameters_;
  fat::Layout layout_;
  uint64_t sectors_;
};

fat::Layout Planner::Run() {
  const PartitionInfo* source = target_.source;
  const bool takes_reserved = source && !IsFat32() && source->kind == FileSystemKind::kFat16;
  layout_.reserved_sectors = parameters_.reserved_sectors;
  if (layout_.reserved_sectors == 0) {
    layout_.reserved_sectors = IsFat32() ? 32 : takes_reserved ? source->fat.reserved_sectors : 1;
  }
  if (layout_.reserved_sectors > kMostReservedSectors) throw FormatImpossible(Here());
  layout_.fat_count = parameters_.fat_count;
  if (layout_.fat_count == 0) layout_.fat_count = source ? source->fat.fat_count : 2;
  if (layout_.fat_count > fat::kMostTables) throw FormatImpossible(Here());
  SizeRootDirectory();

  const uint32_t wanted = parameters_.cluster_size;
  if (wanted == 0) {
    ChooseClusterSize();
  } else {
    const uint32_t most =
        parameters_.allow_128_sector_clusters ? fat::kLargestCluster : fat::kLargestCluster / 2;
    if (!std::has_single_bit(wanted) || wanted > most) throw FormatImpossible(Here());
    Divide(wanted);
  }
  const uint64_t needed = NeededClusters();
  if (layout_.cluster_count < needed) ThrowImpossible(Here());
  if (parameters_.smallest_size) layout_.cluster_count = needed;
  layout_.sectors_per_fat = layout_.SectorsOfEntries();
  return layout_;
}

void Planner::SizeRootDirectory() {
  if (IsFat32()) return;
  constexpr uint32_t kUsualBytes = 16384;
  const uint32_t most = MostRootSectors(layout_.sector_size);
  const uint64_t entries = target_.source ? target_.source->record_count : 0;
  const uint64_t needed = DivideUp(entries * fat::kEntrySize, layout_.sector_size);
  const uint32_t wanted = parameters_.root_directory_sectors;
  if (wanted > most) throw FormatImpossible(Here());
  if (needed > most) throw ResizeImpossible(Here());
  if (wanted != 0 && wanted < needed && parameters_.fixed_layout) throw ResizeImpossible(Here());
  layout_.root_directory_sectors =
      std::max<uint64_t>(needed, wanted != 0 ? wanted : kUsualBytes / layout_.sector_size);
}

// The smallest size that systems like, else the largest one that fits.
void Planner::ChooseClusterSize() {
  const uint32_t largest =
      parameters_.allow_128_sector_clusters ? fat::kLargestCluster : fat::kLargestCluster / 2;
  if (parameters_.smallest_size) return ChooseSmallest(largest);
  const uint32_t wanted = parameters_.smallest_cluster_size;
  const uint32_t smallest = std::has_single_bit(wanted) && wanted <= largest ? wanted : 1;
  uint32_t best = 0;
  for (uint32_t size = largest; size > 0; size /= 2) {
    const bool is_liked = Divide(size);
    if (layout_.cluster_count < NeededClusters()) continue;
    if (best == 0 || (is_liked && size >= smallest)) best = size;
  }
  Divide(best != 0 ? best : 1);
}

// The size with which the whole file system becomes smallest.
void Planner::ChooseSmallest(uint32_t largest_cluster) {
  uint32_t best = 1;
  uint64_t least_sectors = ~uint64_t{0};
  for (uint32_t size = largest_cluster; size > 0; size /= 2) {
    Divide(size);
    const uint64_t needed = NeededClusters();
    if (layout_.cluster_count < needed) continue;
    layout_.cluster_count = needed;
    const uint64_t sectors = layout_.SectorsOfEntries() * layout_.fat_count + needed * size;
    if (sectors > least_sectors) continue;
    best = size;
    least_sectors = sectors;
  }
  Divide(best);
}

bool Planner::Divide(uint32_t cluster_size) {
  layout_.cluster_size = cluster_size;
  layout_.cluster_count = CountFittingClusters();
  const uint64_t most = IsFat32() ? kMostFat32Clusters : kMostFat16Clusters;
  const bool all_fit = layout_.cluster_count <= most;
  layout_.cluster_count = std::min(layout_.cluster_count, most);
  if (!IsFat32()) {
    const bool unclear =
        layout_.cluster_count > kMostFat12Clusters && layout_.cluster_count < kLeastFat16Clusters;
    if (unclear) layout_.cluster_count = kMostFat12Clusters;
    return all_fit;
  }
  constexpr uint32_t kManyClusters = 0x200000;  // with them the table becomes slow to read
  return all_fit &&
         (cluster_size >= 64 || (cluster_size >= 8 && layout_.cluster_count <= kManyClusters));
}

uint64_t Planner::CountFittingClusters() const {
  const uint64_t apart = uint64_t{layout_.reserved_sectors} + layout_.root_directory_sectors;
  if (apart >= sectors_) return 0;
  fat::Layout tried = layout_;
  uint64_t fit = 0;
  uint64_t too_many = (sectors_ - apart) / layout_.cluster_size + 1;
  while (too_many - fit > 1) {
    tried.cluster_count = fit + (too_many - fit) / 2;
    const uint64_t taken = apart + tried.SectorsOfEntries() * tried.fat_count +
                           tried.cluster_count * tried.cluster_size;
    (taken <= sectors_ ? fit : too_many) = tried.cluster_count;
  }
  return fit;
}

}  // namespace

fat::Layout CalculateFatLayout(const FatTarget& target, const ResizeParameters& parameters) {
  return Planner(target, parameters).Run();
}

uint64_t CountNeededClusters(const fat::Layout& layout, const PartitionInfo* source) {
  const bool fat32 = layout.kind == FileSystemKind::kFat32;
  if (!source) return fat32 ? 1 : 0;  // the root directory
  const uint64_t all = source->fat.needed_clusters[std::countr_zero(layout.cluster_size)];
  if (fat32) return all;
  const uint64_t cluster_bytes = uint64_t{layout.cluster_size} * layout.sector_size;
  const uint64_t root = DivideUp(source->record_count * fat::kEntrySize, cluster_bytes);
  return all > root ? all - root : 0;
}

uint64_t LeastClusters(const fat::Layout& layout, const PartitionInfo* source,
                       const ResizeParameters& parameters) {
  const uint64_t needed = std::max<uint64_t>(1, CountNeededClusters(layout, source));
  if (layout.kind == FileSystemKind::kFat32) {
    return parameters.allow_small_fat32 ? needed : std::max<uint64_t>(needed, kLeastFat32Clusters);
  }
  return needed > kMostFat12Clusters ? std::max<uint64_t>(needed, kLeastFat16Clusters) : needed;
}

bool AlignClusters(const FatAlignment& alignment, const FatTarget& target, uint64_t least_clusters,
                   fat::Layout& layout) {
  const bool fat32 = target.kind == FileSystemKind::kFat32;
  fat::Layout aligned = layout;
  uint32_t& slack = fat32 ? aligned.reserved_sectors : aligned.root_directory_sectors;
  slack += (alignment.remainder - static_cast<uint32_t>(layout.DataStart())) & (alignment.unit - 1);
  const uint32_t most = fat32 ? kMostReservedSectors : MostRootSectors(layout.sector_size);
  const uint64_t sectors = std::min<uint64_t>(target.sector_count, 0xffffffff);
  if (aligned.SectorCount() > sectors && aligned.cluster_count > least_clusters) {
    --aligned.cluster_count;
  }
  const bool keeps_width = aligned.EntryBits() == layout.EntryBits();
  if (slack > most || aligned.SectorCount() > sectors || !keeps_width) return false;
  layout = aligned;
  return true;
}

}  // namespace resizer
