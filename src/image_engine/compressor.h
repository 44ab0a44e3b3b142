// The codecs of an image's data. An image tells for each item which one it needs.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace resizer {

// How data is compressed when it is written. Stored images only tell kStored from the rest, which
// one decompressor reads.
namespace compression {
inline constexpr uint32_t kStored = 0;  // in the clear, with a checksum
inline constexpr uint32_t kZlib = 1;    // and up to 10: zlib's levels 0 to 9
inline constexpr uint32_t kHuffmanOnly = 11;
inline constexpr uint32_t kFast = 12;
}  // namespace compression

// A compressor or a decompressor. Each call is a block of its own; after a failed one the next
// starts afresh. Used by one thread at a time.
class Compressor {
 public:
  virtual ~Compressor() = default;

  // Answers how many bytes of `target` it filled. A decompressor throws CorruptImage for a block
  // that is damaged, too large for `target` or followed by anything.
  virtual uint64_t Process(std::span<const uint8_t> source, std::span<uint8_t> target) = 0;

  // The same with a target that grows as needed. Bytes behind the answered count mean nothing.
  virtual uint64_t ProcessToBuffer(std::span<const uint8_t> source, std::vector<uint8_t>& target);

  // The room that compressing `size` bytes can take; of a decompressor, the largest block that
  // holds `size` bytes.
  virtual uint64_t MaxOutputSize(uint64_t size) const = 0;
};

// Any number above kFast is an internal error.
std::unique_ptr<Compressor> CreateCompressor(uint32_t compression);
std::unique_ptr<Compressor> CreateDecompressor(uint32_t compression);

// The Adler-32 checksum (RFC 1950) of a buffer of any size.
uint32_t Adler32Large(std::span<const uint8_t> data);

}  // namespace resizer
