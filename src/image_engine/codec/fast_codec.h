// Compresses with a deflate encoder of our own, which trades size for speed. What it writes is a
// zlib stream like any other.
#pragma once

#include "image_engine/compressor.h"

namespace resizer {

class FastCompressor : public Compressor {
 public:
  uint64_t Process(std::span<const uint8_t> source, std::span<uint8_t> target) override;
  uint64_t MaxOutputSize(uint64_t size) const override;
};

}  // namespace resizer
