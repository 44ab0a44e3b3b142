/*
 * Gathers chunks unsorted, then sorts them once by their old place so that Find can search by
 * halves. Callers fill in `to` and `new_size` through Find's reference, which leaves the order
 * intact.
 */
#include "image_engine/consolidation/chunk_moves.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

void ChunkMoves::Sort() {
  std::ranges::sort(moves_, {}, &ChunkMove::from);
  const auto same_place = [](const ChunkMove& a, const ChunkMove& b) { return a.from == b.from; };
  const auto differ = [&](const ChunkMove& a, const ChunkMove& b) {
    return same_place(a, b) && a.size != b.size;
  };
  // Has to come before unique, which keeps the first of several and would hide that another has a
  // different size.
  if (std::ranges::adjacent_find(moves_, differ) != moves_.end()) throw CorruptImage(Here());
  const auto repeated = std::ranges::unique(moves_, same_place);
  moves_.erase(repeated.begin(), repeated.end());
}

ChunkMove& ChunkMoves::Find(uint64_t from) {
  const auto found = std::ranges::lower_bound(moves_, from, {}, &ChunkMove::from);
  if (found == moves_.end() || found->from != from) {
    ThrowInternalError(Here(), "Internal error: chunk must exist");
  }
  return *found;
}

uint64_t ChunkMoves::TotalSize() const {
  uint64_t size = 0;
  for (const ChunkMove& move : moves_) size += move.size;
  return size;
}

}  // namespace resizer
