// Puts what an image holds of a partition onto a disk.
//
// The caller's thread reads the chunks in the order in which they lie in the archive, others
// decompress them, and one writes. About 16 MiB of blocks are in flight, whatever the partition's
// size.
#pragma once

#include "fs_formats/bitmap.h"
#include "fs_processors/partition_info.h"
#include "fs_processors/progress.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

// Writes the stream's sector 0 to the place's first sector, and so on, up to the end of the place:
// an image may hold more than the stream, whose end is that of the file system. Blocks that the
// image does not hold keep what the disk has there; so do the chunks whose bit in `skipped` is set,
// which may have fewer bits than there are chunks.
//
// Throws ResizeImpossible, before it writes, when the place is too small or its sectors do not fit.
// The place's cancel flag ends it with Canceled.
void RestoreStreamToDisk(ImageStream& stream, const PartitionPlace& place, const Bitmap& skipped,
                         Progress& progress);

}  // namespace resizer
