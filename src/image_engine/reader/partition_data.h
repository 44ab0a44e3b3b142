// What an image stores of a partition, opened for reading.
#pragma once

#include <memory>

#include "fs_formats/bitmap.h"
#include "image_engine/blocks/block_storage.h"
#include "image_engine/image_io.h"
#include "image_engine/image_list.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

// `image` is the image in the clear; it, the blocks and the resolver, which may be null, outlive
// the stream.
std::unique_ptr<ImageStream> OpenImageStream(ri_file& image, BlockStorage& blocks,
                                             const PartitionItem& partition,
                                             DeduplicationResolver* resolver);

// Without bits when none are stored.
Bitmap ReadItemBitmap(ri_file& image, ImageRange range);

}  // namespace resizer
