// Which chunks of a partition a restore need not write, because the target has them already.
//
// The answers have a bit for each chunk of the stream, set for those that can be skipped. Chunks
// that the image does not store are among them.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/bitmap.h"
#include "fs_processors/progress.h"
#include "image_engine/change_block_tracker.h"
#include "image_engine/image_list.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

// `stream` and `partition` are the same item of `image`, which is in the clear.
struct StoredPartition {
  ri_file& image;
  ImageStream& stream;
  const PartitionItem& partition;
};

Bitmap MarkAbsentChunks(ImageStream& stream);

// Reads the target and compares it with the digests that the image stores of its chunks. The
// place's sectors are as large as the stream's.
Bitmap MarkChunksMatchingTarget(const StoredPartition& stored, const PartitionPlace& place,
                                Progress& progress);

// `changed`: the parts of the target that are not what was stored, in sectors of the partition.
Bitmap MarkChunksOutsideRanges(const StoredPartition& stored,
                               std::vector<Fdisk::SectorRange> changed);

}  // namespace resizer
