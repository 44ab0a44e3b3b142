/*
 * Checks the stored chunks of an image's items, from the end of the image towards its start. Run
 * takes the items by falling index position: AddChunks puts an item's chunks into waiting_,
 * MergeWaiting sorts them and folds those that items share, and CheckWaiting reads the ones behind
 * the next item's index and pushes them as jobs to queue_. Partitions that can be rewritten go
 * through CheckBlocks instead, which reads their blocks at once and leaves only sequential chunks
 * waiting. Jobs point into formats_, so they must end before it does.
 */
#include "image_engine/check/check_image.h"

#include <algorithm>
#include <deque>
#include <optional>
#include <utility>
#include <vector>

#include "archive_media/archive_requests.h"
#include "fs_processors/errors.h"
#include "fs_processors/progress.h"
#include "image_engine/check/chunk_checker.h"
#include "image_engine/random_access/random_access_stream.h"
#include "image_engine/restore/jobs_in_flight.h"
#include "image_engine/streams/chunk_notes.h"

namespace resizer {

namespace {

// partition is set for kPartition alone, and the partition branches of AddChunks rely on it.
struct Item {
  ImageRange index;
  ChunkFormat::Kind kind;
  const PartitionItem* partition = nullptr;
};

// By where their chunk indexes lie.
std::vector<Item> CollectItems(const ImageList& list, const Bitmap& left_out) {
  std::vector<Item> items;
  for (uint32_t i = 0; i < list.count(); ++i) {
    if (left_out.Contains(i)) continue;
    if (const auto* disk = list.Get<DiskItem>(i)) {
      if (disk->chunk_index.length == 0) continue;  // only described
      items.push_back({disk->chunk_index, ChunkFormat::Kind::kDisk});
    } else if (const auto* partition = list.Get<PartitionItem>(i)) {
      items.push_back({partition->ranges[PartitionItem::kChunkIndex], ChunkFormat::Kind::kPartition,
                       partition});
    } else if (const auto* file = list.Get<ExtraFileItem>(i)) {
      if (file->descriptor.size == 0) continue;
      items.push_back({file->chunk_index, ChunkFormat::Kind::kExtraFile});
    }
  }
  // Run takes items from the back, so the index that lies last is handled first.
  std::ranges::sort(items, {}, [](const Item& item) { return item.index.offset; });
  return items;
}

// What the image knows of a partition's stored chunks apart from them. Their own checksums leave
// out which blocks they have.
class KnownDigests {
 public:
  KnownDigests(ri_file& image, const PartitionItem& partition, const ChunkFormat& format,
               uint64_t stored_chunks)
      : digests_(ReadChunkDigests(image, partition, stored_chunks)),
        present_(image, partition, format.geometry, format.compression, stored_chunks),
        use_digests_(!digests_.empty() && !format.deduplicated) {
    const bool has_digests = partition.ranges[PartitionItem::kChunkDigests].length != 0;
    // Get looks digests up by the number of the stored chunk, so a shorter list would be read past
    // its end.
    if (has_digests && digests_.size() != stored_chunks) throw CorruptImage(Here());
  }

  ChunkFormat::Digest kind() const {
    // Digests of bitmap and data are preferred; a deduplicated partition falls back to its bitmaps
    // even when it has digests.
    if (use_digests_) return ChunkFormat::Digest::kOfBitmapAndData;
    return present_.known() ? ChunkFormat::Digest::kOfBitmap : ChunkFormat::Digest::kNone;
  }

  // Of the n-th stored chunk.
  Md5::Digest Get(uint64_t n) const {
    if (use_digests_) return digests_[n];
    return present_.known() ? Md5().Update(present_.GetBitmap(n)).Finish() : Md5::Digest{};
  }

 private:
  // Comes before use_digests_, which is computed from it when the object is built.
  const std::vector<Md5::Digest> digests_;
  const PresentBlocks present_;
  const bool use_digests_;
};

class ImageCheck {
 public:
  ImageCheck(const CheckedImage& image, const WorkControl& control)
      : image_(image), cancel_(control.cancel), size_(image.stream.size()) {
    ThrowIfReadFailed(Here(), image_.stream);
    progress_.SetReceiver(control.progress, control.progress_counter);
    progress_.Start(size_, 1);
  }

  // An item's chunks lie in front of its index, and some may belong to items in front of it, too.
  // So the last one comes first, and what lies in front of the next one's index waits for that.
  void Run(std::vector<Item> items) {
    while (!items.empty()) {
      const Item item = items.back();
      items.pop_back();
      AddChunks(item);
      MergeWaiting();
      // With indexes at 1000 and 5000, the item at 5000 comes first: its chunks from 1000 on are
      // checked now, and those below wait until the item at 1000 has added its own.
      CheckWaiting(items.empty() ? 0 : items.back().index.offset);
    }
    if (queue_) queue_->controller().WaitAll();
    Advance(size_);
  }

 private:
  struct Chunk {
    uint64_t position;
    uint32_t size;
    uint32_t format;  // in formats_
    Md5::Digest digest;

    uint64_t end() const { return position + size; }
  };

  void ThrowIfCanceled() const {
    if (cancel_ && *cancel_) throw Canceled(Here());
  }

  void AddChunks(const Item& item) {
    ThrowIfCanceled();
    ChunkIndex index = ReadChunkIndex(image_.stream, item.index);
    if (item.kind == ChunkFormat::Kind::kDisk) {
      AddDiskChunks(LoadDiskChunkMap(index));
    } else if (item.kind == ChunkFormat::Kind::kExtraFile) {
      AddFileChunks(LoadExtraFileChunkMap(index));
    } else if (index.header.Find(index_records::kRandomAccess)) {
      CheckBlocks(item, index);
    } else {
      AddPartitionChunks(*item.partition, LoadSequentialChunkMap(index, item.partition->info));
    }
  }

  void AddDiskChunks(const DiskChunkMap& map) {
    const uint32_t format = AddFormat(FormatOf(map));
    for (const ChunkEntry& chunk : map.chunks) {
      // AddChunk passes over empty chunks in silence, but here they are an error.
      if (chunk.size == 0) throw CorruptImage(Here());
      AddChunk({chunk.position, chunk.size}, format);
    }
  }

  // Only the last chunk of a file may be short.
  void AddFileChunks(const ExtraFileChunkMap& map) {
    ChunkFormat format = FormatOf(map);
    const uint32_t last = AddFormat(format);
    format.is_full = true;
    // Must be the second one: AddChunk measures the file's chunks, also the short last one,
    // against the format that was added last.
    const uint32_t full = AddFormat(format);
    for (size_t i = 0; i < map.chunks.size(); ++i) {
      AddChunk({map.chunks[i].position, map.chunks[i].size},
               i + 1 == map.chunks.size() ? last : full);
    }
  }

  void AddPartitionChunks(const PartitionItem& partition, const SequentialChunkMap& map) {
    ChunkFormat format = FormatOf(map);
    const KnownDigests digests(image_.stream, partition, format,
                               std::ranges::count_if(map.chunks, &ChunkEntry::size));
    format.digest = digests.kind();
    const uint32_t number = AddFormat(format);
    uint64_t n = 0;
    for (const ChunkEntry& chunk : map.chunks) {
      // n counts stored chunks only: sizes 50, 0 and 70 get digest 0, none and digest 1.
      if (chunk.size != 0) AddChunk({chunk.position, chunk.size}, number, digests.Get(n++));
    }
  }

  uint32_t AddFormat(const ChunkFormat& format) {
    formats_.push_back(format);
    largest_record_ = LargestRecord(format);
    return static_cast<uint32_t>(formats_.size() - 1);
  }

  // Of the format that was added last.
  void AddChunk(ImageRange chunk, uint32_t format, const Md5::Digest& digest = {}) {
    if (chunk.length == 0) return;
    // The length is tested against size_ first, so that size_ - chunk.length cannot wrap around.
    // The bound also limits the buffer that CheckChunk allocates.
    if (chunk.length > std::min(largest_record_, size_) || chunk.offset > size_ - chunk.length) {
      throw CorruptImage(Here());
    }
    waiting_.push_back({chunk.offset, static_cast<uint32_t>(chunk.length), format, digest});
  }

  // Several items may have a chunk in common, but chunks never overlap otherwise.
  void MergeWaiting() {
    std::ranges::sort(waiting_, {}, &Chunk::position);
    std::vector<Chunk> merged;
    merged.reserve(waiting_.size());
    for (const Chunk& chunk : waiting_) {
      if (merged.empty() || chunk.position >= merged.back().end()) {
        merged.push_back(chunk);
        continue;
      }
      Chunk& same = merged.back();
      if (chunk.position != same.position || chunk.size != same.size ||
          !formats_[chunk.format].Shares(formats_[same.format])) {
        throw CorruptImage(Here());
      }
      const auto known = formats_[same.format].digest;
      // Of two entries for the same chunk, the one whose kind of digest ranks higher stays,
      // whichever came first. Digests of the same kind must agree.
      if (formats_[chunk.format].digest > known) {
        same = chunk;
      } else if (formats_[chunk.format].digest == known && chunk.digest != same.digest) {
        throw CorruptImage(Here());
      }
    }
    waiting_ = std::move(merged);
  }

  // Checks the waiting chunks from `limit` on, a volume at a time.
  void CheckWaiting(uint64_t limit) {
    while (!waiting_.empty() && waiting_.back().position >= limit) {
      // Volumes are visited from last to first, but the chunks within one are read forwards. start
      // never goes below limit, as chunks in front of it may still meet others to merge with.
      const uint64_t start = std::max(FindVolume(waiting_.back().end() - 1), limit);
      auto first = std::ranges::lower_bound(waiting_, start, {}, &Chunk::position);
      // With volumes from 0 and from 1000, a chunk from 900 to 1100 ends in the second one but
      // begins before it, so lower_bound finds nothing and the chunk makes a batch of its own.
      if (first == waiting_.end()) --first;  // it begins in the volume before
      const uint64_t batch_start = first->position;
      // Counts from the image's end: with a size of 1000 and a batch from 600 to 900, passed is
      // 100, and after a chunk from 600 to 700 the progress is 100 + 700 - 600 = 200.
      const uint64_t passed = size_ - waiting_.back().end();
      for (auto chunk = first; chunk != waiting_.end(); ++chunk) {
        CheckChunk(*chunk);
        Advance(passed + chunk->end() - batch_start);
      }
      waiting_.erase(first, waiting_.end());
    }
  }

  // Where the open volumes around a position begin.
  uint64_t FindVolume(uint64_t position) {
    image_.stream.seek_set(position);
    position_ = position;
    OpenVolumesRequest request;
    const bool answered =
        SendOptionalRequest(Here(), image_.stream, request, resizer_errors::kReadFailed);
    // Without an answer, the whole image counts as one volume from 0.
    return answered ? request.start : 0;
  }

  void CheckChunk(const Chunk& chunk) {
    std::vector<uint8_t> record(chunk.size);
    if (position_ != chunk.position) image_.stream.seek_set(chunk.position);
    ReadExact(image_.stream, record.data(), record.size());
    ThrowIfReadFailed(Here(), image_.stream);
    position_ = chunk.end();
    Push(chunk.format, std::move(record), chunk.digest);
  }

  void Push(uint32_t format, std::vector<uint8_t> record, const Md5::Digest& digest = {}) {
    ThrowIfCanceled();
    MakeRoomFor(formats_[format].largest_data);
    queue_->controller().Wait(1);
    auto job = std::make_unique<CheckJob>();
    job->format = &formats_[format];
    job->record = std::move(record);
    job->digest = digest;
    queue_->Push(std::move(job));
  }

  // Larger chunks need another queue, with fewer of them at a time.
  void MakeRoomFor(uint64_t chunk_bytes) {
    const uint32_t most = JobsInFlight(chunk_bytes);
    // A queue made for larger chunks also serves smaller ones: its limit may lie below most but
    // not above, so it only falls during a check.
    if (queue_ && queue_->controller().limit() <= most) return;
    // emplace destroys the old queue, so its jobs end first.
    if (queue_) queue_->controller().WaitAll();
    queue_.emplace(std::make_unique<ChunkChecker>(image_.resolver), most);
  }

  // A partition that can be rewritten. Chunks that still lie where a sequential image wrote them
  // wait with the others.
  void CheckBlocks(const Item& item, ChunkIndex& index) {
    // Without a block size, IsNewBlock would divide by zero.
    if (image_.blocks.block_size() == 0) throw CorruptImage(Here());
    const auto stream = RandomAccessStream::Open(
        {image_.stream, image_.blocks, item.partition->info}, index.header);
    stream->CheckLayout(cancel_);
    // Set up once for all partitions, so that blocks shared between items are checked a single
    // time.
    if (checked_blocks_.count() == 0) checked_blocks_.Init(image_.blocks.GetBlockCount());
    const uint32_t compression = stream->GetCompressionId() == compression::kStored
                                     ? compression::kStored
                                     : compression::kZlib;
    const uint32_t format =
        AddFormat(FormatOf(SequentialChunkMap{stream->chunk_geometry(), compression, false, {}}));
    stream->ForEachStoredChunk([&](uint64_t chunk) {
      ThrowIfCanceled();
      if (const ImageRange range = stream->GetSequentialRange(chunk); range.length != 0) {
        AddChunk(range, format);
      } else if (IsNewBlock(stream->GetChunkPosition(chunk))) {
        std::vector<uint8_t> record(stream->GetChunkStoredSize(chunk));
        stream->ReadStoredChunk(chunk, record);
        // Blocks may lie anywhere, so progress adds up the bytes read. The size is taken before
        // record is moved from.
        Advance(done_ + record.size());
        Push(format, std::move(record));
      }
    });
    // Reading blocks may have moved the stream, so the next CheckChunk must seek.
    position_ = kUnknown;
  }

  // Points in time share chunks, as a whole: the first block tells.
  bool IsNewBlock(uint64_t position) {
    const uint64_t block = position / image_.blocks.block_size();
    // Tests and marks in one step: with blocks of 4096 bytes, position 12288 claims block 3, and a
    // later chunk that begins there is not new.
    return checked_blocks_.ClaimRange(block, block + 1);
  }

  void Advance(uint64_t done) {
    // The bytes summed in CheckBlocks and the distances in CheckWaiting may disagree, so progress
    // is kept from going back or beyond size_.
    done_ = std::max(done_, std::min(done, size_));
    progress_.Update(done_);
  }

  static constexpr uint64_t kUnknown = ~uint64_t{0};

  const CheckedImage& image_;
  const CancelFlag* const cancel_;
  const uint64_t size_;
  Progress progress_;
  uint64_t done_ = 0;
  uint64_t position_ = kUnknown;  // of the stream

  std::deque<ChunkFormat> formats_;          // stay in place: jobs point to them
  uint64_t largest_record_ = 0;              // of the last format
  std::vector<Chunk> waiting_;               // ascending, once merged
  Bitmap checked_blocks_;                    // with which a chunk begins
  std::optional<StandaloneJobQueue> queue_;  // once there is a chunk; goes first
};

}  // namespace

void CheckImage(const CheckedImage& image, const ImageList& items, const Bitmap& left_out,
                const WorkControl& control) {
  std::vector<Item> selected = CollectItems(items, left_out);
  // With nothing selected, the stream is not touched and no progress is reported.
  if (!selected.empty()) ImageCheck(image, control).Run(std::move(selected));
}

}  // namespace resizer
