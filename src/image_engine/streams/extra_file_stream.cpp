/*
 * Presents a file stored as compressed chunks of equal size as a seekable stream. A read is cut at
 * chunk borders, and each part comes from the one decompressed chunk that the stream keeps, loaded
 * when another is needed. Seeking only moves the position, without the lock and without touching
 * the image. A file of size 0 gets a stream of its own that never looks at the image.
 */
#include "image_engine/streams/extra_file_stream.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "fs_processors/errors.h"
#include "image_engine/compressor.h"
#include "image_engine/streams/chunk_maps.h"

namespace resizer {

namespace {

class ExtraFileInputStream final : public ri_file {
 public:
  ExtraFileInputStream(ri_file& image, CriticalSection& lock, ExtraFileChunkMap map, uint64_t size)
      : image_(image),
        lock_(lock),
        map_(std::move(map)),
        size_(size),
        decompressor_(CreateDecompressor(map_.compression)) {}

  void read(void* buffer, uint64_t count, uint64_t& done) override {
    done = 0;
    // Seeking checks nothing, so the position may lie before the start; such a read delivers no
    // bytes.
    if (position_ < 0) return;
    RecordErrors(*this, [&] {
      const CriticalSectionGuard guard(lock_);
      auto* target = static_cast<uint8_t*>(buffer);
      while (done < count) {
        const uint64_t part = ReadPart(target + done, count - done);
        if (part == 0) return;
        // Position and count move on after each part, so when a later chunk fails, `done` still
        // tells how much was delivered.
        position_ += static_cast<int64_t>(part);
        done += part;
      }
    });
  }

  uint64_t seek_set(uint64_t position) override {
    return position_ = static_cast<int64_t>(position);
  }
  uint64_t seek_cur(int64_t delta) override {
    // A negative delta wraps around as an unsigned number and still comes out right: from 10, a
    // delta of -3 gives 7.
    return seek_set(static_cast<uint64_t>(position_) + delta);
  }
  uint64_t seek_end(int64_t delta) override { return seek_set(size_ + delta); }

 private:
  static constexpr uint64_t kNoChunk = ~uint64_t{0};

  // From the position on, as far as one chunk goes; 0 at the end.
  uint64_t ReadPart(uint8_t* target, uint64_t count) {
    const auto position = static_cast<uint64_t>(position_);
    // With chunks of 100 bytes, position 250 is offset 50 of chunk 2.
    const uint64_t chunk = position / map_.chunk_size;
    const uint64_t offset = position % map_.chunk_size;
    if (position >= size_ || chunk >= map_.chunks.size()) return 0;
    LoadChunk(chunk);
    // The last chunk may be shorter than the others; behind its data the read ends, and the
    // subtraction below would wrap.
    if (offset >= length_) return 0;
    const uint64_t part = std::min(count, length_ - offset);
    std::memcpy(target, &data_[offset], part);
    return part;
  }

  void LoadChunk(uint64_t chunk) {
    if (chunk == current_) return;
    const ChunkEntry& entry = map_.chunks[chunk];
    // Every chunk of a file must have data, so an empty entry is corrupt here and does not stand
    // for zeros.
    if (entry.size == 0 || entry.size > decompressor_->MaxOutputSize(map_.chunk_size)) {
      throw CorruptImage(Here());
    }
    const std::vector<uint8_t> record = ReadBytes(image_, {entry.position, entry.size});
    // `data_` and `length_` change below; a failure must not leave the old chunk's number on them.
    current_ = kNoChunk;
    data_.resize(map_.chunk_size);
    length_ = decompressor_->Process(record, data_);
    // The last one is as long as the file was when its end was read.
    const bool is_last = chunk + 1 == map_.chunks.size();
    // A short chunk in the middle would shift nothing but leave a hole, since places are computed
    // from the full chunk size.
    if (!is_last && length_ != map_.chunk_size) throw CorruptImage(Here());
    current_ = chunk;
  }

  ri_file& image_;
  CriticalSection& lock_;
  const ExtraFileChunkMap map_;
  const uint64_t size_;
  const std::unique_ptr<Compressor> decompressor_;
  int64_t position_ = 0;
  std::vector<uint8_t> data_;  // of the current chunk
  uint64_t length_ = 0;
  uint64_t current_ = kNoChunk;
};

// Each read gives 0 bytes and each seek stays at 0.
class EmptyFile final : public ri_file {
 public:
  void read(void*, uint64_t, uint64_t& done) override { done = 0; }
  uint64_t seek_set(uint64_t) override { return 0; }
  uint64_t seek_cur(int64_t) override { return 0; }
  uint64_t seek_end(int64_t) override { return 0; }
};

}  // namespace

std::unique_ptr<ri_file> OpenExtraFileStream(ri_file& image, CriticalSection& lock,
                                             ImageRange chunk_index, uint64_t size) {
  // Comes before the index is read, as an empty file may have none.
  if (size == 0) return std::make_unique<EmptyFile>();
  ChunkIndex index = ReadChunkIndex(image, chunk_index);
  return std::make_unique<ExtraFileInputStream>(image, lock, LoadExtraFileChunkMap(index), size);
}

}  // namespace resizer
