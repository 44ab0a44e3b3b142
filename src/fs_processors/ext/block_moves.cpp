/*
 * Splits the source's blocks into those that stay and those that need new room, and answers
 * lookups from the result. The constructor stores only what moves, as disjoint runs in ascending
 * order; a block that no run covers is found by adding the shift. Both lookups start with a binary
 * search in that list and rely on its order.
 */
#include "fs_processors/ext/block_moves.h"

#include <algorithm>

#include "fs_processors/ext/block_allocator.h"

namespace resizer {

BlockMoves::BlockMoves(const Bitmap& contents, int64_t shift, Bitmap& used, Order order)
    : shift_(shift) {
  std::vector<BitRun> homeless;
  const auto add_homeless = [&](uint64_t from, uint64_t to) {
    if (from < to) homeless.push_back({from, to});
  };
  // The part of the source that lies within the target.
  const uint64_t start = shift < 0 ? -shift : 0;
  // With a shift of -5 and 100 blocks in the target, source blocks 5 to 105, end excluded, have a
  // number there.
  const uint64_t end =
      shift > 0 && used.count() < static_cast<uint64_t>(shift) ? 0 : used.count() - shift;
  for (const BitRun run : contents.Runs()) {
    if (order == Order::kPacked) {
      add_homeless(run.from, run.to);
      continue;
    }
    const uint64_t from = std::clamp(start, run.from, run.to);
    const uint64_t to = std::clamp(end, from, run.to);
    add_homeless(run.from, from);
    for (uint64_t at = from; at < to;) {
      // With shift 0, a run of 10 to 20 and target blocks 13 and 14 taken, 10 to 13 and 15 to 20
      // stay, while 13 to 15 becomes homeless.
      const BitRun taken = used.FindSetRun(at + shift, to + shift);
      const uint64_t free_end = taken.from - shift;
      used.SetRange(at + shift, free_end + shift, true);
      at = taken.to - shift;
      add_homeless(free_end, at);
    }
    add_homeless(to, run.to);
  }
  // This waits until everything that can stay is marked; otherwise a homeless run could take the
  // place of a later block that fits where it is.
  ExtBlockAllocator allocator(used);
  for (BitRun run : homeless) {
    while (run.length() > 0) {
      const BitRun place = allocator.TakeRun(run.length());
      moves_.push_back({run.from, place.from, place.length()});
      run.from += place.length();
    }
  }
}

std::vector<BlockMoves::Move>::const_iterator BlockMoves::FindMove(uint64_t block) const {
  return std::ranges::upper_bound(moves_, block, {},
                                  [](const Move& move) { return move.from + move.length; });
}

uint64_t BlockMoves::Find(uint64_t block) const {
  const auto move = FindMove(block);
  return move != moves_.end() && move->from <= block ? move->to + (block - move->from)
                                                     : block + shift_;
}

std::vector<ext::Extent> BlockMoves::Find(const ext::Extent& extent) const {
  std::vector<ext::Extent> found;
  auto move = FindMove(extent.physical);
  for (uint64_t done = 0; done < extent.length;) {
    const uint64_t block = extent.physical + done;
    const uint64_t rest = extent.length - done;
    uint64_t to = block + shift_;
    uint64_t length = rest;
    // With a move of 2 blocks from 13 to 50 and shift 0, an extent at 10 of length 10 becomes 10
    // to 13, 50 to 52 and 15 to 20.
    if (move != moves_.end() && move->from <= block) {
      to = move->to + (block - move->from);
      length = std::min(rest, move->from + move->length - block);
      ++move;
    } else if (move != moves_.end()) {
      length = std::min(rest, move->from - block);
    }
    // Pieces that meet in the target become one again, which saves entries in the extent tree.
    if (!found.empty() && found.back().physical + found.back().length == to) {
      found.back().length += static_cast<uint32_t>(length);
    } else {
      found.push_back({extent.logical + done, to, static_cast<uint32_t>(length), extent.unwritten});
    }
    done += length;
  }
  return found;
}

}  // namespace resizer
