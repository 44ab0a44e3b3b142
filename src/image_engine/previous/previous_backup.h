// What a backup that adds a point in time to an image takes over from earlier ones: how a partition
// was cut into chunks, where these lie, and which data need not be stored again.
//
//   LoadPreviousChunkMaps(target, partitions, true, cancel);
//   StartPointInTime(target, info, writer, output);
//   const PreviousBackup previous = SelectPreviousBackup(target, partition, sectors_per_block);
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <span>

#include "image_engine/blocks/block_storage.h"
#include "image_engine/image_file_writer.h"
#include "image_engine/previous/bloom_filter.h"
#include "image_engine/previous/hash_list.h"
#include "image_engine/previous/local_journal.h"
#include "image_engine/previous/previous_points.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

// An earlier partition's chunks.
struct PreviousChunks {
  std::unique_ptr<ImageStream> stream;
  HashList hashes;
};

// The point in time that is being made. What it refers to outlives it.
struct NewPointInTime {
  ri_file& image;  // in the clear
  BlockStorage& blocks;
  const ImageList& items;
  uint32_t first_item;  // of those that belong to the new point

  uint32_t type = PointInTime::kLater;
  Identifier second_identifier{};
  uint32_t chunk_size = 256 << 10;  // bytes, of partitions that are new in the image
  Deduplication deduplication = Deduplication::kOff;
  bool preload = false;  // has the archive open the volumes of earlier chunks
  // Where a partition's grouped digests lie; none: they are not wanted.
  std::function<ImageRange(const PartitionItem&)> find_hash_list{};

  // What is known of earlier data.
  ChunkHashTables known_chunks{};
  BloomFilter known_hashes{};  // of chunks that are not in the tables
  std::unique_ptr<LocalJournal> journal{};
  std::map<uint32_t, PreviousChunks> chunk_maps{};  // by item
};

// Finds an earlier partition for each new one and opens its chunks; with deduplication, learns the
// chunks of the others too. With `allow_bloom_filter` very many of them only go there.
void LoadPreviousChunkMaps(NewPointInTime& target, std::span<const PartitionItem* const> partitions,
                           bool allow_bloom_filter, const CancelFlag* cancel);

struct PreviousBackup {
  ChunkGeometry geometry;  // that the new partition gets, too
  PreviousChunks* chunks;  // null: there is no earlier backup of the partition
};
PreviousBackup SelectPreviousBackup(NewPointInTime& target, const PartitionItem& partition,
                                    uint32_t sectors_per_block);

// How a partition without an earlier backup is cut: chunks begin where a FAT partition's clusters
// do, and there are not too many of them. `chunk_size`: bytes.
ChunkGeometry ChooseChunkGeometry(const PartitionItem& partition, uint32_t sectors_per_block,
                                  uint32_t chunk_size);

// Lets `writer` append the point's data to `output`, and the journal go on or begin anew for it.
// `info`: of the whole image.
void StartPointInTime(NewPointInTime& target, const ImageStreamInfo& info, ImageFileWriter& writer,
                      raccess_file& output);

}  // namespace resizer
