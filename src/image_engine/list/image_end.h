// The end of an image: a store that says where its list is and repeats what describes the newest
// point in time, the store's length, and a magic number.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "image_engine/image_io.h"
#include "image_engine/image_list.h"

namespace resizer {

struct ImageEnd {
  uint64_t position = 0;  // where it begins
  ImageRange list;        // as the image says, which may be wrong
};

// Fills everything of `info` but its items. The stream must hold at least a byte.
ImageEnd ReadImageEnd(ri_file& stream, ImageStreamInfo& info);

// Takes the newest point in time from the items.
std::vector<uint8_t> MakeImageEnd(const ImageStreamInfo& info, ImageRange list);

// One that only tells how the image is protected.
std::vector<uint8_t> MakeProtectionEnd(std::span<const uint8_t> protection_info);

}  // namespace resizer
