#include "image_engine/codec/fast_codec.h"

#include <algorithm>
#include <cstring>

#include "fs_processors/errors.h"
#include "image_engine/codec/fast_deflate.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

constexpr uint8_t kZlibHeader[] = {0x78, 0x01};
constexpr size_t kStoredBlockSize = 0xffff;  // the most that deflate allows
constexpr size_t kStoredHeaderSize = 5;

uint8_t* WriteStoredBlocks(std::span<const uint8_t> source, uint8_t* out) {
  while (!source.empty()) {
    const auto size = static_cast<uint16_t>(std::min(source.size(), kStoredBlockSize));
    out[0] = size == source.size();  // the last block says so
    StoreLe<uint16_t>(out + 1, size);
    StoreLe<uint16_t>(out + 3, static_cast<uint16_t>(~size));
    std::memcpy(out + kStoredHeaderSize, source.data(), size);
    out += kStoredHeaderSize + size;
    source = source.subspan(size);
  }
  return out;
}

}  // namespace

uint64_t FastCompressor::Process(std::span<const uint8_t> source, std::span<uint8_t> target) {
  if (target.size() < MaxOutputSize(source.size())) {
    ThrowInternalError(Here(), "Internal error: FastZipCompressor destination buffer too small");
  }
  uint8_t* const data = std::ranges::copy(kZlibHeader, target.data()).out;

  // Compressing ends where it takes more room than stored blocks.
  const size_t full_blocks = source.empty() ? 0 : (source.size() - 1) / kStoredBlockSize;
  uint8_t* const limit = data + source.size() + full_blocks * kStoredHeaderSize + 2;
  uint8_t* end = FastDeflateEncode(source, data, limit);
  if (!end) end = WriteStoredBlocks(source, data);

  const uint32_t checksum = Adler32Large(source);
  for (int shift = 24; shift >= 0; shift -= 8) *end++ = static_cast<uint8_t>(checksum >> shift);
  return static_cast<uint64_t>(end - target.data());
}

// 13107 * 5 bytes are a stored block, and 11 is header, checksum and the last block's header.
uint64_t FastCompressor::MaxOutputSize(uint64_t size) const { return size + size / 13107 + 11; }

}  // namespace resizer
