// How the value of an attribute gets longer and shorter: within its record, from there into
// clusters, and from one list of runs into several.
#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/stream.h"
#include "kernel/rounding.h"

namespace ntfs {

void Stream::SetSize(uint64_t size) {
  const Attribute first = First();
  const bool becomes_plain = !first.resident() && (first.flags() & attribute::kHasHoles);
  if (size == GetSize() && !becomes_plain) return;
  driver_.Change([&] { Resize(size, WhenFull::kThrow); });
}

uint64_t Stream::Resize(uint64_t size, WhenFull when_full) {
  for (;;) {
    const BaseFileRecord::Place place = *file_.Find(type_, name_);
    const Attribute value = place.attribute;
    if (!value.resident()) return ResizeClusters(size, when_full);

    const AttributeDefinition& definition = driver_.DefinitionOf(type_);
    const uint64_t old_size = value.value().size();
    const uint64_t new_size = size < old_size ? std::max(size, definition.smallest_size)
                                              : std::min(size, definition.largest_size);
    const uint32_t offset = attribute::kValueOffset.Get(value.bytes());
    if (offset + new_size > file_.LargestAttribute()) {
      if (definition.must_be_resident) Fail(Here(), file_errors::kDiskFull);
      file_.MakeNonResident(place);
      continue;
    }
    if (!file_.Resize(place, offset + new_size)) continue;
    attribute::kValueLength.Set(value.bytes(), new_size);
    // Also what the record had behind the value, to fill it up.
    if (new_size > old_size) {
      std::memset(value.bytes() + offset + old_size, 0, new_size - old_size);
    }
    file_.Store(place.record);
    if (new_size < size) Fail(Here(), file_errors::kDiskFull);
    return new_size;
  }
}

uint64_t Stream::ResizeClusters(uint64_t size, WhenFull when_full) {
  using namespace attribute;
  const BaseFileRecord::Place place = *file_.Find(type_, name_);
  const std::span<const uint8_t> record = place.attribute.record();
  std::vector<uint8_t> first(record.begin(), record.end());
  if (kFlags.Get(first.data()) & kHasHoles) {
    if (size > 0) Fail(Here(), file_errors::kReadOnly);
    // From now on it is stored as it is.
    kFlags.Set(first.data(), kFlags.Get(first.data()) & ~kHasHoles);
    kCompressionUnit.Set(first.data(), 0);
  }

  const uint64_t cluster = driver_.ClusterSize();
  const uint64_t old_size = place.attribute.data_size();
  const uint64_t old_clusters = Runs().end_vcn();
  const uint64_t clusters = DivideUp(size, cluster);
  uint64_t changed_from = old_clusters;
  if (clusters > old_clusters) {
    for (const BitRun& run : driver_.AllocateClusters(clusters - old_clusters, RecordClusters())) {
      runs_.Append(run.from, run.length());
    }
    if (runs_.end_vcn() < clusters) {
      if (when_full == WhenFull::kThrow) Fail(Here(), file_errors::kDiskFull);
      size = std::max(old_size, runs_.end_vcn() * cluster);
    }
  } else if (clusters < old_clusters && size < old_size) {
    driver_.FreeClusters(runs_.SplitAt(clusters));
    changed_from = clusters;
  }

  kAllocatedSize.Set(first.data(), runs_.end_vcn() * cluster);
  kDataSize.Set(first.data(), size);
  kInitializedSize.Set(first.data(), std::min(kInitializedSize.Get(first.data()), size));
  if (runs_.end_vcn() != old_clusters) {
    StoreRuns(std::move(first), changed_from);
  } else {
    std::memcpy(place.attribute.bytes(), first.data(), kNonResidentHeader);
    file_.Store(place.record);
  }
  return size;
}

// How many of them hold a record, if the value consists of records that are larger than one.
uint64_t Stream::RecordClusters() const {
  const bool is_mft = file_.number() == system_record::kMft && type_ == AttributeType::kData;
  const uint64_t record = is_mft ? driver_.geometry().RecordBytes()
                          : type_ == AttributeType::kIndexAllocation
                              ? driver_.geometry().IndexRecordBytes()
                              : 0;
  return std::max<uint64_t>(record / driver_.ClusterSize(), 1);
}

// The pieces on the volume are right up to `changed_from`. `first` is what the first of them shall
// say of the whole value: never more than the pieces on the device hold.
void Stream::StoreRuns(std::vector<uint8_t> first, uint64_t changed_from) {
  using namespace attribute;
  const bool is_longer = runs_.end_vcn() > changed_from;
  const bool is_in_pieces = file_.PiecesOf(type_, name_).size() > 1;
  const auto store_sizes = [&] {
    const BaseFileRecord::Place place = *file_.Find(type_, name_);
    std::memcpy(place.attribute.bytes() + kAllocatedSize.offset,
                first.data() + kAllocatedSize.offset, kNonResidentHeader - kAllocatedSize.offset);
    file_.Store(place.record);
  };
  if (is_in_pieces && !is_longer) {
    store_sizes();
    driver_.KeepOrder();
  }
  file_.Together([&] { StorePieces(first, changed_from); });
  if (is_in_pieces && is_longer) {
    driver_.KeepOrder();
    store_sizes();
  }
}

void Stream::StorePieces(const std::vector<uint8_t>& first, uint64_t changed_from) {
  using namespace attribute;
  for (;;) {
    std::vector<uint64_t> pieces = file_.PiecesOf(type_, name_);
    while (pieces.size() > 1 && pieces.back() >= changed_from) {
      file_.RemovePiece(type_, name_, pieces.back());
      pieces.pop_back();
    }
    const uint64_t last = pieces.back();
    const std::vector<RunList> runs = CutIntoPieces(last, kNonResidentHeader);
    if (!file_.Replace(*file_.Find(type_, name_, last),
                       MakeNonResidentAttribute(type_, name_, runs[0], first.data()))) {
      continue;
    }
    for (size_t i = 1; i < runs.size(); ++i) {
      file_.AddPiece(MakeNonResidentAttribute(type_, name_, runs[i], first.data()));
    }
    return;
  }
}

// As many runs in each piece as a record can hold.
std::vector<RunList> Stream::CutIntoPieces(uint64_t first_vcn, size_t header) const {
  const uint64_t room = file_.LargestAttribute() - RoundUp(header + 2 * name_.size(), 8);
  std::vector<RunList> pieces(1, RunList(first_vcn));
  uint64_t size = 1;
  uint64_t last_lcn = 0;
  const auto& runs = runs_.runs();
  for (auto run = std::ranges::lower_bound(runs, first_vcn, {}, &Run::end); run != runs.end();
       ++run) {
    if (run->end() <= first_vcn) continue;
    const uint64_t skipped = first_vcn > run->vcn ? first_vcn - run->vcn : 0;
    const Run rest{run->vcn + skipped, run->is_hole() ? kHole : run->lcn + skipped,
                   run->length - skipped};
    if (size + EncodedSizeOfRun(rest, last_lcn) > room) {
      pieces.emplace_back(rest.vcn);
      size = 1;
      last_lcn = 0;
    }
    size += EncodedSizeOfRun(rest, last_lcn);
    if (!rest.is_hole()) last_lcn = rest.lcn;
    pieces.back().Append(rest.lcn, rest.length);
  }
  return pieces;
}

}  // namespace ntfs
