// Finds out whether stored chunks unpack to what their item says.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "encryption/md5.h"
#include "fs_processors/job_queue.h"
#include "image_engine/compressor.h"
#include "image_engine/streams/chunk_maps.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

// How an item's chunks are made.
struct ChunkFormat {
  enum class Kind { kPartition, kDisk, kExtraFile };
  enum class Digest { kNone, kOfBitmap, kOfBitmapAndData };

  Kind kind;
  ChunkGeometry geometry;  // of a partition
  uint32_t unit_size = 1;  // bytes that a chunk of a disk is a multiple of
  uint64_t largest_data;   // bytes that a chunk unpacks to, at most
  bool is_full = false;    // it always unpacks to that
  uint32_t compression;
  bool deduplicated = false;
  Digest digest = Digest::kNone;  // that is known of each chunk

  // Whether a chunk can belong to items of both formats.
  bool Shares(const ChunkFormat& other) const {
    return kind == other.kind && unit_size == other.unit_size &&
           geometry.block_bytes() == other.geometry.block_bytes() &&
           largest_data == other.largest_data && compression == other.compression &&
           deduplicated == other.deduplicated;
  }
};

ChunkFormat FormatOf(const SequentialChunkMap& map);
ChunkFormat FormatOf(const DiskChunkMap& map);
ChunkFormat FormatOf(const ExtraFileChunkMap& map);

// The size of the largest chunk that can be stored.
uint64_t LargestRecord(const ChunkFormat& format);

struct CheckJob : JobQueue::Job {
  const ChunkFormat* format;
  std::vector<uint8_t> record;
  Md5::Digest digest{};
};

// Throws CorruptImage for a damaged chunk.
class ChunkChecker : public JobQueue::Thread {
 public:
  explicit ChunkChecker(DeduplicationResolver* resolver) : resolver_(resolver) {}

  void Process(JobQueue::Job& job) override;
  std::unique_ptr<Thread> Clone() override { return std::make_unique<ChunkChecker>(resolver_); }

 private:
  void CheckPartitionChunk(const CheckJob& chunk);
  Compressor& GetDecompressor(uint32_t compression);

  DeduplicationResolver* const resolver_;
  std::unique_ptr<Compressor> decompressors_[2];  // of stored and of compressed data
  std::vector<uint8_t> data_;
};

}  // namespace resizer
