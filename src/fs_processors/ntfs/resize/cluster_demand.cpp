#include "fs_processors/ntfs/resize/cluster_demand.h"

#include <algorithm>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/upcase.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/needed_clusters.h"
#include "fs_processors/ntfs/resize/whole_attribute.h"
#include "kernel/rounding.h"

namespace resizer {

using ntfs::AttributeType;
namespace system_record = ntfs::system_record;

namespace {

// Each has its clusters together.
constexpr uint64_t kGroupedFiles[] = {system_record::kBoot, system_record::kMft,
                                      system_record::kMirror};

// Clusters that are compressed together.
constexpr uint64_t kLargestUnit = 128;

}  // namespace

bool IsRemade(uint64_t record, const ntfs::Attribute& attribute) {
  const bool is_data = attribute.type() == AttributeType::kData;
  switch (record) {
    case system_record::kMft:
      return attribute.type() == AttributeType::kBitmap && attribute.unnamed();
    case system_record::kLogFile:
    case system_record::kBitmap:
      return is_data && attribute.unnamed();
    case system_record::kBadClusters:
      return is_data && ntfs::NamesEqualIgnoringCase(attribute.name(), ntfs::kBadClusterData);
    default:
      return false;
  }
}

void CountNeededClusters(NtfsVolume& volume, const Bitmap& used_records,
                         PartitionInfo::Ntfs& figures) {
  figures.needed_clusters = {};
  figures.expansion_clusters = 0;
  FileRecordBuffer record(volume);
  FileRecordReader(volume).ForEach(used_records, [&](uint64_t number, std::span<uint8_t> image) {
    record.LoadFrom(number, image);
    for (const ntfs::Attribute each : record.record().attributes()) {
      if (each.resident() || IsRemade(record.base_number(), each)) continue;
      const std::optional<ntfs::RunList> runs = each.ReadRuns(volume.cluster_count());
      if (!runs) throw CorruptRunList(Here());
      NeededClustersCounter counter(each, volume.cluster_bytes());
      for (const ntfs::Run& run : runs->runs()) counter.Add(run);
      counter.AddTo(figures);
    }
  });
}

ClusterDemand::ClusterDemand(NtfsVolume& volume, const NtfsMaps& maps, const Bitmap& kept_files,
                             const ClusterRatio& ratio)
    : volume_(volume), ratio_(ratio) {
  if (ratio_.target == 1) {
    // The map of used clusters does not tell which of them have to be expanded.
    if (ratio_.source > 1) TakeOtherFiles(maps.used_records, kept_files);
    TakeUsedClusters(maps.used_clusters);
  } else {
    TakeSystemFiles();
    TakeOtherFiles(maps.used_records, kept_files);
  }
}

// One block of neighbouring clusters that go on in the target as they are.
void ClusterDemand::TakeWhole(uint64_t first, uint64_t clusters) {
  if (clusters == 0) return;
  const uint64_t units = clusters * ratio_.source;
  blocks_.push_back({units, runs_.size(), 1});
  runs_.push_back({first * ratio_.source, 0, units});
}

void ClusterDemand::TakeUsedClusters(Bitmap used) {
  const auto clusters_of = [&](uint64_t records) {
    return DivideUp(records * volume_.record_sectors(), volume_.cluster_sectors());
  };
  const auto take_group = [&](std::span<const ntfs::Run> runs) {
    groups_.push_back({blocks_.size(), blocks_.size() + runs.size()});
    for (const ntfs::Run& run : runs) {
      TakeWhole(run.lcn, run.length);
      used.SetRange(run.lcn, run.lcn + run.length, false);
    }
  };
  const uint64_t mft = volume_.boot().mft_cluster;
  const uint64_t mirror = volume_.boot().mirror_cluster;
  std::vector<ntfs::Run> whole = {{0, mft, clusters_of(volume_.leading_records())},
                                  {0, mirror, clusters_of(volume_.mirror_records())}};
  take_group(std::vector<ntfs::Run>{{0, 0, volume_.boot_clusters()}});
  std::ranges::sort(whole, {}, &ntfs::Run::lcn);

  const auto end_of = [](const UnitToExpand& unit) {
    return unit.compressed.back().source + unit.compressed.back().length;
  };
  std::ranges::sort(to_expand_, {}, end_of);
  auto next_unit = to_expand_.begin();
  uint64_t position = 0;
  const auto take_up_to = [&](uint64_t end) {
    for (const BitRun run : used.Runs(position, end)) {
      uint64_t from = run.from;
      for (; next_unit != to_expand_.end() && end_of(*next_unit) <= run.to; ++next_unit) {
        if (next_unit->further.length == 0) continue;
        const uint64_t unit_end = std::max(end_of(*next_unit), from);
        TakeWhole(from, unit_end - from);
        TakeWhole(next_unit->further.source, next_unit->further.length);
        from = unit_end;
      }
      TakeWhole(from, run.to - from);
    }
    position = end;
  };
  for (const ntfs::Run& each : whole) {
    if (each.lcn < position) throw FullCopyingRequired(Here());
    take_up_to(each.lcn);
    take_group({&each, 1});
    position = each.lcn + each.length;
  }
  take_up_to(used.count());
}

void ClusterDemand::TakeFile(uint64_t number, FileRecordBuffer& record) {
  FileAttributes file(volume_, record);
  // The records of an attribute are found again by its type and name.
  struct Key {
    AttributeType type;
    std::u16string name;
  };
  std::vector<Key> keys;
  if (file.has_list()) {
    for (const ntfs::AttributeListEntry& entry : file.list()) {
      if (entry.first_vcn == 0) keys.push_back({entry.type, entry.name});
    }
  } else {
    for (const ntfs::Attribute each : record.record().attributes()) {
      if (!each.resident()) keys.push_back({each.type(), each.name()});
    }
  }
  for (const Key& key : keys) {
    if (key.type == AttributeType::kAttributeList) continue;  // is made anew
    const std::optional<WholeAttribute> whole = LoadWhole(file, key.type, key.name);
    if (!whole) continue;
    const ntfs::Attribute first = whole->attribute();
    if (first.resident() || IsRemade(number, first)) continue;
    const ntfs::RunList expanded = Expand(first, whole->runs);
    if (ratio_.target > 1) TakeAttribute(expanded);
    const bool is_compressed = first.flags() & ntfs::attribute::kCompressionMask;
    if (!is_compressed) continue;
    FindUnitsToExpand(ntfs::CompressionUnit(first, volume_.cluster_bytes()), expanded);
    if (first.type() == AttributeType::kData && first.unnamed()) {
      if (expanded_files_.count() == 0) expanded_files_.Init(volume_.record_count());
      expanded_files_.Set(number);
    }
  }
}

void ClusterDemand::TakeSystemFiles() {
  FileRecordBuffer record(volume_);
  for (const uint64_t number : kGroupedFiles) {
    const size_t first = blocks_.size();
    record.Load(number);
    TakeFile(number, record);
    groups_.push_back({first, blocks_.size()});
  }
}

void ClusterDemand::TakeOtherFiles(const Bitmap& records, const Bitmap& kept_files) {
  FileRecordBuffer record(volume_);
  FileRecordReader(volume_).ForEach(records, [&](uint64_t number, std::span<uint8_t> image) {
    if (std::ranges::find(kGroupedFiles, number) != std::end(kGroupedFiles)) return;
    record.LoadFrom(number, image);
    if (record.is_base() && IsKept(kept_files, number)) TakeFile(number, record);
  });
}

void ClusterDemand::TakeAttribute(const ntfs::RunList& runs) {
  shared_vcn_ = ~uint64_t{0};
  for (const ntfs::Run& run : runs.runs()) {
    if (!run.is_hole()) TakeRun(run.vcn, run.lcn, run.length);
  }
}

void ClusterDemand::TakeRun(uint64_t vcn, uint64_t lcn, uint64_t length) {
  const uint64_t size = ratio_.target;
  while (length > 0) {
    const uint64_t place = vcn % size;
    uint64_t taken = 0;
    if (place == 0 && length >= size) {
      taken = length / size * size;
      blocks_.push_back({taken / size, runs_.size(), 1});
      shared_vcn_ = ~uint64_t{0};
    } else {
      taken = std::min(length, size - place);
      if (vcn / size != shared_vcn_) blocks_.push_back({1, runs_.size(), 0});
      shared_vcn_ = vcn / size;
      ++blocks_.back().run_count;
    }
    runs_.push_back({lcn, place, taken});
    vcn += taken;
    lcn += taken;
    length -= taken;
  }
}

// A compressed unit ends with a hole. Which further clusters take its place is told by its last
// compressed one: no other unit has that.
ntfs::RunList ClusterDemand::Expand(const ntfs::Attribute& first, const ntfs::RunList& runs) const {
  const uint32_t unit = ntfs::CompressionUnit(first, volume_.cluster_bytes());
  if (unit == 0) throw FullCopyingRequired(Here());
  if (unit == 1) return runs;
  ntfs::RunList expanded;
  uint64_t last = 0;
  for (const ntfs::Run& run : runs.runs()) {
    const uint64_t used = run.vcn % unit;
    if (!run.is_hole()) last = run.lcn + run.length - 1;
    if (!run.is_hole() || used == 0) {
      expanded.Append(run.lcn, run.length);
      continue;
    }
    const uint64_t further = std::min(run.length, unit - used);
    expanded.Append(volume_.cluster_count() + last * kLargestUnit, further);
    expanded.Append(ntfs::kHole, run.length - further);
  }
  return expanded;
}

void ClusterDemand::FindUnitsToExpand(uint32_t unit, const ntfs::RunList& expanded) {
  uint64_t done = 0;  // clusters before this one were looked at
  for (const ntfs::Run& run : expanded.runs()) {
    if (run.is_hole()) continue;
    for (uint64_t begin = std::max(run.vcn / unit * unit, done); begin < run.end(); begin += unit) {
      done = begin + unit;
      const uint64_t end = std::min(done, expanded.end_vcn());
      UnitToExpand expand;
      for (uint64_t vcn = begin; vcn < end;) {
        const ntfs::Run found = *expanded.Find(vcn);
        // Data behind a hole.
        if (found.is_hole() || expand.further.length > 0) throw FullCopyingRequired(Here());
        const UnitToExpand::Part part{found.lcn, std::min(found.length, end - vcn)};
        if (found.lcn < volume_.cluster_count()) {
          expand.compressed.push_back(part);
        } else {
          expand.further = part;
        }
        vcn += part.length;
      }
      const bool is_plain = end - begin == unit && expand.further.length == 0;
      if (!is_plain) to_expand_.push_back(std::move(expand));
    }
  }
}

}  // namespace resizer
