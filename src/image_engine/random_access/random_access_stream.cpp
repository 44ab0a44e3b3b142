/*
 * Serves reads and writes of sectors through one chunk held in memory. Io leads to Read or Write,
 * which go from chunk to chunk; Load or StartAfresh changes the chunk in memory and first lets
 * Flush pack a changed one and hand it to chunks_. Commit flushes too, then commits the slot tree
 * and the free blocks. Each static function must set up the tree before the stream is used: Open
 * and Resume start from the roots in a header, while Reopen, Import and Create begin a point in
 * time and commit it at once.
 */
#include "image_engine/random_access/random_access_stream.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "image_engine/blocks/slot_tree_filler.h"
#include "image_engine/streams/packed_chunk.h"

namespace resizer {

// --- Opening -------------------------------------------------------------------------------------

RandomAccessStream::RandomAccessStream(const Source& source, const RandomAccessHeader& header,
                                       const Writing* writing)
    : input_(source.input),
      storage_(source.blocks),
      header_(header),
      free_blocks_(writing ? &writing->free_blocks : nullptr),
      sizes_(writing ? writing->sizes : nullptr),
      allocator_(writing ? std::make_unique<BlockAllocator>(storage_, writing->free_blocks)
                         : nullptr),
      tree_(storage_, allocator_.get(), header.chunk_count, header.slots_per_chunk),
      chunks_(input_, storage_, tree_, allocator_.get(), header),
      compressor_(writing ? CreateCompressor(header.compression) : nullptr),
      decompressor_(CreateDecompressor(header.compression)),
      buffer_(header.geometry) {
  // The tree has no root yet at this point, so only the header can be checked against the
  // partition here, not the slots.
  SetLayout(header.geometry, source.sectors.stored);
  CheckChunkCount(header.chunk_count, header.geometry, source.sectors);
  // Fewer chunks would leave the partition's end out, as if nothing were stored there.
  if (header.chunk_count < header.geometry.ChunkCount(source.sectors.stored)) {
    throw CorruptImage(Here());
  }
  if (writing && writing->preserve) storage_.Preserve();
}

std::unique_ptr<RandomAccessStream> RandomAccessStream::Open(const Source& source,
                                                             StoreReader& header) {
  // Nothing gets compressed in this mode. kZlib selects the decompressor and is what
  // GetCompressionId answers, unless the header's flag for data in the clear turns it into
  // kStored.
  const RandomAccessHeader read =
      ReadRandomAccessHeader(header, source.blocks.block_size(), compression::kZlib);
  std::unique_ptr<RandomAccessStream> stream(new RandomAccessStream(source, read, nullptr));
  stream->tree_.Open(read.root, read.root_copy);
  return stream;
}

std::unique_ptr<RandomAccessStream> RandomAccessStream::Reopen(const Source& source,
                                                               StoreReader& header,
                                                               const Writing& writing) {
  const RandomAccessHeader read =
      ReadRandomAccessHeader(header, source.blocks.block_size(), writing.compression);
  std::unique_ptr<RandomAccessStream> stream(new RandomAccessStream(source, read, &writing));
  stream->tree_.Open(read.root, read.root_copy);
  // The older tree has to be open by now, as the new point in time starts from it. The commit that
  // follows completes the new tree even if no sector is ever written.
  stream->BeginPointInTime(writing);
  stream->Commit();
  return stream;
}

std::unique_ptr<RandomAccessStream> RandomAccessStream::Import(const Source& source,
                                                               ChunkIndex& index,
                                                               const Writing& writing) {
  const SequentialChunkMap map = LoadSequentialChunkMap(index, source.sectors);
  if (map.deduplicated) throw DedupInvalid(Here());
  // The geometry is taken over, so chunk n here is chunk n of the sequential image and its stored
  // bytes can be decoded where they lie.
  const RandomAccessHeader header = MakeRandomAccessHeader(
      map.geometry, source.sectors.stored, source.blocks.block_size(),
      ChooseCompression(map.compression == compression::kStored, writing.compression));
  std::unique_ptr<RandomAccessStream> stream(new RandomAccessStream(source, header, &writing));
  stream->BeginPointInTime(writing);
  // Has to come between the beginning of the point in time and its first commit, which then
  // includes these slots.
  stream->SetSequentialChunks(map.chunks);
  stream->Commit();
  return stream;
}

std::unique_ptr<RandomAccessStream> RandomAccessStream::Create(const Source& source,
                                                               const ChunkGeometry& geometry,
                                                               const Writing& writing) {
  const RandomAccessHeader header = MakeRandomAccessHeader(
      geometry, source.sectors.stored, source.blocks.block_size(), writing.compression);
  std::unique_ptr<RandomAccessStream> stream(new RandomAccessStream(source, header, &writing));
  stream->BeginPointInTime(writing);
  stream->Commit();
  return stream;
}

std::unique_ptr<RandomAccessStream> RandomAccessStream::Resume(const Source& source,
                                                               StoreReader& header,
                                                               const Writing& writing) {
  const RandomAccessHeader read =
      ReadRandomAccessHeader(header, source.blocks.block_size(), writing.compression);
  std::unique_ptr<RandomAccessStream> stream(new RandomAccessStream(source, read, &writing));
  // The copy of the tree's root counts first, so it must be kept up.
  if (read.root_copy != kNoBlock) stream->allocator_->Preserve();
  // No header is written here, so the tree must go on under the roots that the stored one names.
  stream->tree_.Resume(read.root, read.root_copy);
  return stream;
}

// Writes the header before the tree it names is committed, and later commits do not write it
// again. The roots taken here must therefore stay valid for the whole point in time.
void RandomAccessStream::BeginPointInTime(const Writing& writing) {
  if (writing.preserve) allocator_->Preserve();
  tree_.BeginPointInTime();
  header_.root = tree_.root();
  header_.root_copy = tree_.root_copy();
  std::vector<uint8_t> header = StoreRandomAccessHeader(header_, storage_.block_size());
  // The length goes in front as one byte: 40 bytes of records become 41, beginning with 40. The
  // records must stay below 256 bytes for that.
  header.insert(header.begin(), static_cast<uint8_t>(header.size()));

  ImageFileWriter& writer = writing.writer;
  writer.BeginAppend(writing.output);
  writer.OpenSegment();
  // Taken before the write, so the range begins at the length byte and includes it.
  header_range_ = {writer.position(), header.size()};
  writer.Write(header, DataClass::kMetadata);
  writer.CloseSegment();
  // Blocks are found by number times block size, so what is appended next has to begin at such a
  // multiple.
  writer.PadToMultiple(storage_.block_size());
}

// Those behind the file system stay with the older point in time.
void RandomAccessStream::SetSequentialChunks(const std::vector<ChunkEntry>& entries) {
  SlotTreeFiller slots(tree_);
  const uint64_t count = std::min<uint64_t>(entries.size(), header_.chunk_count);
  for (uint64_t chunk = 0; chunk < count; ++chunk) {
    const auto [position, size] = entries[chunk];
    // Left without slots, such a chunk counts as not stored and is loaded as an empty buffer.
    if (size == 0) continue;
    const uint64_t first = chunk * header_.slots_per_chunk;
    // The same order as SequentialRange reads: marker, high half, low half, length.
    slots.Set(first, kSequentialChunk);
    slots.Set(first + 1, static_cast<uint32_t>(position >> 32));
    slots.Set(first + 2, static_cast<uint32_t>(position));
    slots.Set(first + 3, size);
  }
  slots.Finish();
}

// --- Sectors -------------------------------------------------------------------------------------

void RandomAccessStream::Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position,
                            void* buffer, uint64_t count) {
  status = CatchErrors([&] {
    // Handled before the range check, because position, count and buffer mean nothing for a
    // commit.
    if (operation == Fdisk::IoOperation::kCommit) return Commit();
    CheckRange(position, count);
    if (operation == Fdisk::IoOperation::kRead) {
      Read(position, count, static_cast<uint8_t*>(buffer));
    } else if (operation == Fdisk::IoOperation::kWrite) {
      Write(position, count, static_cast<const uint8_t*>(buffer));
    } else {
      ThrowInternalError(Here(), "Internal error: invalid disk operation");
    }
  });
}

void RandomAccessStream::Read(uint64_t position, uint64_t count, uint8_t* target) {
  // With 128 sectors per chunk, 60 sectors from position 100 come as 28 from sector 100 of chunk
  // 0, then 32 from sector 0 of chunk 1. The target moves on by each part's bytes.
  ForEachChunk(position, count, [&](uint64_t chunk, uint32_t first, uint32_t part) {
    Load(chunk);
    buffer_.Read(first, part, target);
    target += uint64_t{part} * GetSectorSize();
  });
}

void RandomAccessStream::Write(uint64_t position, uint64_t count, const uint8_t* source) {
  if (!allocator_) throw WriteError(Here());
  // Commit does nothing any more once writing has ended, so a change accepted here would be lost
  // without notice.
  if (writing_ended_) {
    ThrowInternalError(Here(),
                       "Internal error: the image was committed after opening the partition");
  }
  ForEachChunk(position, count, [&](uint64_t chunk, uint32_t first, uint32_t part) {
    // A chunk that is replaced as a whole need not be read, so even a damaged one can be
    // overwritten. A shorter chunk at the partition's end never fills sectors_per_chunk and takes
    // the way through Load.
    if (part == chunk_geometry().sectors_per_chunk()) {
      StartAfresh(chunk);
    } else {
      Load(chunk);
    }
    buffer_.Write(first, part, source);
    // Set in each round, since the next Load or StartAfresh writes this chunk out only when it
    // sees the mark.
    changed_ = true;
    source += uint64_t{part} * GetSectorSize();
  });
}

// Data first: a failure leaves the tree that was committed last in force.
void RandomAccessStream::Commit() {
  // On a stream that only reads, a commit succeeds without doing anything.
  if (!allocator_ || writing_ended_) return;
  Flush();
  tree_.Commit();
  // Follows the tree's commit, as until then the tree in force may still name blocks released
  // since the last one.
  free_blocks_->FlushAll();
  if (sizes_) {
    // Reached only when all steps above succeeded. After a failure the sums stay in
    // uncommitted_sizes_ and go into the next commit that works.
    sizes_->point_in_time += uncommitted_sizes_.point_in_time;
    sizes_->growth += uncommitted_sizes_.growth;
  }
  uncommitted_sizes_ = {};
}

// --- The chunk in memory -------------------------------------------------------------------------

void RandomAccessStream::Load(uint64_t chunk) {
  if (chunk == chunk_) return;
  Flush();
  // Forgets the number before the buffer changes: if reading or decoding throws, a half-filled
  // buffer is not taken for a chunk. Flush comes earlier, so its failure leaves the changed chunk
  // and its number in place.
  chunk_.reset();
  const std::span<const uint8_t> stored = chunks_.Read(chunk);
  if (stored.empty()) {
    buffer_.Clear();
  } else {
    buffer_.Decode(stored, *decompressor_);
  }
  stored_size_ = buffer_.data().size();
  chunk_ = chunk;
}

// For a chunk that is about to be written as a whole.
void RandomAccessStream::StartAfresh(uint64_t chunk) {
  // The chunk is in memory already and stored_size_ still fits it; the coming write covers the old
  // sectors.
  if (chunk == chunk_) return;
  Flush();
  buffer_.Clear();
  // Costs an extra read of the stored chunk, so it is done only when somebody wants the sizes.
  stored_size_ = sizes_ ? MeasureStored(chunk) : 0;
  chunk_ = chunk;
}

// The size of a stored chunk's present blocks; 0 for a damaged one, which can still be replaced.
uint64_t RandomAccessStream::MeasureStored(uint64_t chunk) {
  uint64_t size = 0;
  CatchErrors([&] {
    // The bitmap alone tells the size, so nothing is decompressed. If it cannot be read, size
    // keeps its 0.
    const auto bitmap = chunks_.ReadStart(chunk, chunk_geometry().bitmap_bytes());
    if (!bitmap.empty()) size = PackedSize(chunk_geometry(), bitmap);
  });
  return size;
}

// Builds the record as prefix, bitmap and compressed data. The prefix is left open for
// ChunkStore::Write to fill in. If anything throws, changed_ stays set and the sums stay
// untouched, so the next call tries again with the same data.
void RandomAccessStream::Flush() {
  if (!changed_) return;
  const std::span<const uint8_t> bitmap = buffer_.bitmap();
  const std::span<const uint8_t> data = buffer_.data();
  const size_t head = ChunkStore::kPrefixSize + bitmap.size();
  record_.resize(head + compressor_->MaxOutputSize(data.size()));
  std::ranges::copy(bitmap, record_.begin() + ChunkStore::kPrefixSize);
  // Cut from the worst case to what was really produced: a bitmap of 32 gives a head of 36, and
  // 9000 bytes of output make a record of 9036.
  record_.resize(head + compressor_->Process(data, std::span(record_).subspan(head)));

  const bool replaced_own = chunks_.Write(*chunk_, record_);
  // If an older point in time holds 8000 bytes of a chunk and 12000 are written, point_in_time
  // gains 12000 and growth 4000. A second flush with 16000 replaces an own chunk and adds 4000 to
  // both. A smaller chunk makes the difference wrap, which the sums allow.
  uncommitted_sizes_.point_in_time += data.size() - (replaced_own ? stored_size_ : 0);
  uncommitted_sizes_.growth += data.size() - stored_size_;
  stored_size_ = data.size();
  changed_ = false;
}

// --- Stored chunks -------------------------------------------------------------------------------

uint32_t RandomAccessStream::GetChunkStoredSize(uint64_t chunk) { return chunks_.GetSize(chunk); }

uint64_t RandomAccessStream::GetChunkPosition(uint64_t chunk) { return chunks_.GetPosition(chunk); }

uint32_t RandomAccessStream::ReadStoredChunk(uint64_t chunk, std::span<uint8_t> buffer) {
  const std::span<const uint8_t> stored = chunks_.Read(chunk);
  if (stored.empty()) {
    // A bitmap of zeros says that no block is present, so a chunk that is not stored needs no case
    // of its own in the caller.
    std::ranges::fill(buffer.first(chunk_geometry().bitmap_bytes()), uint8_t{0});
    return chunk_geometry().bitmap_bytes();
  }
  // The buffer must have room for the whole stored chunk, as long as GetChunkStoredSize says.
  std::ranges::copy(stored, buffer.begin());
  return static_cast<uint32_t>(stored.size());
}

void RandomAccessStream::Preload() {
  RangeSet ranges;
  for (uint64_t chunk = 0; chunk < header_.chunk_count; ++chunk) {
    // Chunks that are not stored add nothing; the others add their sequential range or each of
    // their blocks, all as places in input_.
    chunks_.AddRanges(chunk, ranges);
  }
  PreloadRanges(input_, ranges);
}

}  // namespace resizer
