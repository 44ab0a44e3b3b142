// Checks an image without restoring it: reads every stored chunk once, unpacks it and compares it
// with what the item's chunk index says, and with its digest where the image has one.
//
// Any changed byte that would change a restored partition is found, but for three that an image may
// say only once: which blocks a chunk without a digest has, as long as their number stays; a
// partition's size, as long as its chunks fit; and how far the grid of chunks begins in front of
// it.
#pragma once

#include "fs_formats/bitmap.h"
#include "image_engine/blocks/block_storage.h"
#include "image_engine/image_interfaces.h"
#include "image_engine/image_list.h"

namespace resizer {

struct CheckedImage {
  ri_file& stream;  // in the clear
  BlockStorage& blocks;
  DeduplicationResolver* resolver;  // null: deduplicated partitions are refused
};

// Leaves out the items whose bit is set. Throws the first error that it finds. Chunks are read on
// the caller's thread, from the archive's last volume to its first, and unpacked by others; a few
// are in memory at a time.
void CheckImage(const CheckedImage& image, const ImageList& items, const Bitmap& left_out,
                const WorkControl& control);

}  // namespace resizer
