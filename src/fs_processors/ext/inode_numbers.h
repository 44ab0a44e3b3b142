// The numbers that inodes get in a copied file system: their own, unless it has too few inodes for
// that. Then the ones behind its end take the first free numbers.
#pragma once

#include <functional>

#include "fs_formats/bitmap.h"

namespace resizer {

class InodeNumbers {
 public:
  // `used` are those of the source and outlives this. `count` is enough for all of them.
  InodeNumbers(const Bitmap& used, uint32_t reserved, uint32_t count);
  InodeNumbers(const InodeNumbers&) = delete;

  uint32_t Find(uint32_t inode) const;
  bool MovesAny() const { return moves_any_; }
  // Calls `use` with the old and the new number of each that gets another one, in order of both.
  void ForEachMoved(const std::function<void(uint32_t from, uint32_t to)>& use) const;

  // Those in use in the target.
  Bitmap GetUsed() const;

 private:
  const Bitmap& used_;
  const uint32_t reserved_;
  const uint32_t count_;
  bool moves_any_ = false;
  IndexedBitmap index_;
};

}  // namespace resizer
