// Byte ranges that are about to be read, merged where they touch.
#pragma once

#include <cstdint>
#include <map>

#include "file_access/streams.h"

namespace resizer {

class RangeSet {
 public:
  // Ranges without bytes are left out.
  void Insert(uint64_t start, uint64_t length);

  const std::map<uint64_t, uint64_t>& ranges() const { return ranges_; }  // start to end

 private:
  std::map<uint64_t, uint64_t> ranges_;
};

// Asks the archive to have the ranges at hand; archives that cannot do that are left alone.
void PreloadRanges(ri_file& stream, const RangeSet& set);

}  // namespace resizer
