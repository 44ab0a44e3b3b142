/*
 * Turns the numbers of `compression` into codecs and holds what these have in common: the default
 * way to fill a growing buffer, and the checksum.
 */
#include "image_engine/compressor.h"

#include <libdeflate.h>
#include <zlib.h>

#include "fs_processors/errors.h"
#include "image_engine/codec/fast_codec.h"
#include "image_engine/codec/stored_codec.h"
#include "image_engine/codec/zlib_codec.h"

namespace resizer {

uint64_t Compressor::ProcessToBuffer(std::span<const uint8_t> source,
                                     std::vector<uint8_t>& target) {
  const uint64_t room = MaxOutputSize(source.size());
  // The buffer only grows, so one that is used again is seldom allocated anew.
  if (target.size() < room) target.resize(room);
  return Process(source, target);
}

std::unique_ptr<Compressor> CreateCompressor(uint32_t compression) {
  if (compression == compression::kStored) return std::make_unique<StoredCompressor>();
  if (compression == compression::kFast) return std::make_unique<FastCompressor>();
  if (compression == compression::kHuffmanOnly) {
    return std::make_unique<ZlibCompressor>(Z_BEST_SPEED, Z_HUFFMAN_ONLY);
  }
  // Stored data has been dealt with above, which leaves 1 to 10 here: 1 becomes level 0, 7 level 6
  // and 10 level 9.
  if (compression < compression::kHuffmanOnly) {
    return std::make_unique<ZlibCompressor>(compression - compression::kZlib, Z_DEFAULT_STRATEGY);
  }
  ThrowInternalError(Here(), "Internal error: unknown compression algorithm in CreateCompressor");
}

std::unique_ptr<Compressor> CreateDecompressor(uint32_t compression) {
  if (compression == compression::kStored) return std::make_unique<StoredDecompressor>();
  // What the levels, kHuffmanOnly and kFast write is read by the same decompressor.
  if (compression <= compression::kFast) return std::make_unique<ZlibDecompressor>();
  ThrowInternalError(Here(), "Internal error: unknown decompression algorithm");
}

uint32_t Adler32Large(std::span<const uint8_t> data) {
  // An Adler-32 starts from 1, which is also the sum of no data.
  return libdeflate_adler32(1, data.data(), data.size());
}

}  // namespace resizer
