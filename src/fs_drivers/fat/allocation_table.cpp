#include "fs_drivers/fat/allocation_table.h"

#include <algorithm>

namespace {

constexpr uint64_t kWindowSectors = 32;

uint32_t GroupSize(const fat::Layout& layout) {
  const uint32_t entry_bits = layout.EntryBits();
  return entry_bits == 12 ? static_cast<uint32_t>(layout.EntryCount())
                          : layout.sector_size * 8 / entry_bits;
}

}  // namespace

FATHandler::FATHandler(CachedVolume& volume, const fat::Layout& layout)
    : volume_(volume),
      layout_(layout),
      entry_bits_(layout.EntryBits()),
      end_(static_cast<uint32_t>(layout.EntryCount())),
      group_size_(GroupSize(layout)),
      unbroken_(Group(end_ - 1) + 1) {}

uint32_t FATHandler::GetEntry(uint32_t cluster) {
  if (cluster < window_first_ || cluster >= window_end_) LoadWindow(cluster);
  return fat::LoadEntry(entries_, cluster - window_first_, entry_bits_);
}

void FATHandler::SetEntry(uint32_t cluster, uint32_t value) {
  if (cluster < window_first_ || cluster >= window_end_) LoadWindow(cluster);
  volume_.PrepareBlockWrite(window_);
  unbroken_.Clear(Group(cluster));
  fat::StoreEntry(entries_, cluster - window_first_, entry_bits_, value);
  window_.MarkDirty();
}

void FATHandler::IncludeEntry(uint32_t cluster) {
  if (cluster < window_first_ || cluster >= window_end_) LoadWindow(cluster);
  volume_.PrepareBlockWrite(window_);
}

FATHandler::Window FATHandler::WindowOf(uint32_t cluster) const {
  const uint64_t table = layout_.FatStart(layout_.active_fat);
  const uint64_t end = table + layout_.SectorsOfEntries();
  if (entry_bits_ == 12) return {table, end};  // entries lie across the sectors' borders
  const uint64_t aligned = (table + cluster / group_size_) / kWindowSectors * kWindowSectors;
  return {std::max(table, aligned), std::min(end, aligned + kWindowSectors)};
}

bool FATHandler::AreTogether(uint32_t cluster, uint32_t other) const {
  return WindowOf(cluster) == WindowOf(other);
}

void FATHandler::LoadWindow(uint32_t cluster) {
  const uint64_t table = layout_.FatStart(layout_.active_fat);
  const auto [first, end] = WindowOf(cluster);
  window_end_ = 0;  // until the new one is there
  window_ = {};
  window_ = volume_.GetBlock(first, end - first);
  entries_ = window_.bytes().data();
  window_first_ = static_cast<uint32_t>((first - table) * group_size_);
  window_end_ = static_cast<uint32_t>(std::min<uint64_t>((end - table) * group_size_, end_));
}

uint32_t FATHandler::EndOfGroup(uint32_t cluster) const {
  return std::min((Group(cluster) + 1) * group_size_, end_);
}

bool FATHandler::IsUnbroken(uint32_t cluster) {
  if (undone_ != volume_.undone()) {
    unbroken_ = Bitmap(unbroken_.count());
    undone_ = volume_.undone();
  }
  return unbroken_.Test(Group(cluster));
}

bool FATHandler::GetRun(ClusterRun& run) {
  if (!IsCluster(run.next)) return false;
  const uint32_t first = run.next, limit = EndOfGroup(first);
  uint32_t end = limit, next = limit;
  if (!IsUnbroken(first)) {
    end = first;
    do {
      next = GetEntry(end++);
    } while (next == end && end < limit);
    if (first % group_size_ == 0 && end == limit && next == limit) unbroken_.Set(Group(first));
  }
  run = {first, end, next};
  return true;
}

bool FATHandler::FindFreeRun(ClusterRun& run) {
  uint32_t cluster = IsCluster(run.next) ? run.next : 2;
  for (uint32_t left = end_ - 2; left > 0;) {
    const uint32_t limit = EndOfGroup(cluster);
    uint32_t first = cluster;
    if (IsUnbroken(cluster)) {
      first = limit;
    } else {
      while (first < limit && GetEntry(first) != 0) ++first;
    }
    if (first < limit) {
      uint32_t end = first + 1;
      while (end < limit && GetEntry(end) == 0) ++end;
      run = {first, end, end};
      return true;
    }
    left -= std::min(left, limit - cluster);
    cluster = limit < end_ ? limit : 2;
  }
  return false;
}

uint32_t FATHandler::CountFree() {
  uint32_t count = 0;
  for (uint32_t cluster = 2; cluster < end_; ++cluster) count += GetEntry(cluster) == 0;
  return count;
}
