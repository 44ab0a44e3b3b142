/*
 * Reads and changes entries of a file allocation table through a window of its sectors, and finds
 * runs of clusters in it. Where a window cannot be read, LoadWindow() tries a single group of
 * entries, and then another copy of the table, which serves for reading only. GetRun() and
 * FindFreeRun() work group by group and spare themselves those marked in `unbroken_`, where each
 * entry leads to the next cluster. SetEntry() takes that mark away.
 */
#include "fs_drivers/fat/allocation_table.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "kernel/rounding.h"

namespace {

constexpr uint64_t kWindowSectors = 32;

}  // namespace

// Entries of 12 bits may cross a border of sectors, but three sectors hold a whole number of them:
// 1024 with 512 bytes each. With 16 bits, one such sector holds 256.
FATHandler::FATHandler(CachedVolume& volume, const fat::Layout& layout)
    : volume_(volume),
      layout_(layout),
      entry_bits_(layout.EntryBits()),
      end_(static_cast<uint32_t>(layout.EntryCount())),
      group_sectors_(entry_bits_ == 12 ? 3 : 1),
      group_size_(group_sectors_ * layout.sector_size * 8 / entry_bits_),
      unbroken_(Group(end_ - 1) + 1) {}

uint32_t FATHandler::GetEntry(uint32_t cluster) {
  if (cluster < window_first_ || cluster >= window_end_) LoadWindow(cluster);
  return fat::LoadEntry(entries_, cluster - window_first_, entry_bits_);
}

void FATHandler::SetEntry(uint32_t cluster, uint32_t value) {
  IncludeEntry(cluster);
  unbroken_.Clear(Group(cluster));
  fat::StoreEntry(entries_, cluster - window_first_, entry_bits_, value);
  window_.MarkDirty();
}

void FATHandler::IncludeEntry(uint32_t cluster) {
  if (cluster < window_first_ || cluster >= window_end_) LoadWindow(cluster);
  // No block means that the entries come from another copy, which cannot be changed here. The
  // device is asked once more before this fails.
  if (!window_) {
    copies_.clear();  // it may have been a moment's failure
    LoadWindow(cluster);
    if (!window_) Fail(Here(), file_errors::kReadFailed);
  }
  // Holds the block itself, as the call may move `window_` elsewhere.
  const BlockRef window = window_;
  volume_.PrepareBlockWrite(window);
  // A volume's first change may have had to read the root directory, through another window.
  if (cluster < window_first_ || cluster >= window_end_) LoadWindow(cluster);
}

FATHandler::Window FATHandler::WindowOf(uint32_t cluster) const {
  const uint64_t table = layout_.FatStart(layout_.active_fat);
  const uint64_t end = table + layout_.SectorsOfEntries();
  const uint64_t group = table + uint64_t{Group(cluster)} * group_sectors_;
  Window window{table, end};  // entries of 12 bits are few
  if (entry_bits_ != 12) {
    // Windows are aligned to sectors of the volume and cut to the table: if that starts at 100,
    // the first is 100 to 128, the next 128 to 160.
    const uint64_t aligned = group / kWindowSectors * kWindowSectors;
    window = {std::max(table, aligned), std::min(end, aligned + kWindowSectors)};
  }
  if (!damaged_.contains(window.first)) return window;
  return {group, std::min(end, group + group_sectors_)};
}

bool FATHandler::AreTogether(uint32_t cluster, uint32_t other) const {
  const uint64_t sector_bits = uint64_t{layout_.sector_size} * 8;
  const uint64_t first = uint64_t{std::min(cluster, other)} * entry_bits_;
  const uint64_t end = (uint64_t{std::max(cluster, other)} + 1) * entry_bits_;
  // An entry of 12 bits may lie in two sectors: number 341 takes bits 4092 to 4103, so with 512
  // bytes in a sector it is not even together with itself.
  return first / sector_bits == (end - 1) / sector_bits;
}

void FATHandler::LoadWindow(uint32_t cluster) {
  const uint64_t table = layout_.FatStart(layout_.active_fat);
  const auto [first, end] = WindowOf(cluster);
  // No cluster is within an end of 0, so after a failure the next access loads again and does not
  // use old entries.
  window_end_ = 0;  // until the new one is there
  window_ = {};
  try {
    if (!copies_.contains(first)) window_ = volume_.GetBlock(first, end - first);
  } catch (const Common::Error& error) {
    if (!error.Is(file_errors::kReadFailed)) throw;
    if (end - first > group_sectors_) {
      // WindowOf() now answers with one group for this window, so the call repeats just once.
      damaged_.insert(first);
      return LoadWindow(cluster);
    }
    copies_[first] = ReadCopy(first - table, end - first);
  }
  entries_ = window_ ? window_.bytes().data() : copies_[first].data();
  // With 16 bits, sectors of 512 bytes and a table at 100, a window from 128 begins with entry 28
  // * 256 = 7168.
  window_first_ = static_cast<uint32_t>((first - table) / group_sectors_ * group_size_);
  const uint64_t groups = DivideUp(end - table, group_sectors_);
  window_end_ = static_cast<uint32_t>(std::min<uint64_t>(groups * group_size_, end_));
}

std::vector<uint8_t> FATHandler::ReadCopy(uint64_t first, uint64_t count) {
  std::vector<uint8_t> sectors(count * layout_.sector_size);
  for (uint32_t copy = 0; layout_.mirrored && copy < layout_.fat_count; ++copy) {
    if (copy == layout_.active_fat) continue;
    try {
      volume_.ReadSectors(sectors.data(), layout_.FatStart(copy) + first, count);
      return sectors;
    } catch (const Common::Error& error) {
      if (!error.Is(file_errors::kReadFailed)) throw;
    }
  }
  Fail(Here(), file_errors::kReadFailed);
}

uint32_t FATHandler::EndOfGroup(uint32_t cluster) const {
  return std::min((Group(cluster) + 1) * group_size_, end_);
}

bool FATHandler::IsUnbroken(uint32_t cluster) {
  // Undoing a change may bring back other entries, so all marks are dropped.
  if (undone_ != volume_.undone()) {
    unbroken_ = Bitmap(unbroken_.count());
    undone_ = volume_.undone();
  }
  return unbroken_.Test(Group(cluster));
}

// Follows the chain from `run.next` up to a jump or the group's end. With 5 -> 6, 6 -> 7 and 7 ->
// 20 the run is {5, 8, 20}, and the next call goes on at 20.
bool FATHandler::GetRun(ClusterRun& run) {
  if (!IsCluster(run.next)) return false;
  const uint32_t first = run.next, limit = EndOfGroup(first);
  uint32_t end = limit, next = limit;
  if (!IsUnbroken(first)) {
    end = first;
    do {
      next = GetEntry(end++);
    } while (next == end && end < limit);
    // Only a walk over the whole group proves it unbroken.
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
    // No entry is 0 in an unbroken group, so nothing is free there.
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
    // Counts down over all clusters, so that after the wrap to 2 those before the start get their
    // turn too.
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
