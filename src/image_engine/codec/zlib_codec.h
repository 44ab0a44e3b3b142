// Data as a zlib stream (RFC 1950).
#pragma once

#include <zlib.h>

#include "image_engine/compressor.h"

namespace resizer {

class ZlibCompressor : public Compressor {
 public:
  // zlib's own numbers.
  ZlibCompressor(int level, int strategy);
  ~ZlibCompressor() override;

  uint64_t Process(std::span<const uint8_t> source, std::span<uint8_t> target) override;
  uint64_t MaxOutputSize(uint64_t size) const override;

 private:
  z_stream stream_{};
};

// Reads what any deflate encoder wrote.
class ZlibDecompressor : public Compressor {
 public:
  ZlibDecompressor();
  ~ZlibDecompressor() override;

  uint64_t Process(std::span<const uint8_t> source, std::span<uint8_t> target) override;
  uint64_t ProcessToBuffer(std::span<const uint8_t> source, std::vector<uint8_t>& target) override;
  uint64_t MaxOutputSize(uint64_t size) const override;

 private:
  void Reset();

  z_stream stream_{};
};

}  // namespace resizer
