// How the value of an attribute gets longer and shorter: within its record, from there into
// clusters, and from one list of runs into several.
#include <algorithm>
#include <cstring>
#include <map>
#include <ranges>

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
    const uint64_t unit = RecordClusters();
    for (const BitRun& run :
         driver_.AllocateClusters(RoundUp(clusters - old_clusters, unit), unit)) {
      runs_.Append(run.from, run.length());
    }
    // A new record of an index may lie in pieces: nothing leads there yet.
    if (runs_.end_vcn() < clusters && type_ == AttributeType::kIndexAllocation) {
      for (const BitRun& run : driver_.AllocateClusters(clusters - runs_.end_vcn())) {
        runs_.Append(run.from, run.length());
      }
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

bool Stream::IsMftData() const {
  return file_.number() == system_record::kMft && type_ == AttributeType::kData;
}

// How many of them hold a record, if the value consists of records that are larger than one.
uint64_t Stream::RecordClusters() const {
  const uint64_t record = IsMftData() ? driver_.geometry().RecordBytes()
                          : type_ == AttributeType::kIndexAllocation
                              ? driver_.geometry().IndexRecordBytes()
                              : 0;
  return std::max<uint64_t>(record / driver_.ClusterSize(), 1);
}

// Whether the piece around this cluster may get longer by two runs. A piece of the MFT's data stays
// in its record, and so does one of its records when there is no room.
bool Stream::MayGetMoreRuns(uint64_t vcn) {
  constexpr uint32_t kLongestRun = 17;
  if (!IsMftData()) return true;
  const std::vector<uint64_t> pieces = file_.PiecesOf(type_, name_);
  const uint64_t piece = *std::prev(std::ranges::upper_bound(pieces, vcn));
  return file_.HasRoomFor(*file_.Find(type_, name_, piece), 2 * kLongestRun);
}

bool Stream::KeepRecordsWhole(uint64_t offset, uint64_t size) {
  const uint64_t unit = RecordClusters();
  if (unit == 1 || First().resident()) return true;
  const uint64_t cluster = driver_.ClusterSize();
  for (uint64_t vcn = offset / cluster / unit * unit; vcn * cluster < offset + size; vcn += unit) {
    const auto run = Runs().Find(vcn);
    if (!run || run->length >= unit || !MayGetMoreRuns(vcn)) continue;
    if (!driver_.Change([&] { return MoveRecord(vcn, unit); })) return false;
  }
  return true;
}

// Where the pieces of the run list around it have no room for another run, all records that they
// lead to move, into fewer runs. Not so in the MFT, which stays where the boot sector says.
bool Stream::MoveRecord(uint64_t vcn, uint64_t clusters) {
  if (MoveRecords(vcn, vcn + clusters, clusters)) return true;
  const std::vector<uint64_t> pieces = file_.PiecesOf(type_, name_);
  const uint64_t first = *std::prev(std::ranges::upper_bound(pieces, vcn));
  const auto next = std::ranges::lower_bound(pieces, vcn + clusters);
  const uint64_t end = next == pieces.end() ? runs_.end_vcn() : *next;
  return file_.number() != system_record::kMft &&
         MoveRecords(RoundUp(first, clusters), end / clusters * clusters, clusters);
}

// Answers whether they found new clusters and the run list has room for these.
bool Stream::MoveRecords(uint64_t from, uint64_t to, uint64_t record_clusters) {
  constexpr uint64_t kMost = 16 << 20;
  const uint64_t cluster = driver_.ClusterSize();
  if ((to - from) * cluster > kMost) return false;
  RunList moved = runs_, fresh;
  RunList old = moved.SplitAt(from);
  const RunList rest = old.SplitAt(to);
  for (const BitRun& run : driver_.AllocateClusters(to - from, record_clusters)) {
    fresh.Append(run.from, run.length());
    moved.Append(run.from, run.length());
  }
  const auto give_up = [&] {
    driver_.ReturnClusters(fresh);
    return false;
  };
  if (moved.end_vcn() < to) return give_up();
  for (const Run& run : rest.runs()) moved.Append(run.lcn, run.length);

  const std::span<const uint8_t> record = First().record();
  std::vector<uint8_t> first(record.begin(), record.end());
  std::map<uint64_t, std::vector<uint8_t>> changed;
  uint64_t end = moved.end_vcn();
  for (const uint64_t piece : std::views::reverse(file_.PiecesOf(type_, name_))) {
    if (piece < to && end > from) {
      RunList runs = moved.From(piece);
      runs.SplitAt(end);
      const auto records = MakePieces(Attribute(first.data()), runs, file_.LargestAttribute());
      if (records.size() > 1) return give_up();
      changed[piece] = records[0];
    }
    end = piece;
  }

  std::vector<uint8_t> bytes((to - from) * cluster);
  ReadClusters(bytes.data(), from * cluster, bytes.size(), Path::kCached);
  runs_ = std::move(moved);
  WriteClusters(bytes.data(), from * cluster, bytes.size(), 0, Path::kCached);
  driver_.KeepOrder();
  // They are the same in both places, so that any of these may be on the device first.
  file_.Together([&] {
    for (const auto& [piece, attribute] : changed) {
      while (!file_.Replace(*file_.Find(type_, name_, piece), attribute)) {
      }
    }
  });
  driver_.FreeClusters(old);
  return true;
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
  if (IsMftData()) {
    return file_.Together([&] {
      StoreMftPieces(Attribute(first.data()), changed_from);
      store_sizes();
    });
  }
  if (is_in_pieces && !is_longer) {
    store_sizes();
    driver_.KeepOrder();
  }
  if (!is_longer || !AddPieces(Attribute(first.data()), changed_from)) {
    file_.Together([&] { StorePieces(Attribute(first.data()), changed_from); });
  }
  if (is_longer && file_.PiecesOf(type_, name_).size() > 1) {
    driver_.KeepOrder();
    store_sizes();
  }
}

// Others do not mount a volume whose MFT is not as long as its first record says. So what is longer
// lies in new records until one write of the first leads there and tells the size.
void Stream::StoreMftPieces(Attribute first, uint64_t new_from) {
  const uint32_t largest = file_.LargestAttribute();
  const auto added = MakePieces(first, runs_.From(new_from), largest);
  file_.ShortenMftData(added[0].size());
  const uint64_t last = file_.PiecesOf(type_, name_).back();
  if (last == 0) return StorePieces(first, new_from);
  const auto whole = MakePieces(first, runs_.From(last), largest);
  if (whole.size() == 1 && file_.MoveMftData(whole[0])) return;
  for (const auto& piece : added) file_.AddPiece(piece);
}

// When the last piece has no room for what is new: it stays as it is, and is on the device before
// anything tells of those that follow it. Answers whether there are any.
bool Stream::AddPieces(Attribute first, uint64_t new_from) {
  const uint64_t last = file_.PiecesOf(type_, name_).back();
  const uint32_t largest = file_.LargestAttribute();
  if (last >= new_from || MakePieces(first, runs_.From(last), largest).size() == 1) return false;
  file_.Store(file_.Find(type_, name_, last)->record);
  driver_.KeepOrder();
  file_.Together([&] {
    for (const auto& piece : MakePieces(first, runs_.From(new_from), largest))
      file_.AddPiece(piece);
  });
  return true;
}

void Stream::StorePieces(Attribute first, uint64_t changed_from) {
  for (;;) {
    std::vector<uint64_t> pieces = file_.PiecesOf(type_, name_);
    while (pieces.size() > 1 && pieces.back() >= changed_from) {
      file_.RemovePiece(type_, name_, pieces.back());
      pieces.pop_back();
    }
    const uint64_t last = pieces.back();
    const auto records = MakePieces(first, runs_.From(last), file_.LargestAttribute());
    if (!file_.Replace(*file_.Find(type_, name_, last), records[0])) continue;
    for (size_t i = 1; i < records.size(); ++i) file_.AddPiece(records[i]);
    return;
  }
}

}  // namespace ntfs
