// Where the blocks of a copied file system go. Whatever can keeps its place; the others go to where
// the target has room.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "fs_formats/bitmap.h"
#include "fs_formats/ext/extent_list.h"

namespace resizer {

class BlockMoves {
 public:
  enum class Order {
    kAsTheyLie,
    kPacked,  // all move together: what was in one piece falls apart only where `used` parts it
  };

  BlockMoves() = default;
  // `contents` are blocks of the source. A block that keeps its place gets a number that is higher
  // by `shift`: the target may start elsewhere on the same drive. `used` are the blocks of the
  // target that are taken; all that come are added. DiskFull when there is no room for them.
  BlockMoves(const Bitmap& contents, int64_t shift, Bitmap& used, Order order);

  // Of a block in `contents`.
  uint64_t Find(uint64_t block) const;
  // The same for an extent, which may fall apart.
  std::vector<ext::Extent> Find(const ext::Extent& extent) const;

  bool KeepsNumbers() const { return moves_.empty() && shift_ == 0; }
  bool MovesAny() const { return !moves_.empty(); }

 private:
  struct Move {
    uint64_t from;
    uint64_t to;
    uint64_t length;
  };

  // The first move that ends behind the block.
  std::vector<Move>::const_iterator FindMove(uint64_t block) const;

  int64_t shift_ = 0;
  std::vector<Move> moves_;  // sorted
};

}  // namespace resizer
