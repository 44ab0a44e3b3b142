/*
 * Opens a partition's data for reading and loads the bitmaps stored beside it. The chunk index is
 * read first, and its header decides whether the chunks are read by a sequential stream or through
 * the image's block storage.
 */
#include "image_engine/reader/partition_data.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "fs_processors/errors.h"
#include "image_engine/random_access/random_access_stream.h"
#include "image_engine/streams/chunk_index.h"
#include "image_engine/streams/sequential_image_stream.h"

namespace resizer {

std::unique_ptr<ImageStream> OpenImageStream(ri_file& image, BlockStorage& blocks,
                                             const PartitionItem& partition,
                                             DeduplicationResolver* resolver) {
  ChunkIndex index = ReadChunkIndex(image, partition.ranges[PartitionItem::kChunkIndex]);
  if (!index.header.Find(index_records::kRandomAccess)) {
    return std::make_unique<SequentialImageStream>(image, std::move(index), partition.info,
                                                   resolver);
  }
  // The block size stays zero when the image states none, and random access cannot work without
  // it.
  if (blocks.block_size() == 0) throw CorruptImage(Here());
  return RandomAccessStream::Open({image, blocks, partition.info}, index.header);
}

Bitmap ReadItemBitmap(ri_file& image, ImageRange range) {
  if (range.length == 0) return {};
  const std::vector<uint8_t> bytes = ReadBytes(image, range);
  // The count is a multiple of eight: 3 stored bytes give 24 bits, whatever number was meant.
  Bitmap bitmap(8 * uint64_t{bytes.size()});
  std::ranges::copy(bytes, bitmap.bytes());
  return bitmap;
}

}  // namespace resizer
