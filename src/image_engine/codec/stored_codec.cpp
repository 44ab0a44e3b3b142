/*
 * Adds a 4-byte Adler-32 to data that is copied as it is; the decompressor splits these bytes off
 * again and copies the rest once the sum agrees.
 */
#include "image_engine/codec/stored_codec.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

constexpr uint64_t kChecksumSize = 4;

}  // namespace

uint64_t StoredCompressor::Process(std::span<const uint8_t> source, std::span<uint8_t> target) {
  if (target.size() < MaxOutputSize(source.size())) {
    ThrowInternalError(Here(),
                       "Internal error: UncompressedCompressor destination buffer too small");
  }
  std::ranges::copy(source, target.begin());
  StoreLe(target.data() + source.size(), Adler32Large(source));
  return source.size() + kChecksumSize;
}

uint64_t StoredCompressor::MaxOutputSize(uint64_t size) const { return size + kChecksumSize; }

uint64_t StoredDecompressor::Process(std::span<const uint8_t> source, std::span<uint8_t> target) {
  // Without this a block of 3 bytes would make the unsigned subtraction below wrap round.
  if (source.size() < kChecksumSize) throw CorruptImage(Here());
  const std::span<const uint8_t> data = source.first(source.size() - kChecksumSize);
  // Size and checksum are tested before the copy, so a refused block leaves `target` as it was.
  if (data.size() > target.size() ||
      Adler32Large(data) != LoadLe<uint32_t>(source.last(kChecksumSize).data())) {
    throw CorruptImage(Here());
  }
  std::ranges::copy(data, target.begin());
  return data.size();
}

uint64_t StoredDecompressor::MaxOutputSize(uint64_t size) const { return size + kChecksumSize; }

}  // namespace resizer
