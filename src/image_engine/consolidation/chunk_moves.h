// Where the chunks of an image go while points in time are copied to another one. Items have chunks
// in common: each is copied once.
#pragma once

#include <cstdint>
#include <vector>

namespace resizer {

struct ChunkMove {
  static constexpr uint64_t kNotYet = ~uint64_t{0};

  uint64_t from;
  uint64_t to = kNotYet;
  uint32_t size;
  uint32_t new_size = 0;
};

class ChunkMoves {
 public:
  // Takes chunks in any order; Sort comes before the first Find. Throws CorruptImage when two
  // chunks begin at one place and differ.
  void Add(uint64_t from, uint32_t size) { moves_.push_back({.from = from, .size = size}); }
  void Sort();

  // The chunk at that place, which was added.
  ChunkMove& Find(uint64_t from);

  uint64_t TotalSize() const;

 private:
  std::vector<ChunkMove> moves_;
};

}  // namespace resizer
