/*
 * Wraps a partition's stream so that access to it takes turns under a shared lock. Io and
 * GetPhysicalPosition enter the lock before they ask the stream, while the kept files are fixed at
 * construction and returned without it. The object shares ownership of the stream but only refers
 * to the lock, which has to outlive it.
 */
#include "image_engine/reader/safe_image_stream.h"

#include <algorithm>
#include <utility>

#include "fs_processors/errors.h"

namespace resizer {

namespace {

class SafeImageStream final : public VirtualPartitionImage {
 public:
  SafeImageStream(std::shared_ptr<ImageStream> stream, CriticalSection& lock, Bitmap kept_files)
      : stream_(std::move(stream)), lock_(lock), kept_files_(std::move(kept_files)) {
    SetSize(stream_->GetSectorSize(), SectorCount(*stream_));
  }

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override {
    CriticalSectionGuard guard(lock_);
    stream_->Io(status, operation, position, buffer, count);
  }

  const Bitmap& GetKeptFiles() const override { return kept_files_; }

  uint64_t GetPhysicalPosition(uint64_t sector) override {
    CriticalSectionGuard guard(lock_);
    uint64_t position = 0;
    // A failure leaves the position at 0, the same answer as for a chunk that is not stored.
    CatchErrors([&] { position = FindPosition(sector); });
    return position;
  }

 private:
  // Blocks of a chunk follow each other, as far as its compressed size has room for that.
  uint64_t FindPosition(uint64_t sector) {
    const ChunkGeometry& geometry = stream_->chunk_geometry();
    const uint64_t block = (sector + geometry.sector_offset()) / geometry.sectors_per_block();
    const uint64_t chunk = block / geometry.blocks_per_chunk();
    const uint64_t size = stream_->GetChunkStoredSize(chunk);
    if (size == 0) return 0;
    // With 8 blocks to a chunk, stored at 1000 with size 3, blocks 0 to 2 give 1000 to 1002 and
    // later ones stay at 1002.
    return stream_->GetChunkPosition(chunk) +
           std::min(size - 1, block % geometry.blocks_per_chunk());
  }

  const std::shared_ptr<ImageStream> stream_;
  CriticalSection& lock_;
  const Bitmap kept_files_;
};

}  // namespace

std::unique_ptr<VirtualPartitionImage> CreateSafeImageStream(std::shared_ptr<ImageStream> stream,
                                                             CriticalSection& lock,
                                                             Bitmap kept_files) {
  return std::make_unique<SafeImageStream>(std::move(stream), lock, std::move(kept_files));
}

}  // namespace resizer
