/*
 * Writes zlib streams with zlib and reads them with libdeflate. The compressor keeps one z_stream
 * for its lifetime and resets it for each block, then has Deflate work in steps until the stream
 * ends. The decompressor hands a whole block to Inflate, which tells a target that is too small
 * from a damaged block; Process refuses both, while ProcessToBuffer answers the first with a
 * larger buffer.
 */
#include "image_engine/codec/zlib_codec.h"

#include <algorithm>
#include <optional>

#include "fs_processors/errors.h"

namespace resizer {

namespace {

constexpr size_t kLargestStep = 1 << 30;  // zlib counts in 32 bits

// Holds for every level and strategy with the memory level below.
uint64_t ZlibMaxOutputSize(uint64_t size) { return size + size / 1000 + 12; }

// A positive number makes zlib write its own header and checksum around the deflate data.
constexpr int kWindowBits = 15;
constexpr int kMemoryLevel = 8;

void ThrowIfFailed(ErrorSiteId site, int status, std::string_view what) {
  if (status == Z_MEM_ERROR) throw NotEnoughMemory(site);
  if (status != Z_OK) ThrowInternalError(site, what);
}

// Has zlib work once, on as much as it can count, and moves both spans behind what it did.
int Deflate(z_stream& stream, std::span<const uint8_t>& source, std::span<uint8_t>& target) {
  static uint8_t nowhere;  // zlib refuses null, also for a target without room
  const auto source_size = static_cast<uInt>(std::min(source.size(), kLargestStep));
  const auto target_size = static_cast<uInt>(std::min(target.size(), kLargestStep));
  stream.next_in = const_cast<uint8_t*>(source.data());
  stream.avail_in = source_size;
  stream.next_out = target.data() ? target.data() : &nowhere;
  stream.avail_out = target_size;
  // Z_FINISH may only come with the last of the input. Given enough room, 2.5 GiB go in as 1 GiB
  // and 1 GiB without a flush and 0.5 GiB with Z_FINISH.
  const int status = deflate(&stream, source.size() <= kLargestStep ? Z_FINISH : Z_NO_FLUSH);
  // zlib counts avail_in and avail_out down, so the differences are what this step read and wrote.
  source = source.subspan(source_size - stream.avail_in);
  target = target.subspan(target_size - stream.avail_out);
  return status;
}

// Nothing when the target is too small.
std::optional<uint64_t> Inflate(libdeflate_decompressor& decoder, std::span<const uint8_t> source,
                                std::span<uint8_t> target) {
  size_t read = 0;
  size_t written = 0;
  const libdeflate_result result = libdeflate_zlib_decompress_ex(
      &decoder, source.data(), source.size(), target.data(), target.size(), &read, &written);
  if (result == LIBDEFLATE_INSUFFICIENT_SPACE) return std::nullopt;
  // The stream may end before the source does; bytes left over count as damage.
  if (result != LIBDEFLATE_SUCCESS || read != source.size()) throw CorruptImage(Here());
  return written;
}

}  // namespace

ZlibCompressor::ZlibCompressor(int level, int strategy) {
  ThrowIfFailed(Here(),
                deflateInit2(&stream_, level, Z_DEFLATED, kWindowBits, kMemoryLevel, strategy),
                "Internal error: deflateInit failed");
}

ZlibCompressor::~ZlibCompressor() { deflateEnd(&stream_); }

uint64_t ZlibCompressor::Process(std::span<const uint8_t> source, std::span<uint8_t> target) {
  // Clears what an earlier block left, also one that failed halfway, and keeps the memory and the
  // level.
  ThrowIfFailed(Here(), deflateReset(&stream_), "Internal error: deflateReset failed");
  std::span<uint8_t> room = target;
  int status;
  do {
    // Z_OK means that there is more to do. Once the target is full, the next call answers
    // Z_BUF_ERROR, which ends the loop and becomes an internal error below.
    status = Deflate(stream_, source, room);
  } while (status == Z_OK);
  if (status != Z_STREAM_END) ThrowIfFailed(Here(), status, "Internal error: deflate failed");
  return target.size() - room.size();
}

uint64_t ZlibCompressor::MaxOutputSize(uint64_t size) const { return ZlibMaxOutputSize(size); }

ZlibDecompressor::ZlibDecompressor() : decoder_(libdeflate_alloc_decompressor()) {
  if (!decoder_) throw NotEnoughMemory(Here());
}

uint64_t ZlibDecompressor::Process(std::span<const uint8_t> source, std::span<uint8_t> target) {
  const std::optional<uint64_t> size = Inflate(*decoder_, source, target);
  if (!size) throw CorruptImage(Here());
  return *size;
}

uint64_t ZlibDecompressor::ProcessToBuffer(std::span<const uint8_t> source,
                                           std::vector<uint8_t>& target) {
  // MaxOutputSize tells nothing about how large the data gets, so sizes are tried, each time from
  // the start of the block. 100 bytes that hold 350 are tried with 100, 200 and 400.
  if (target.size() < source.size()) target.resize(source.size());
  while (true) {
    if (const std::optional<uint64_t> size = Inflate(*decoder_, source, target)) return *size;
    // Doubling an empty buffer would leave it empty and the loop without an end, hence at least 1.
    target.resize(std::max<uint64_t>(2 * target.size(), 1));
  }
}

uint64_t ZlibDecompressor::MaxOutputSize(uint64_t size) const { return ZlibMaxOutputSize(size); }

}  // namespace resizer
