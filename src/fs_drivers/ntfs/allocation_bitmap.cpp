/*
 * Finds, takes and frees runs of units in a bitmap that it reads through a stream in chunks.
 * Allocate() and FindFree() search with FindRun(), and bits are changed by Change() alone. Three
 * remembered values spare work: where searches start, a length known not to be found, and the
 * count of free units. They must fit the bits, so ForgetIfUndone() runs before they are used.
 */
#include "fs_drivers/ntfs/allocation_bitmap.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/stream.h"
#include "kernel/rounding.h"

namespace ntfs {

// A part of the bitmap in memory.
struct AllocationBitmap::Chunk {
  static constexpr uint64_t kSize = 2048;  // bytes read at once

  uint64_t first = 0;  // bit
  uint64_t end = 0;
  uint8_t bytes[kSize];

  Chunk() = default;
  Chunk(Stream& bits, uint64_t position, uint64_t limit) {
    first = position / 8 * 8;
    end = std::min(limit, first + 8 * bits.Read(bytes, first / 8, kSize));
  }
  bool Test(uint64_t position) const { return TestBit(bytes, position - first); }
};

AllocationBitmap::AllocationBitmap(NTFSDriver& driver, Stream& bits, uint64_t limit, uint64_t first)
    : driver_(driver), bits_(bits), limit_(limit), first_(first), next_(first) {}

uint64_t AllocationBitmap::Limit() { return std::min(limit_, 8 * bits_.GetSize()); }

void AllocationBitmap::ForgetIfUndone() {
  if (undone_ == driver_.undone()) return;
  undone_ = driver_.undone();
  next_ = first_;
  too_long_ = kNotFound;
  free_count_ = kNotFound;
}

BitRun AllocationBitmap::FindRun(uint64_t position, uint64_t longest, Chunk& chunk) {
  BitRun run{position, position};
  while (run.length() < longest) {
    // The chunk at hand serves as long as it reaches, so `position` must not lie before its first
    // bit. One that is still too short after reading means the end of the bitmap.
    if (chunk.end <= run.to) chunk = Chunk(bits_, run.to, Limit());
    if (chunk.end <= run.to) break;
    if (run.length() == 0) {
      const uint64_t free =
          FindNthClearBit(chunk.bytes, run.to - chunk.first, chunk.end - chunk.first, 0);
      if (free == kNotFound) {
        run = {chunk.end, chunk.end};
        continue;
      }
      run = {chunk.first + free, chunk.first + free};
    }
    while (run.to < chunk.end && run.length() < longest && !chunk.Test(run.to)) ++run.to;
    // A run that reaches the chunk's end may go on in the next one; any other stop is final.
    if (run.to < chunk.end) break;
  }
  return run;
}

void AllocationBitmap::SetLimit(uint64_t limit) {
  if (limit == limit_) return;
  limit_ = limit;
  too_long_ = kNotFound;
  free_count_ = kNotFound;
}

// What is to stay together begins where a multiple of its length does, if anywhere: then it lies in
// one page of the disk, and no write that ends early stores a half of it. But a short run holds as
// many as it can, and on a nearly full volume, or after many others, the first run is taken that
// holds any.
std::vector<BitRun> AllocationBitmap::Allocate(uint64_t count, uint64_t multiple) {
  constexpr uint64_t kMany = 64;
  constexpr int kMostPassed = 1000;
  ForgetIfUndone();
  std::vector<BitRun> runs;
  if (multiple >= too_long_) return runs;
  const bool has_choice = multiple > 1 && CountFree() > Limit() / 16;
  for (const bool is_choosy : {true, false}) {
    if (is_choosy && !has_choice) continue;
    Chunk chunk;
    int passed = 0;
    for (uint64_t position = next_; count > 0;) {
      // The extra `multiple` - 1 units make up for what is lost when the run's start moves up to a
      // border.
      BitRun run = FindRun(position, std::max(count, kMany * multiple) + multiple - 1, chunk);
      if (position == next_) next_ = run.from;
      if (run.length() == 0) break;
      // This is set before the run is cut: the chunk does not see what Change() writes, so a
      // search from within this run would find taken units again.
      position = run.to;
      const uint64_t most = run.length() / multiple;
      const uint64_t border = std::min(RoundUp(run.from, multiple), run.to);
      const uint64_t behind = (run.to - border) / multiple;
      // With a `multiple` of 8, the free run from 13 up to, but without, 33 holds two eights even
      // from 16 on, so it begins there. One that ends before 30 holds two only from 13 on: the
      // choosy pass leaves it, and the other takes 13 to 28.
      if (behind == most || behind >= kMany) {
        run.from = border;
      } else if (is_choosy) {
        if (++passed == kMostPassed) break;
        continue;
      }
      run.to = run.from + std::min(count, (run.to - run.from) / multiple * multiple);
      if (run.length() == 0) continue;
      Change(run, true);
      // Units skipped before the border are still free; `next_` then stays where it is, as nothing
      // free may lie below it.
      if (next_ == run.from) next_ = run.to;
      runs.push_back(run);
      count -= run.length();
    }
  }
  // The last pass has tried every run, so requests for such lengths return at once until Free(),
  // SetLimit() or an undo forgets this.
  if (count > 0 && multiple > 1) too_long_ = multiple;
  return runs;
}

// `next_` and `too_long_` still hold afterwards, since taking units frees nothing and makes no run
// longer.
void AllocationBitmap::Take(BitRun run) {
  ForgetIfUndone();
  Change(run, true);
}

void AllocationBitmap::Free(BitRun run) {
  ForgetIfUndone();
  Change(run, false);
  next_ = std::min(next_, std::max(run.from, first_));
  // The freed units may join their neighbours into a run that is long enough.
  too_long_ = kNotFound;
}

void AllocationBitmap::Change(BitRun run, bool used) {
  const uint64_t limit = Limit();
  for (uint64_t position = run.from; position < run.to;) {
    Chunk chunk(bits_, position, limit);
    const uint64_t end = std::min(run.to, chunk.end);
    RequireSound(end > position, Here());
    const uint64_t from = position - chunk.first, to = end - chunk.first;
    // Only bits that really change count: taking 10 units of which 3 were in use lowers the free
    // count by 7.
    const uint64_t were_used = CountSetBitsInRange(chunk.bytes, from, to);
    used ? SetBitRange(chunk.bytes, from, to) : ClearBitRange(chunk.bytes, from, to);
    bits_.WriteAll(chunk.bytes + from / 8, chunk.first / 8 + from / 8, (to + 7) / 8 - from / 8);
    if (free_count_ != kNotFound) {
      free_count_ = used ? free_count_ - (to - from - were_used) : free_count_ + were_used;
    }
    position = end;
  }
}

// The unit is not taken, so the same call gives the same answer until somebody takes it or frees
// an earlier one.
uint64_t AllocationBitmap::FindFree(uint64_t position) {
  ForgetIfUndone();
  Chunk chunk;
  const BitRun run = FindRun(std::max(position, next_), 1, chunk);
  return run.length() > 0 ? run.from : kNotFound;
}

uint64_t AllocationBitmap::CountFree() {
  ForgetIfUndone();
  if (free_count_ != kNotFound) return free_count_;
  uint64_t free = 0;
  const uint64_t limit = Limit();
  // Units below `first_` are not given out, so they do not count as free.
  for (uint64_t position = first_; position < limit;) {
    const Chunk chunk(bits_, position, limit);
    if (chunk.end <= position) break;
    const uint64_t from = position - chunk.first, to = chunk.end - chunk.first;
    free += to - from - CountSetBitsInRange(chunk.bytes, from, to);
    position = chunk.end;
  }
  return free_count_ = free;
}

}  // namespace ntfs
