// Images in memory, made as a backup makes them.
//
//   ImageMaker maker;
//   maker.AddSequential({512, 8, 16, 0}, sectors);
//   CreateBackupImageReader(std::make_unique<Archive>(maker.Finish()), image);
#pragma once

#include <gtest/gtest.h>

#include <random>

#include "archive_media/archive_requests.h"
#include "encryption/md5.h"
#include "image_engine/image_interfaces.h"
#include "image_engine/list/image_list_writer.h"
#include "image_engine/random_access/random_access_stream.h"
#include "tests/fixtures/memory_file.h"
#include "tests/fixtures/stored_partition.h"

namespace resizer::image_maker {

using Bytes = std::vector<uint8_t>;
using Fdisk::IoOperation;

inline constexpr uint32_t kBlockSize = 512;

// An archive in volumes of `volume_length` bytes; 0: it has none and knows no requests about them.
class Archive : public fixtures::MemoryFile {
 public:
  explicit Archive(Bytes bytes = {}, uint64_t volume_length = 0)
      : MemoryFile(std::move(bytes)), volume_length_(volume_length) {}

  // A commit and the start of a point in time are accepted with or without volumes. The other
  // requests handled here need volumes; without them they go to MemoryFile like those of an
  // unknown kind.
  void control(control_request& request) override {
    if (request.As<CommitRequest>()) return;
    if (auto* point = request.As<PointInTimeRequest>()) {
      points.emplace_back(point->point, point->base);
      return;
    }
    if (volume_length_ == 0) return MemoryFile::control(request);
    if (auto* volume = request.As<VolumeInfoRequest>()) {
      // Rounds down to the start of the volume: with volumes of 1,000 bytes, position 2,500 gives
      // 2,000.
      volume->start = volume->position / volume_length_ * volume_length_;
    } else if (auto* preload = request.As<PreloadRequest>()) {
      preloaded.emplace_back(preload->offset, preload->length);
    } else if (request.As<DismountRequest>()) {
      ++dismounts;
    } else {
      MemoryFile::control(request);
    }
  }

  // What an archive holds that is closed now: the rest is lost.
  const Bytes& flushed() const { return flushed_; }
  void flush() override {
    MemoryFile::flush();
    // A flush that failed keeps the copy of the last one that worked.
    if (!has_error()) flushed_ = bytes();
  }

  std::vector<std::pair<int64_t, int64_t>> preloaded;
  int dismounts = 0;
  std::vector<std::pair<Identifier, Identifier>> points;  // that began, and what they build on

 private:
  const uint64_t volume_length_;
  Bytes flushed_;
};

// Makes an image with one point in time. Members may be changed before Finish.
struct ImageMaker {
  // The key is kept as a pointer and used again by AddRandomAccess, so it must outlive the maker.
  // The point in time becomes item 0, and what is added later follows it.
  explicit ImageMaker(const EncryptionKeyBlob* encryption_key = nullptr)
      : key(encryption_key), writer(file) {
    if (key) writer.SetEncryption(*key);
    PointInTime point;
    point.time = 1'000'000'000;
    point.bias = 60;
    info.items.AppendItem(ImageItem(point));
  }

  PartitionItem& AddPartition(ImageRange chunk_index, const ChunkGeometry& geometry,
                              const Bytes& sectors) {
    PartitionItem partition;
    partition.info.sector_size = geometry.sector_size();
    // `sectors` must hold whole sectors, as the division would drop a rest.
    partition.info.file_system_sectors = sectors.size() / geometry.sector_size();
    partition.ranges[PartitionItem::kChunkIndex] = chunk_index;
    return *info.items.AppendItem(ImageItem(std::move(partition))).As<PartitionItem>();
  }

  PartitionItem& AddSequential(const ChunkGeometry& geometry, const Bytes& sectors,
                               uint32_t compression = compression::kFast) {
    writer.BeginAppend(file);
    // The chunks are stored first, because the item needs the range of their index.
    const ImageRange index = fixtures::StorePartition(writer, geometry, compression, sectors);
    return AddPartition(index, geometry, sectors);
  }

  PartitionItem& AddRandomAccess(const ChunkGeometry& geometry, const Bytes& sectors) {
    info.block_size = kBlockSize;
    writer.BeginAppend(file);
    // Brings the end of the stream to a block boundary before the block storage is made on it.
    writer.PadToMultiple(kBlockSize);
    BlockStorage blocks(file);
    if (key) blocks.SetKey(*key);
    blocks.SetBlockSize(kBlockSize);
    FreeBlockList free_blocks(blocks, kNoBlock);
    const uint64_t count = sectors.size() / geometry.sector_size();
    const auto stream = RandomAccessStream::Create({file, blocks, count}, geometry,
                                                   {free_blocks, writer, file, compression::kFast});
    Common::Error status;
    // Io has one buffer type for reading and writing, hence the cast. The range of the header is
    // asked for after the commit.
    stream->Io(status, IoOperation::kWrite, 0, const_cast<uint8_t*>(sectors.data()), count);
    EXPECT_FALSE(status);
    stream->Io(status, IoOperation::kCommit, 0, nullptr, 0);
    EXPECT_FALSE(status);
    return AddPartition(stream->header_range(), geometry, sectors);
  }

  // The list has to come last, since a reader starts at the end of the stream.
  Bytes Finish() {
    writer.BeginAppend(file);
    WriteImageList(writer, info);
    return file.bytes();
  }

  const EncryptionKeyBlob* const key;
  // Declared ahead of `writer`, which is constructed with it.
  Archive file;
  ImageFileWriter writer;
  ImageStreamInfo info;
};

// Data that compresses, with stretches of zeros.
inline Bytes MakeSectors(size_t size, uint32_t seed) {
  std::mt19937 random(seed);
  Bytes sectors(size);
  // A stretch of 700 bytes stays zero about one time in three; otherwise one byte in five is
  // random. 700 is no multiple of 512, so stretches and sectors do not coincide. The same seed
  // gives the same data again.
  for (size_t i = 0; i < size; i += 700) {
    if (random() % 3 == 0) continue;
    for (size_t j = i; j < std::min(i + 700, size); j += 5) sectors[j] = random();
  }
  return sectors;
}

// The records of all chunks, one behind the other, and then their index; empty ones have no place.
// `header` lacks their number. `sectors`: for a disk, the first one of each chunk.
inline ImageRange StoreChunks(ImageFileWriter& writer, StoreWriter header,
                              const std::vector<Bytes>& records,
                              const std::vector<uint64_t>& sectors = {}) {
  // An entry has 8 bytes for the place and 4 for the length, and 8 more for a disk's sector. The
  // table stores them in planes, so bytes of the same rank lie together: with 3 chunks, the low
  // length byte of chunk 1 is at 8 * 3 + 1 = 25 and the next one at 28.
  const size_t count = records.size(), width = sectors.empty() ? 12 : 20;
  Bytes planes(width * count);
  const auto put = [&](size_t plane, size_t i, uint64_t value, size_t bytes) {
    for (size_t byte = 0; byte < bytes; ++byte) {
      planes[(plane + byte) * count + i] = static_cast<uint8_t>(value >> 8 * byte);
    }
  };
  writer.OpenSegment();
  uint64_t end = 0;
  for (size_t i = 0; i < count; ++i) {
    // The place is the gap since the end of the chunk before, doubled, so that the lowest bit is
    // 0. The first gap counts from 0: a chunk at 100 gives 200. It has to be taken before Write
    // moves the position. An empty chunk leaves `end` alone.
    if (!records[i].empty()) put(0, i, 2 * (writer.position() - end), 8);
    put(8, i, records[i].size(), 4);
    if (!sectors.empty()) put(12, i, sectors[i], 8);
    writer.Write(records[i], DataClass::kChunks);
    if (!records[i].empty()) end = writer.position();
  }
  header.AddNumber(6, uint64_t{count});
  if (!sectors.empty()) header.AddFlag(199);
  Bytes index = header.Sort();
  // One byte holds the header's length, so it may not exceed 255.
  index.insert(index.begin(), static_cast<uint8_t>(index.size()));
  const Bytes table = fixtures::Compress(compression::kZlib, planes);
  index.insert(index.end(), table.begin(), table.end());
  const ImageRange range{writer.position(), index.size()};
  writer.Write(index, DataClass::kMetadata);
  writer.CloseSegment();
  return range;
}

// The digests of the chunks and which of their blocks are present, as a backup stores both.
inline void AddDigests(ImageMaker& maker, PartitionItem& item, const ChunkGeometry& geometry,
                       const Bytes& sectors) {
  // Both lists leave out chunks that are zero throughout. `sectors` must hold whole chunks, for
  // subspan does not check. There is no BeginAppend here, so the call that stored the partition
  // must have made it.
  Bytes digests, present;
  for (size_t at = 0; at < sectors.size(); at += geometry.chunk_bytes()) {
    Bytes bitmap(geometry.bitmap_bytes()), data;
    for (uint32_t i = 0; i < geometry.blocks_per_chunk(); ++i) {
      const auto block =
          std::span(sectors).subspan(at + i * geometry.block_bytes(), geometry.block_bytes());
      if (std::ranges::all_of(block, [](uint8_t byte) { return byte == 0; })) continue;
      // Block 10, for example, is bit 2 of byte 1.
      bitmap[i / 8] |= 1 << i % 8;
      data.insert(data.end(), block.begin(), block.end());
    }
    if (data.empty()) continue;
    // The digest covers the bitmap too, so that the same data in other blocks gives another
    // digest.
    const Md5::Digest digest = Md5().Update(bitmap).Update(data).Finish();
    digests.insert(digests.end(), digest.begin(), digest.end());
    present.insert(present.end(), bitmap.begin(), bitmap.end());
  }
  const auto add = [&](PartitionItem::Range range, const Bytes& bytes) {
    // The position has to be taken before Write moves it.
    item.ranges[range] = {maker.writer.position(), bytes.size()};
    maker.writer.Write(bytes, DataClass::kMetadata);
  };
  maker.writer.OpenSegment();
  add(PartitionItem::kChunkDigests, digests);
  add(PartitionItem::kPresentBlocks, fixtures::Compress(compression::kZlib, present));
  StoreWriter properties;
  properties.Add(0x8013, Bytes{'i', 'd'});
  add(PartitionItem::kProperties, properties.Sort());
  maker.writer.CloseSegment();
}

inline std::unique_ptr<BackupImageReader> OpenImage(Bytes image) {
  std::unique_ptr<BackupImageReader> reader;
  EXPECT_FALSE(CreateBackupImageReader(std::make_unique<Archive>(std::move(image)), reader));
  return reader;
}

}  // namespace resizer::image_maker
