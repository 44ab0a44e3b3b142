#include "fs_processors/ntfs/index_check.h"

#include <algorithm>
#include <bit>

#include "fs_processors/errors.h"

namespace resizer {

namespace {

constexpr size_t kMostLeaves = 32768;
constexpr uint64_t kBatchBytes = 256 << 10;
constexpr uint32_t kUsualRecordBytes = 4096;

// Calls `visit` with the number of each record that the entries of `node` name.
template <typename Visitor>
void ForEachChild(uint8_t* node, uint32_t record_vcns, Visitor visit) {
  for (ntfs::IndexEntry entry = ntfs::FirstEntry(node);; entry = entry.next()) {
    if (entry.has_child()) visit(entry.child() / record_vcns);
    if (entry.is_last()) return;
  }
}

}  // namespace

IndexCheck::IndexCheck(NtfsVolume& volume)
    : volume_(volume), leaf_bytes_(std::max(kUsualRecordBytes, volume.sector_bytes())) {}

void IndexCheck::CountRecord(uint32_t record_sectors) {
  const int size_class = std::countr_zero(record_sectors) - (volume_.sector_bytes() == 512 ? 1 : 0);
  if (size_class >= 0) sectors_[std::min(size_class, 6)] += record_sectors;
}

void IndexCheck::Check(FileAttributes& file, const ntfs::Attribute& root) {
  const IndexShape shape = CheckIndexRoot(volume_, root);
  if (shape.children == 0) return;
  std::vector<uint64_t> root_children;  // the root may be gone when the records are read
  ForEachChild(NodeOfRoot(root), shape.record_vcns,
               [&](uint64_t child) { root_children.push_back(child); });
  const IndexRecords records = LoadIndexRecords(file, root.name(), shape);

  Bitmap reached(records.count());
  uint64_t missing = records.in_use.CountSetBits();
  const auto reach = [&](uint64_t child) {
    if (child >= records.count() || !records.in_use.Test(child) || reached.Test(child)) {
      throw CorruptIndex(Here());
    }
    reached.Set(child);
    --missing;
  };
  for (const uint64_t child : root_children) reach(child);

  const uint32_t sectors = shape.record_bytes / volume_.sector_bytes();
  const uint64_t batch = std::max<uint64_t>(1, kBatchBytes / shape.record_bytes);
  AlignedBuffer buffer;
  for (uint64_t i = 0; i < records.count();) {
    const BitRun found = records.in_use.FindSetRun(i);
    if (found.length() == 0) break;
    BitRun run{found.from, std::min(found.to, found.from + batch)};
    // When all records are reached, those not yet read have no children.
    if (missing == 0 && shape.record_bytes == leaf_bytes_) {
      const uint64_t collected = CollectLeaves(records, run, shape.record_vcns);
      if (collected > 0) {
        i = run.from + collected;
        continue;
      }
    }
    if (buffer.size() < run.length() * shape.record_bytes) {
      buffer = AlignedBuffer(run.length() * shape.record_bytes);
    }
    volume_.ReadRuns(records.runs, run.from * sectors, run.length() * sectors, buffer.data());
    for (uint64_t k = run.from; k < run.to; ++k) {
      const auto record = std::span<uint8_t>(buffer).subspan((k - run.from) * shape.record_bytes,
                                                             shape.record_bytes);
      const uint32_t children = CheckIndexRecord(record, k * shape.record_vcns, shape.record_vcns);
      if (children > 0 || k != 0) CountRecord(sectors);
      ForEachChild(record.data() + ntfs::index_record::kNode, shape.record_vcns, reach);
    }
    i = run.to;
  }
  if (missing != 0) throw CorruptIndex(Here());
}

// Those at the start of `run` that have no gap on the disk; answers how many.
uint64_t IndexCheck::CollectLeaves(const IndexRecords& records, BitRun run, uint32_t record_vcns) {
  const uint32_t sectors = leaf_bytes_ / volume_.sector_bytes();
  const NtfsVolume::Extent extent = volume_.MapSector(records.runs, run.from * sectors);
  const uint64_t count = std::min(run.length(), extent.count / sectors);
  for (uint64_t i = 0; i < count; ++i) {
    leaves_.push_back({extent.sector + i * sectors, (run.from + i) * record_vcns});
    if (run.from + i != 0) CountRecord(sectors);
  }
  if (leaves_.size() >= kMostLeaves) CheckLeaves();
  return count;
}

void IndexCheck::Finish() { CheckLeaves(); }

void IndexCheck::CheckLeaves() {
  std::ranges::sort(leaves_, {}, &Leaf::sector);
  const uint32_t sectors = leaf_bytes_ / volume_.sector_bytes();
  const size_t batch = std::max<uint64_t>(1, kBatchBytes / leaf_bytes_);
  AlignedBuffer buffer(std::min(batch, leaves_.size()) * leaf_bytes_);
  for (size_t begin = 0, end = 0; begin < leaves_.size(); begin = end) {
    end = begin + 1;
    while (end < leaves_.size() && end - begin < batch &&
           leaves_[end].sector == leaves_[end - 1].sector + sectors) {
      ++end;
    }
    volume_.partition().ReadSectors(leaves_[begin].sector, (end - begin) * sectors, buffer.data());
    for (size_t i = begin; i < end; ++i) {
      CheckLeaf(leaves_[i],
                std::span<uint8_t>(buffer).subspan((i - begin) * leaf_bytes_, leaf_bytes_));
    }
  }
  leaves_.clear();
}

void IndexCheck::CheckLeaf(const Leaf& leaf, std::span<uint8_t> record) const {
  const uint32_t children =
      CheckIndexRecord(record, leaf.vcn, ntfs::RecordVcns(leaf_bytes_, volume_.cluster_bytes()));
  if (children != 0) throw CorruptIndex(Here());
}

}  // namespace resizer
