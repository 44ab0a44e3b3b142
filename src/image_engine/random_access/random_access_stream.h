// A partition of an image whose chunks can be rewritten.
//
//   auto stream = RandomAccessStream::Import({input, blocks, partition.info}, index, writing);
//   stream->Io(status, Fdisk::IoOperation::kWrite, 0, sector, 1);
//   stream->Io(status, Fdisk::IoOperation::kCommit, 0, nullptr, 0);
//   item.ranges[PartitionItem::kChunkIndex] = stream->header_range();
//
// A chunk is written when another one is needed, and by a commit. When that fails, it stays in
// memory, nothing of it is lost, and the next operation tries again. What was not committed is lost
// with the object. Earlier points in time keep their data in any case.
#pragma once

#include <memory>
#include <optional>

#include "image_engine/image_file_writer.h"
#include "image_engine/random_access/chunk_buffer.h"
#include "image_engine/random_access/chunk_store.h"
#include "image_engine/random_access/random_access_header.h"
#include "image_engine/streams/chunk_maps.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

class RandomAccessStream final : public ImageStream {
 public:
  // What is read. Outlives the stream, as does all that is named below.
  struct Source {
    ri_file& input;        // the image's stream, deciphered
    BlockStorage& blocks;  // with its block size
    PartitionSectors sectors;
  };

  // Bytes of present blocks, before they are compressed. Sums that only mean something as wholes:
  // each change is added modulo 2^64.
  struct DataSizes {
    uint64_t point_in_time = 0;  // stored since its beginning
    uint64_t growth = 0;         // of the partition as a whole
  };

  struct Writing {
    FreeBlockList& free_blocks;
    ImageFileWriter& writer;  // appends to `output`
    raccess_file& output;
    uint32_t compression;
    bool preserve = false;  // keep the committed state until the next one is complete
    DataSizes* sizes = nullptr;
  };

  // Only reads.
  static std::unique_ptr<RandomAccessStream> Open(const Source& source, StoreReader& header);

  // New point in time of a partition that can be rewritten already.
  static std::unique_ptr<RandomAccessStream> Reopen(const Source& source, StoreReader& header,
                                                    const Writing& writing);
  // New point in time of a sequential partition, whose chunks stay where they are until they are
  // written. Throws DedupInvalid when they can only be read together with other data.
  static std::unique_ptr<RandomAccessStream> Import(const Source& source, ChunkIndex& index,
                                                    const Writing& writing);
  // New partition, all zeros.
  static std::unique_ptr<RandomAccessStream> Create(const Source& source,
                                                    const ChunkGeometry& geometry,
                                                    const Writing& writing);

  // Goes on in the newest point in time. The header's range is not known then.
  static std::unique_ptr<RandomAccessStream> Resume(const Source& source, StoreReader& header,
                                                    const Writing& writing);

  // Where the header lies that describes the partition from now on.
  ImageRange header_range() const { return header_range_; }

  // From now on the stream is only read: what it holds belongs to a point in time that is complete.
  // Comes right after a commit.
  void EndWriting() { writing_ended_ = true; }

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override;

  // Stored chunks are as the last flush left them.
  uint64_t GetChunkCount() const override { return header_.chunk_count; }
  uint32_t GetCompressionId() const override { return header_.compression; }
  bool IsChunkStored(uint64_t chunk) override { return chunks_.IsStored(chunk); }
  uint64_t FindStoredChunk(uint64_t chunk) override { return chunks_.FindStored(chunk); }
  // Throws CorruptImage when the header does not fit the slots. Reading alone does not notice.
  void CheckLayout(const CancelFlag* cancel = nullptr) { chunks_.CheckSlots(cancel); }
  uint32_t GetChunkStoredSize(uint64_t chunk) override;
  uint64_t GetChunkPosition(uint64_t chunk) override;
  // Of a chunk that lies whole in the image's stream, not in blocks; else without length.
  ImageRange GetSequentialRange(uint64_t chunk) { return chunks_.GetSequentialRange(chunk); }
  uint32_t ReadStoredChunk(uint64_t chunk, std::span<uint8_t> buffer) override;
  void Preload() override;

 private:
  RandomAccessStream(const Source& source, const RandomAccessHeader& header,
                     const Writing* writing);

  void BeginPointInTime(const Writing& writing);
  void SetSequentialChunks(const std::vector<ChunkEntry>& entries);

  void Read(uint64_t position, uint64_t count, uint8_t* target);
  void Write(uint64_t position, uint64_t count, const uint8_t* source);
  void Commit();
  void Load(uint64_t chunk);
  void StartAfresh(uint64_t chunk);
  uint64_t MeasureStored(uint64_t chunk);
  void Flush();

  ri_file& input_;
  BlockStorage& storage_;
  RandomAccessHeader header_;
  FreeBlockList* const free_blocks_;  // null: only reads, as the allocator
  DataSizes* const sizes_;
  DataSizes uncommitted_sizes_;
  const std::unique_ptr<BlockAllocator> allocator_;
  SlotTree tree_;
  ChunkStore chunks_;
  const std::unique_ptr<Compressor> compressor_;
  const std::unique_ptr<Compressor> decompressor_;
  ImageRange header_range_;
  bool writing_ended_ = false;

  // The chunk in memory.
  std::optional<uint64_t> chunk_;
  ChunkBuffer buffer_;
  bool changed_ = false;
  uint64_t stored_size_ = 0;  // of its present blocks, as last read or written
  std::vector<uint8_t> record_;
};

}  // namespace resizer
