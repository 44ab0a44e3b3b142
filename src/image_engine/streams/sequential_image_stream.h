// Reads a partition whose chunks lie whole in the image's stream. Refuses to write and to commit.
//
// The chunk that was read last stays decompressed, so reading on inside it costs a copy.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "file_access/streams.h"
#include "image_engine/compressor.h"
#include "image_engine/streams/chunk_maps.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

class SequentialImageStream : public ImageStream {
 public:
  // `image` and `resolver` outlive the stream. Without a resolver, a deduplicated partition opens,
  // but its data cannot be read.
  SequentialImageStream(ri_file& image, ChunkIndex index, const PartitionSectors& sectors,
                        DeduplicationResolver* resolver);

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override;

  uint64_t GetChunkCount() const override { return map_.chunks.size(); }
  uint32_t GetCompressionId() const override { return map_.compression; }
  uint32_t GetChunkStoredSize(uint64_t chunk) override { return FindChunk(chunk).size; }
  uint64_t GetChunkPosition(uint64_t chunk) override { return FindChunk(chunk).position; }
  uint32_t ReadStoredChunk(uint64_t chunk, std::span<uint8_t> buffer) override;
  void Preload() override;
  bool IsDeduplicated() const override { return map_.deduplicated; }
  DeduplicationResolver* GetDeduplicationResolver() override;

 private:
  static constexpr uint64_t kNoChunk = ~uint64_t{0};

  // Throws for a size that no stored chunk has.
  ChunkEntry FindChunk(uint64_t chunk) const;
  void ReadRecord(const ChunkEntry& entry, uint8_t* target);
  void LoadChunk(uint64_t chunk, const ChunkEntry& entry);
  std::span<const uint8_t> bitmap() const;

  ri_file& image_;
  const SequentialChunkMap map_;
  DeduplicationResolver* const resolver_;
  const std::unique_ptr<Compressor> decompressor_;
  const uint64_t reference_bytes_;  // that a deduplicated chunk may have beside its data
  const uint64_t largest_record_;

  // Not filled with zeros: an image may claim chunks that are far larger than what it holds.
  const std::unique_ptr<uint8_t[]> record_;  // the current chunk as it is stored
  const std::unique_ptr<uint8_t[]> data_;    // the same decompressed, without its bitmap
  uint64_t current_ = kNoChunk;
};

}  // namespace resizer
