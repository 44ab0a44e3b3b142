// A partition inside an image, as a device of sectors and as the chunks that it is stored in.
//
// A stored chunk is a bitmap, bit b set when block b is present, and the compressed data of the
// present blocks, one behind the other. An absent block reads as zeros.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "fs_formats/sector_device.h"
#include "image_engine/chunk_geometry.h"
#include "image_engine/chunk_transformer.h"

namespace resizer {

// Io keeps the rules of its base: it never throws. All other operations throw. Used by one thread
// at a time.
class ImageStream : public Fdisk::SimpleDisk {
 public:
  const ChunkGeometry& chunk_geometry() const { return geometry_; }

  // Chunks that the stream's table covers. Those behind read as zeros.
  virtual uint64_t GetChunkCount() const = 0;
  virtual uint32_t GetCompressionId() const = 0;

  virtual bool IsChunkStored(uint64_t chunk) { return GetChunkStoredSize(chunk) != 0; }
  // The first one that is stored, from `chunk` on; GetChunkCount when there is none.
  virtual uint64_t FindStoredChunk(uint64_t chunk) {
    while (chunk < GetChunkCount() && !IsChunkStored(chunk)) ++chunk;
    return chunk;
  }
  template <typename Visit>
  void ForEachStoredChunk(Visit&& visit) {
    const uint64_t count = GetChunkCount();
    for (uint64_t chunk = FindStoredChunk(0); chunk < count; chunk = FindStoredChunk(chunk + 1)) {
      visit(chunk);
    }
  }
  // Bytes of a stored chunk; 0 when it is not stored.
  virtual uint32_t GetChunkStoredSize(uint64_t chunk) = 0;
  // Where it lies in the image, as a byte; for chunks that are stored.
  virtual uint64_t GetChunkPosition(uint64_t chunk) = 0;
  // Copies a stored chunk and answers its size. `buffer` holds GetChunkStoredSize bytes, and at
  // least a bitmap, which is what comes for a chunk that is not stored.
  virtual uint32_t ReadStoredChunk(uint64_t chunk, std::span<uint8_t> buffer) = 0;

  // Asks the archive to have everything at hand that the stream may read.
  virtual void Preload() = 0;

  virtual bool IsDeduplicated() const { return false; }
  // What decompressed chunks must go through; null: nothing. Throws DedupInvalid when there is
  // something, but the stream was opened without it.
  virtual DeduplicationResolver* GetDeduplicationResolver() { return nullptr; }

 protected:
  // Comes before anything else. Throws CorruptImage for a size that cannot be.
  void SetLayout(const ChunkGeometry& geometry, uint64_t sector_count) {
    geometry.CheckSectorCount(sector_count);
    geometry_ = geometry;
    SetSize(geometry.sector_size(), sector_count);
  }

  // Throws the internal errors for a range that is not inside the stream. One without sectors
  // always is.
  void CheckRange(uint64_t position, uint64_t count) const;

  // Calls `serve(chunk, first_sector, count)` for each chunk that a range has a part in.
  template <typename Serve>
  void ForEachChunk(uint64_t position, uint64_t count, Serve&& serve) const {
    const uint64_t sectors = geometry_.sectors_per_chunk();
    position += geometry_.sector_offset();
    while (count > 0) {
      const auto first = static_cast<uint32_t>(position % sectors);
      const auto part = static_cast<uint32_t>(std::min(count, sectors - first));
      serve(position / sectors, first, part);
      position += part;
      count -= part;
    }
  }

 private:
  ChunkGeometry geometry_;
};

}  // namespace resizer
