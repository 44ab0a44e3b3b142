#include "image_engine/codec/zlib_codec.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

namespace {

constexpr size_t kLargestStep = 1 << 30;  // zlib counts in 32 bits

// Holds for every level and strategy with the memory level below.
uint64_t ZlibMaxOutputSize(uint64_t size) { return size + size / 1000 + 12; }

constexpr int kWindowBits = 15;
constexpr int kMemoryLevel = 8;

void ThrowIfFailed(ErrorSiteId site, int status, std::string_view what) {
  if (status == Z_MEM_ERROR) throw NotEnoughMemory(site);
  if (status != Z_OK) ThrowInternalError(site, what);
}

// Has zlib work once, on as much as it can count, and moves both spans behind what it did.
int Step(z_stream& stream, int (*process)(z_stream*, int), std::span<const uint8_t>& source,
         std::span<uint8_t>& target) {
  static uint8_t nowhere;  // zlib refuses null, also for a target without room
  const auto source_size = static_cast<uInt>(std::min(source.size(), kLargestStep));
  const auto target_size = static_cast<uInt>(std::min(target.size(), kLargestStep));
  stream.next_in = const_cast<uint8_t*>(source.data());
  stream.avail_in = source_size;
  stream.next_out = target.data() ? target.data() : &nowhere;
  stream.avail_out = target_size;
  const int status = process(&stream, source.size() <= kLargestStep ? Z_FINISH : Z_NO_FLUSH);
  source = source.subspan(source_size - stream.avail_in);
  target = target.subspan(target_size - stream.avail_out);
  return status;
}

// Inflates until the stream or the target ends.
int Inflate(z_stream& stream, std::span<const uint8_t>& source, std::span<uint8_t>& target) {
  int status;
  do {
    status = Step(stream, inflate, source, target);
  } while (status == Z_OK || (status == Z_BUF_ERROR && stream.avail_out == 0 && !target.empty()));
  return status;
}

void ThrowIfDamaged(ErrorSiteId site, int status, std::span<const uint8_t> rest) {
  if (status == Z_MEM_ERROR) throw NotEnoughMemory(site);
  if (status != Z_STREAM_END || !rest.empty()) throw CorruptImage(site);
}

}  // namespace

ZlibCompressor::ZlibCompressor(int level, int strategy) {
  ThrowIfFailed(Here(),
                deflateInit2(&stream_, level, Z_DEFLATED, kWindowBits, kMemoryLevel, strategy),
                "Internal error: deflateInit failed");
}

ZlibCompressor::~ZlibCompressor() { deflateEnd(&stream_); }

uint64_t ZlibCompressor::Process(std::span<const uint8_t> source, std::span<uint8_t> target) {
  ThrowIfFailed(Here(), deflateReset(&stream_), "Internal error: deflateReset failed");
  std::span<uint8_t> room = target;
  int status;
  do {
    status = Step(stream_, deflate, source, room);
  } while (status == Z_OK);
  if (status != Z_STREAM_END) ThrowIfFailed(Here(), status, "Internal error: deflate failed");
  return target.size() - room.size();
}

uint64_t ZlibCompressor::MaxOutputSize(uint64_t size) const { return ZlibMaxOutputSize(size); }

ZlibDecompressor::ZlibDecompressor() {
  ThrowIfFailed(Here(), inflateInit2(&stream_, kWindowBits), "Internal error: inflateInit failed");
}

ZlibDecompressor::~ZlibDecompressor() { inflateEnd(&stream_); }

void ZlibDecompressor::Reset() {
  ThrowIfFailed(Here(), inflateReset(&stream_), "Internal error: inflateReset failed");
}

uint64_t ZlibDecompressor::Process(std::span<const uint8_t> source, std::span<uint8_t> target) {
  Reset();
  std::span<uint8_t> room = target;
  const int status = Inflate(stream_, source, room);
  ThrowIfDamaged(Here(), status, source);
  return target.size() - room.size();
}

uint64_t ZlibDecompressor::ProcessToBuffer(std::span<const uint8_t> source,
                                           std::vector<uint8_t>& target) {
  Reset();
  if (target.size() < source.size()) target.resize(source.size());
  uint64_t produced = 0;
  for (;;) {
    std::span<uint8_t> room = std::span(target).subspan(produced);
    const int status = Inflate(stream_, source, room);
    produced = target.size() - room.size();
    if (status != Z_BUF_ERROR || !room.empty()) {
      ThrowIfDamaged(Here(), status, source);
      return produced;
    }
    target.resize(std::max<uint64_t>(2 * produced, 1));
  }
}

uint64_t ZlibDecompressor::MaxOutputSize(uint64_t size) const { return ZlibMaxOutputSize(size); }

}  // namespace resizer
