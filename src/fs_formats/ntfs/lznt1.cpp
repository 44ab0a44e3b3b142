#include "fs_formats/ntfs/lznt1.h"

#include <algorithm>

#include "kernel/bytes.h"

namespace ntfs {

namespace {

constexpr size_t kChunkSize = 4096;  // of the output
constexpr uint16_t kCompressed = 0x8000;

// Decodes the data of one chunk into `output`, which holds zeros, as far as it can be read.
void DecompressChunk(std::span<const uint8_t> input, std::span<uint8_t> output) {
  size_t in = 0;
  size_t out = 0;
  unsigned length_bits = 12;  // of a reference; the farther a chunk is, the fewer
  while (in < input.size()) {
    const uint8_t tags = input[in++];
    for (unsigned item = 0; item < 8; ++item) {
      if (out == output.size() || in == input.size()) return;
      if ((tags >> item & 1) == 0) {
        output[out++] = input[in++];
        continue;
      }
      if (input.size() - in < 2) return;
      while ((size_t{65536} >> length_bits) < out) --length_bits;
      const auto reference = LoadLe<uint16_t>(&input[in]);
      in += 2;
      const size_t distance = (reference >> length_bits) + 1;
      const size_t length = (reference & ((1u << length_bits) - 1)) + 3;
      if (distance > out) return;
      const size_t end = out + std::min(length, output.size() - out);
      for (; out < end; ++out) output[out] = output[out - distance];  // may overlap
    }
  }
}

}  // namespace

void DecompressLznt1(std::span<const uint8_t> input, std::span<uint8_t> output) {
  std::ranges::fill(output, 0);
  while (!output.empty() && input.size() >= 3) {
    const auto header = LoadLe<uint16_t>(input.data());
    input = input.subspan(2);
    const size_t produced = std::min(output.size(), kChunkSize);
    size_t consumed = std::min<size_t>(input.size(), (header & 0xfff) + 1);
    if (header & kCompressed) {
      DecompressChunk(input.first(consumed), output.first(produced));
    } else {
      if ((header & 0xfff) != 0xfff) return;  // the end, or no chunk
      consumed = std::min(consumed, produced);
      std::copy_n(input.begin(), consumed, output.begin());
    }
    input = input.subspan(consumed);
    output = output.subspan(produced);
  }
}

}  // namespace ntfs
