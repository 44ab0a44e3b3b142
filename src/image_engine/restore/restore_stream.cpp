/*
 * Sends stored chunks through a pipeline: the calling thread reads them, DecompressWorker unpacks
 * them into pooled buffers, and WriteWorker writes their runs of present blocks. FitToPlace comes
 * first, because it refuses a bad fit before anything is written and turns the stream's geometry
 * into the target's sectors, in which everything later counts. One controller serves both queues,
 * so its limit covers a chunk from reading to writing.
 */
#include "image_engine/restore/restore_stream.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "fs_processors/errors.h"
#include "fs_processors/job_queue.h"
#include "image_engine/restore/jobs_in_flight.h"
#include "image_engine/streams/packed_chunk.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace {

// The partition's blocks in the sectors of the disk that takes them.
struct TargetGrid {
  uint32_t blocks_per_chunk;
  uint32_t sectors_per_block;
  uint64_t first_sector;  // of the partition: the grid begins in front of it
  uint64_t end_sector;    // of its place

  // Widened before the product, which could pass 32 bits.
  uint64_t sectors_per_chunk() const { return uint64_t{blocks_per_chunk} * sectors_per_block; }
};

TargetGrid FitToPlace(const ImageStream& stream, const PartitionPlace& place) {
  const ChunkGeometry& geometry = stream.chunk_geometry();
  const uint32_t source_size = geometry.sector_size();
  const uint32_t target_size = place.drive->GetSectorSize();
  if (target_size == 0) throw ResizeImpossible(Here());
  // Source sectors of 512 bytes on a target with 4096 give joined 8 and split 1; the other way
  // round they are 1 and 8. At least one of them is 1.
  const uint32_t joined = std::max(target_size / source_size, 1u);  // source sectors in a target's
  const uint32_t split = std::max(source_size / target_size, 1u);   // and the other way round
  // Sizes such as 512 and 520 give 1 and 1, and the products differ, so they are refused. Blocks
  // and the offset must also come out as whole target sectors, since the divisions below would
  // drop a rest.
  if (uint64_t{joined} * source_size != uint64_t{split} * target_size ||
      geometry.sectors_per_block() % joined != 0 || geometry.sector_offset() % joined != 0) {
    throw ResizeImpossible(Here());
  }
  // LastSector is a number, not a count, hence the 1. With joined 8, a last source sector 15 needs
  // 2 target sectors and 16 needs 3: one that is partly filled counts whole.
  const uint64_t count = (stream.LastSector() / joined + 1) * split;
  if (count > place.sector_count) throw ResizeImpossible(Here());
  const uint64_t first = uint64_t{geometry.sector_offset()} / joined * split;
  return {geometry.blocks_per_chunk(), geometry.sectors_per_block() / joined * split, first,
          first + place.sector_count};
}

// Memory for unpacked chunks, used again and again: threads that ask the system for it wait for
// each other.
class ChunkBuffers {
 public:
  explicit ChunkBuffers(size_t size) : size_(size) {}

  // Allocates outside the lock, so that a thread waiting for new memory does not hold up the
  // others. A reused buffer still has bytes of an earlier chunk.
  AlignedBuffer Take() {
    {
      const std::lock_guard lock(mutex_);
      if (!free_.empty()) {
        AlignedBuffer buffer = std::move(free_.back());
        free_.pop_back();
        return buffer;
      }
    }
    return AlignedBuffer(size_);
  }
  void Return(AlignedBuffer buffer) {
    const std::lock_guard lock(mutex_);
    free_.push_back(std::move(buffer));
  }

 private:
  const size_t size_;
  std::mutex mutex_;
  std::vector<AlignedBuffer> free_;
};

// The record starts with the bitmap of present blocks; the packed blocks follow.
struct StoredChunk : JobQueue::Job {
  uint64_t number;
  std::vector<uint8_t> record;
};

// The blocks lie one behind the other without gaps for absent ones, so only the bitmap tells where
// each belongs.
struct UnpackedChunk : JobQueue::Job {
  uint64_t number;
  std::vector<uint8_t> bitmap;
  AlignedBuffer data;  // of the present blocks
};

// `done_` has no lock, so one thread alone may run this worker; unlike DecompressWorker it brings
// no Clone.
class WriteWorker : public JobQueue::Thread {
 public:
  WriteWorker(const TargetGrid& grid, const PartitionPlace& place, ChunkBuffers& buffers,
              Progress& progress)
      : grid_(grid), place_(place), buffers_(buffers), progress_(progress) {}

  void Process(JobQueue::Job& job) override {
    auto& chunk = static_cast<UnpackedChunk&>(job);
    uint8_t* data = chunk.data.data();
    const auto is_present = [&](uint32_t block) { return TestBit(chunk.bitmap.data(), block); };
    for (uint32_t block = 0; block < grid_.blocks_per_chunk; ++block) {
      if (!is_present(block)) continue;
      // With blocks 0, 1 and 5 present there are two writes, of 2 blocks and of 1. The inner loop
      // stops at an absent block or at the end, so the outer increment steps over nothing that is
      // present.
      const uint32_t run = block;
      while (block < grid_.blocks_per_chunk && is_present(block)) ++block;
      WriteBlocks(chunk.number * grid_.blocks_per_chunk + run, block - run, data);
      // Moves on by the whole run even if WriteBlocks cut it short, because the buffer holds all
      // of it.
      data += uint64_t{block - run} * grid_.sectors_per_block * sector_size();
    }
    buffers_.Return(std::move(chunk.data));
    // Counts the whole chunk, however few blocks it has, to agree with the total given to
    // Progress::Start.
    done_ += grid_.sectors_per_chunk();
    progress_.Update(done_);
  }

 private:
  uint32_t sector_size() const { return place_.drive->GetSectorSize(); }

  // Leaves out what lies outside the place.
  void WriteBlocks(uint64_t first_block, uint64_t count, uint8_t* data) {
    const uint64_t begin = first_block * grid_.sectors_per_block;
    const uint64_t end = std::min(begin + count * grid_.sectors_per_block, grid_.end_sector);
    // If the partition begins at grid sector 7, a run from 0 to 8 is cut to one sector: it goes to
    // the place's first sector, and its data starts 7 sectors into the run.
    const uint64_t first = std::max(begin, grid_.first_sector);
    // Catches a run that lies wholly in front of the partition or behind the place, where `end -
    // first` would wrap.
    if (first >= end) return;
    Common::Error status;
    place_.drive->Io(status, Fdisk::IoOperation::kWrite,
                     place_.start_sector + first - grid_.first_sector,
                     data + (first - begin) * sector_size(), end - first);
    if (status) throw WriteError(Here(), std::move(status));
  }

  const TargetGrid grid_;
  const PartitionPlace& place_;
  ChunkBuffers& buffers_;
  Progress& progress_;
  uint64_t done_ = 0;  // sectors of the grid
};

// Each clone makes a decompressor of its own; the resolver, the buffers and the writer's queue are
// shared by all.
class DecompressWorker : public JobQueue::Thread {
 public:
  DecompressWorker(const ChunkGeometry& geometry, uint32_t compression,
                   DeduplicationResolver* resolver, ChunkBuffers& buffers, JobQueue& writer)
      : geometry_(geometry),
        compression_(compression),
        resolver_(resolver),
        buffers_(buffers),
        writer_(writer),
        decompressor_(CreateDecompressor(compression)) {}

  void Process(JobQueue::Job& job) override {
    const auto& stored = static_cast<const StoredChunk&>(job);
    const std::span<const uint8_t> record = stored.record;
    if (record.size() < geometry_.bitmap_bytes()) throw CorruptImage(Here());
    const auto bitmap = record.first(geometry_.bitmap_bytes());
    // The bitmap alone tells how many bytes the blocks take once unpacked.
    const size_t size = PackedSize(geometry_, bitmap);

    auto chunk = std::make_unique<UnpackedChunk>();
    chunk->number = stored.number;
    chunk->bitmap.assign(bitmap.begin(), bitmap.end());
    chunk->data = buffers_.Take();
    // Unpacking with a resolver gets room for references on top of the blocks; RestoreStreamToDisk
    // makes the buffers that much larger than a chunk.
    const size_t room = size + (resolver_ ? ReferenceBytes(geometry_) : 0);
    UnpackBlocks(*decompressor_, record.subspan(bitmap.size()), size,
                 std::span<uint8_t>(chunk->data).first(room), resolver_);
    writer_.Push(std::move(chunk));
  }

  std::unique_ptr<Thread> Clone() override {
    return std::make_unique<DecompressWorker>(geometry_, compression_, resolver_, buffers_,
                                              writer_);
  }

 private:
  const ChunkGeometry geometry_;
  const uint32_t compression_;
  DeduplicationResolver* const resolver_;
  ChunkBuffers& buffers_;
  JobQueue& writer_;
  const std::unique_ptr<Compressor> decompressor_;
};

// In the order in which the archive is read from front to back.
std::vector<uint64_t> ChooseChunks(ImageStream& stream, const TargetGrid& grid,
                                   const Bitmap& skipped) {
  std::vector<std::pair<uint64_t, uint64_t>> places;  // position, chunk
  stream.ForEachStoredChunk([&](uint64_t chunk) {
    // A chunk that begins at or behind the end of the place would be read and unpacked for
    // nothing.
    if (chunk * grid.sectors_per_chunk() >= grid.end_sector || skipped.Contains(chunk)) return;
    places.emplace_back(stream.GetChunkPosition(chunk), chunk);
  });
  // Pairs compare by position first; the chunk number only decides between equal positions.
  std::ranges::sort(places);
  std::vector<uint64_t> chunks;
  chunks.reserve(places.size());
  for (const auto& [position, chunk] : places) chunks.push_back(chunk);
  return chunks;
}

std::unique_ptr<StoredChunk> ReadChunk(ImageStream& stream, uint64_t chunk) {
  auto job = std::make_unique<StoredChunk>();
  job->number = chunk;
  job->record.resize(stream.GetChunkStoredSize(chunk));
  stream.ReadStoredChunk(chunk, job->record);
  return job;
}

}  // namespace

void RestoreStreamToDisk(ImageStream& stream, const PartitionPlace& place, const Bitmap& skipped,
                         Progress& progress) {
  const TargetGrid grid = FitToPlace(stream, place);
  const std::vector<uint64_t> chunks = ChooseChunks(stream, grid, skipped);
  // Without chunks no thread starts and the progress is left alone.
  if (chunks.empty()) return;

  const ChunkGeometry& geometry = stream.chunk_geometry();
  progress.Start(chunks.size() * grid.sectors_per_chunk(), place.drive->GetSectorSize());
  // Locals are destroyed in reverse order: the decompressors go before the writer they push to,
  // and both before the buffers they refer to. Keep this order, as an exception can leave the loop
  // with chunks on their way.
  ChunkBuffers buffers(geometry.chunk_bytes() + ReferenceBytes(geometry));
  // Chunks of 1 MiB give 16 jobs; from 16 MiB on there is still one.
  JobQueue::Controller controller(JobsInFlight(geometry.chunk_bytes()));
  JobQueue writer(std::make_unique<WriteWorker>(grid, place, buffers, progress), controller);
  JobQueue decompressors(
      std::make_unique<DecompressWorker>(geometry, stream.GetCompressionId(),
                                         stream.GetDeduplicationResolver(), buffers, writer),
      controller);
  for (const uint64_t chunk : chunks) {
    // Waits before reading, so that a record is not loaded while the limit is reached.
    controller.Wait(1);
    decompressors.Push(ReadChunk(stream, chunk));
    if (place.cancel && *place.cancel) throw Canceled(Here());
  }
  // The last chunks may still be in either queue when the loop ends.
  controller.WaitAll();
}

}  // namespace resizer
