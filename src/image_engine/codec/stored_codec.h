// Data in the clear, followed by its Adler-32 as a little-endian number of 4 bytes.
#pragma once

#include "image_engine/compressor.h"

namespace resizer {

class StoredCompressor : public Compressor {
 public:
  uint64_t Process(std::span<const uint8_t> source, std::span<uint8_t> target) override;
  uint64_t MaxOutputSize(uint64_t size) const override;
};

class StoredDecompressor : public Compressor {
 public:
  uint64_t Process(std::span<const uint8_t> source, std::span<uint8_t> target) override;
  uint64_t MaxOutputSize(uint64_t size) const override;
};

}  // namespace resizer
