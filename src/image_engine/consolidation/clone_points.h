// Copies points in time to another image, each with all that belongs to it: the new image needs
// nothing of the old one. This is how a long chain of backups becomes a shorter one.
#pragma once

#include <span>

#include "image_engine/blocks/block_storage.h"
#include "image_engine/image_interfaces.h"
#include "image_engine/image_list.h"

namespace resizer {

struct CloneSource {
  ri_file& stream;  // in the clear
  BlockStorage& blocks;
  const ImageList& items;
  DeduplicationResolver* resolver;  // null: references stay references
};

// `points` are items of the source. The target's list is written last, so it has nothing of them
// when that fails. Throws DiskQuotaOverflow when they would not fit.
void ClonePointsInTime(const CloneSource& source, std::span<const uint32_t> points,
                       const CloneTarget& target, const CloneOptions& options);

}  // namespace resizer
