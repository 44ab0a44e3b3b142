/*
 * Keeps the free runs twice, by start and by length, along with their sum. Insert and Erase change
 * all three together, and Add and Remove work through them alone. Add joins runs that overlap or
 * touch, so that each stays as long as it can be; Remove cuts pieces out. Choose uses the order by
 * start for nearness and the order by length to learn the longest run.
 */
#include "fs_drivers/hfsplus/free_space.h"

#include <algorithm>

namespace hfsplus {

void FreeSpace::Insert(uint32_t start, uint32_t count) {
  if (count == 0) return;
  runs_.emplace(start, count);
  by_length_.emplace(count, start);
  total_ += count;
}

void FreeSpace::Erase(Runs::iterator run) {
  by_length_.erase({run->second, run->first});
  total_ -= run->second;
  runs_.erase(run);
}

// The run before the first that starts behind the block may still reach over it: one of 5 blocks
// at 10 is found for block 14, but not for 15.
FreeSpace::Runs::const_iterator FreeSpace::FirstBehind(uint32_t block) const {
  auto run = runs_.upper_bound(block);
  if (run != runs_.begin()) {
    const auto before = std::prev(run);
    if (uint64_t{before->first} + before->second > block) run = before;
  }
  return run;
}

void FreeSpace::Add(Extent blocks) {
  uint64_t start = blocks.start, end = blocks.End();
  // Every run that overlaps or touches becomes part of the new one.
  for (;;) {
    // Asking for the block before finds a run that ends right at the start as well.
    const auto run = FirstBehind(start > 0 ? static_cast<uint32_t>(start - 1) : 0);
    if (run == runs_.end() || run->first > end) break;
    start = std::min<uint64_t>(start, run->first);
    end = std::max(end, uint64_t{run->first} + run->second);
    Erase(runs_.find(run->first));
  }
  Insert(static_cast<uint32_t>(start), static_cast<uint32_t>(end - start));
}

void FreeSpace::Remove(Extent blocks) {
  for (;;) {
    const auto run = FirstBehind(blocks.start);
    if (run == runs_.end() || run->first >= blocks.End()) return;
    const Extent found{run->first, run->second};
    Erase(runs_.find(run->first));
    if (found.start < blocks.start) Insert(found.start, blocks.start - found.start);
    // A run can stick out on both sides: taking 12 to 14 out of 10 to 19 leaves 10 to 11 and 15 to
    // 19.
    if (found.End() > blocks.End()) {
      Insert(static_cast<uint32_t>(blocks.End()),
             static_cast<uint32_t>(found.End() - blocks.End()));
    }
  }
}

std::vector<Extent> FreeSpace::Without(const FreeSpace& other) const {
  FreeSpace rest = *this;
  for (const auto& [start, count] : other.runs_) rest.Remove({start, count});
  std::vector<Extent> blocks;
  for (const auto& [start, count] : rest.runs_) blocks.push_back({start, count});
  return blocks;
}

std::optional<Extent> FreeSpace::Choose(uint32_t count, uint32_t after, uint32_t granule) const {
  // Rounds down to whole granules: a run of 10 blocks gives 8 when 16 are wanted and the granule
  // is 4.
  const auto part = [&](const auto& run) {
    return Extent{run.first, std::min(run.second, count) / granule * granule};
  };
  if (runs_.empty()) return std::nullopt;
  const auto next = runs_.lower_bound(after);
  if (next != runs_.end() && next->first == after && next->second >= granule) return part(*next);

  const auto [longest, place] = *by_length_.rbegin();
  if (longest < granule) return std::nullopt;
  if (longest < count) return part(std::pair(place, longest));
  const auto holds_all = [&](const auto& run) { return run.second >= count; };
  auto run = std::find_if(next, runs_.end(), holds_all);
  // The longest run holds `count` blocks at this point, so one of the two searches finds a run.
  if (run == runs_.end()) run = std::find_if(runs_.begin(), next, holds_all);
  return part(*run);
}

}  // namespace hfsplus
