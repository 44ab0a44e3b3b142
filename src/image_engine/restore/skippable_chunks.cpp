/*
 * Builds bitmaps of the chunks that a restore can leave out, starting from those that are not
 * stored. Stored chunks are added either when the target's blocks give the MD5 digest in the
 * image, or when no changed range touches their present blocks. Both ways go through
 * ForEachWholeChunk, which pairs a chunk's number with its rank among the stored ones: the number
 * gives its place on the target, the rank finds its digest and its present blocks. Stored chunks
 * that reach over an edge of the partition are not compared and stay unmarked.
 */
#include "image_engine/restore/skippable_chunks.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>

#include "encryption/md5.h"
#include "fs_processors/errors.h"
#include "fs_processors/job_queue.h"
#include "image_engine/restore/jobs_in_flight.h"
#include "image_engine/streams/chunk_notes.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace {

// Calls `visit(chunk, n)` for each stored chunk that lies whole in the partition; it is the n-th
// one that is stored. What `visit` does to the chunk's bit does not disturb.
template <typename Visit>
void ForEachWholeChunk(const ImageStream& stream, const Bitmap& absent, Visit visit) {
  const ChunkGeometry& geometry = stream.chunk_geometry();
  // With an offset of 8, 1000 sectors and 256 sectors in a chunk this is 1008 / 256 = 3: chunk 3
  // reaches over the partition's end and is left out.
  const uint64_t whole =
      (geometry.sector_offset() + SectorCount(stream)) / geometry.sectors_per_chunk();
  const uint64_t end = std::min(whole, absent.count());
  uint64_t n = 0;
  for (uint64_t chunk = 0; chunk < end; ++chunk) {
    if (absent.Test(chunk)) continue;
    // With an offset, chunk 0 starts in front of the partition, where FirstSector would go below
    // zero.
    const bool begins_outside = chunk == 0 && geometry.sector_offset() != 0;
    if (!begins_outside) visit(chunk, n);
    // Counts a stored chunk even if it was not visited, or later ranks would point at the digest
    // of another chunk.
    ++n;
  }
}

// Where a block of a chunk begins in the partition.
uint64_t FirstSector(const ChunkGeometry& geometry, uint64_t chunk, uint64_t block) {
  // With 32 blocks in a chunk, 8 sectors in a block and an offset of 8, chunk 1 begins at 32 * 8 -
  // 8 = 248.
  return (chunk * geometry.blocks_per_chunk() + block) * geometry.sectors_per_block() -
         geometry.sector_offset();
}

// A chunk's blocks as the target has them.
struct TargetChunk : JobQueue::Job {
  uint64_t number;
  Md5::Digest digest;  // that the image stores
  std::vector<uint8_t> bitmap;
  AlignedBuffer data;
  // Bytes of `data` in use: present blocks only, without gaps.
  size_t size = 0;
};

class CheckHashThread : public JobQueue::Thread {
 public:
  CheckHashThread(Bitmap& skippable, std::mutex& mutex) : skippable_(skippable), mutex_(mutex) {}

  void Process(JobQueue::Job& job) override {
    const auto& chunk = static_cast<const TargetChunk&>(job);
    const std::span<const uint8_t> data = chunk.data;
    // The digest covers the bitmap and then the blocks, in this order. On a mismatch the bit stays
    // clear and the chunk gets written.
    if (Md5().Update(chunk.bitmap).Update(data.first(chunk.size)).Finish() != chunk.digest) return;
    // Hashing runs in parallel; only the bitmap that all clones share needs the lock.
    const std::lock_guard lock(mutex_);
    skippable_.Set(chunk.number);
  }

  std::unique_ptr<Thread> Clone() override {
    return std::make_unique<CheckHashThread>(skippable_, mutex_);
  }

 private:
  Bitmap& skippable_;
  std::mutex& mutex_;
};

// Reads just the blocks that the image holds. `n` finds them, while `chunk` tells where they lie
// on the target.
std::unique_ptr<TargetChunk> ReadTarget(const PartitionPlace& place, const ChunkGeometry& geometry,
                                        const PresentBlocks& present, uint64_t chunk, uint64_t n) {
  auto job = std::make_unique<TargetChunk>();
  job->number = chunk;
  job->bitmap.resize(geometry.bitmap_bytes());
  job->data = AlignedBuffer(geometry.chunk_bytes());
  present.ForEachRun(n, [&](uint64_t first, uint64_t count) {
    // The bitmap is rebuilt from the runs because it is part of what gets hashed.
    SetBitRange(job->bitmap.data(), first, first + count);
    Common::Error status;
    place.drive->Io(status, Fdisk::IoOperation::kRead,
                    place.start_sector + FirstSector(geometry, chunk, first),
                    job->data.data() + job->size, count * geometry.sectors_per_block());
    if (status) throw ReadError(Here(), std::move(status));
    // Grows after the read, which uses the old value as the offset of this run in the buffer.
    job->size += count * geometry.block_bytes();
  });
  return job;
}

PresentBlocks FindPresentBlocks(const StoredPartition& stored, uint64_t stored_chunks) {
  return {stored.image, stored.partition, stored.stream.chunk_geometry(),
          stored.stream.GetCompressionId(), stored_chunks};
}

}  // namespace

Bitmap MarkAbsentChunks(ImageStream& stream) {
  Bitmap absent(stream.GetChunkCount());
  absent.SetRange(0, absent.count(), true);
  stream.ForEachStoredChunk([&](uint64_t chunk) { absent.Clear(chunk); });
  return absent;
}

Bitmap MarkChunksMatchingTarget(const StoredPartition& stored, const PartitionPlace& place,
                                Progress& progress) {
  const Bitmap absent = MarkAbsentChunks(stored.stream);
  const uint64_t stored_chunks = absent.count() - absent.CountSetBits();
  const std::vector<Md5::Digest> digests =
      ReadChunkDigests(stored.image, stored.partition, stored_chunks);
  // The digests are looked up by rank below, so there must be one for each stored chunk.
  if (digests.size() != stored_chunks) throw CorruptImage(Here());
  const PresentBlocks present = FindPresentBlocks(stored, stored_chunks);

  const ChunkGeometry& geometry = stored.stream.chunk_geometry();
  // A copy, so that the loop can read `absent` without the lock while threads set bits here. It
  // and the mutex are declared before the queue, whose threads refer to them.
  Bitmap skippable = absent;
  std::mutex mutex;
  progress.Start(stored_chunks, 0);
  StandaloneJobQueue queue(std::make_unique<CheckHashThread>(skippable, mutex),
                           JobsInFlight(geometry.chunk_bytes()));
  ForEachWholeChunk(stored.stream, absent, [&](uint64_t chunk, uint64_t n) {
    queue.controller().Wait(1);
    auto job = ReadTarget(place, geometry, present, chunk, n);
    job->digest = digests[n];
    queue.Push(std::move(job));
    // The rank also counts stored chunks that were passed over, so the first update can be 2.
    progress.Update(n + 1);
    if (place.cancel && *place.cancel) throw Canceled(Here());
  });
  // The bitmap is complete only when the last hash has been compared.
  queue.controller().WaitAll();
  return skippable;
}

Bitmap MarkChunksOutsideRanges(const StoredPartition& stored,
                               std::vector<Fdisk::SectorRange> changed) {
  // An empty range inside a run would otherwise pass the test below and count as a change.
  std::erase_if(changed, [](const Fdisk::SectorRange& range) { return range.count == 0; });
  std::ranges::sort(changed, {}, &Fdisk::SectorRange::first);
  const Bitmap absent = MarkAbsentChunks(stored.stream);
  const PresentBlocks present = FindPresentBlocks(stored, absent.count() - absent.CountSetBits());
  const ChunkGeometry& geometry = stored.stream.chunk_geometry();
  Bitmap skippable = absent;
  // Lives across all chunks: ranges are sorted and runs come in rising order, so one pass is
  // enough. A range is left only once it has ended, so a long one can mark several chunks.
  auto range = changed.begin();
  ForEachWholeChunk(stored.stream, absent, [&](uint64_t chunk, uint64_t n) {
    bool has_changed = false;
    present.ForEachRun(n, [&](uint64_t first, uint64_t count) {
      const uint64_t begin = FirstSector(geometry, chunk, first);
      const uint64_t end = begin + count * geometry.sectors_per_block();
      const auto ended = [&] {
        // A range from 10 with 5 sectors has ended for a run that begins at 15, as 15 - 10 >= 5.
        // Subtracting avoids the overflow that `first + count` could have.
        return range->first < begin && begin - range->first >= range->count;
      };
      while (range != changed.end() && ended()) ++range;
      // Changes in blocks that the image does not hold meet no run and do not count.
      if (range != changed.end() && range->first < end) has_changed = true;
    });
    if (!has_changed) skippable.Set(chunk);
  });
  return skippable;
}

}  // namespace resizer
