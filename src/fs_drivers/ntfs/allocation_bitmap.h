// One bit for each cluster, file record or index record: whether it is in use. The bits are the
// value of an attribute and stay on the volume.
//
// Searches go on where the last one ended; what is freed before that place moves it back.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/bitmap.h"

namespace ntfs {

class NTFSDriver;
class Stream;

class AllocationBitmap {
 public:
  // Bits from `limit` on do not count. `first` is the lowest one that is given out.
  AllocationBitmap(NTFSDriver& driver, Stream& bits, uint64_t limit = kNotFound,
                   uint64_t first = 0);

  // Up to `count` free units, now in use, in runs. Fewer when there are no more. `count` and the
  // length of each run are multiples of `multiple`; so is where they begin, unless that costs room.
  std::vector<BitRun> Allocate(uint64_t count, uint64_t multiple = 1);

  void Take(BitRun run);
  void Free(BitRun run);
  uint64_t CountFree();
  // The first free unit from `position` on, or kNotFound.
  uint64_t FindFree(uint64_t position);

  void SetLimit(uint64_t limit);

 private:
  struct Chunk;

  uint64_t Limit();
  void Change(BitRun run, bool used);
  void ForgetIfUndone();
  // The next free run from `position` on, at most `longest`; empty when there is none. `chunk` is
  // what the search before it, if any, has read last.
  BitRun FindRun(uint64_t position, uint64_t longest, Chunk& chunk);

  NTFSDriver& driver_;
  Stream& bits_;
  uint64_t limit_;
  const uint64_t first_;
  uint64_t next_;                    // below it, all is in use
  uint64_t too_long_ = kNotFound;    // no free run has so many units
  uint64_t free_count_ = kNotFound;  // unknown
  uint64_t undone_ = 0;
};

}  // namespace ntfs
