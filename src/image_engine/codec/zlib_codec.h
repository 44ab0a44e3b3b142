// Data as a zlib stream (RFC 1950).
#pragma once

#include <libdeflate.h>
#include <zlib.h>

#include <memory>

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

// Reads what any deflate encoder wrote. Blocks are whole in memory, which is worth half the time. A
// damaged one is refused, unless its data comes out unchanged: the checksum tells.
class ZlibDecompressor : public Compressor {
 public:
  ZlibDecompressor();

  uint64_t Process(std::span<const uint8_t> source, std::span<uint8_t> target) override;
  uint64_t ProcessToBuffer(std::span<const uint8_t> source, std::vector<uint8_t>& target) override;
  uint64_t MaxOutputSize(uint64_t size) const override;

 private:
  struct Free {
    void operator()(libdeflate_decompressor* decoder) const {
      libdeflate_free_decompressor(decoder);
    }
  };

  const std::unique_ptr<libdeflate_decompressor, Free> decoder_;
};

}  // namespace resizer
