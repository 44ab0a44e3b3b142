/*
 * Hands out blocks by moving a cursor forward through the file and skipping what the reserved map
 * holds. Each map leads a used block to itself, so a lookup that answers 0 means free. Taking and
 * releasing change `allocated_` alone; a released block therefore stays barred by `reserved_`
 * until Reset loads that map anew and sends the cursor back.
 */
#include "archive_media/container/block_allocator.h"

#include <algorithm>
#include <limits>
#include <utility>

namespace backupmedia {

BlockAllocator::BlockAllocator(WritableContainerFile& file, std::span<uint8_t> header_block)
    : file_(file),
      allocated_(LoadMap(header_block, MapRegion::kAllocated)),
      reserved_(LoadMap(header_block, MapRegion::kReserved)),
      cursor_(std::max(file.header().allocation_cursor, kFirstDataBlock)) {}

// May return fewer blocks than wanted, so callers ask again for the rest. With the cursor at 10,
// blocks 10 to 14 and 18 reserved and 8 wanted, the first lookup moves the cursor to 15 and the
// second yields {15, 3}.
BlockMap::Run BlockAllocator::Allocate(uint64_t wanted) {
  // Keeps the byte position of every block handed out within int64_t.
  const uint64_t limit = std::numeric_limits<int64_t>::max() / file_.block_size();
  while (cursor_ < limit) {
    const BlockMap::Run run = reserved_.Lookup(cursor_, limit - cursor_);
    if (run.physical != 0) {
      cursor_ += run.count;
      continue;
    }
    const uint64_t first = cursor_;
    const uint64_t count = std::min(run.count, wanted);
    // The map takes the run before the cursor moves, so if this throws, the cursor still points at
    // the run.
    allocated_.MapRange(first, first, count);
    cursor_ += count;
    return {first, count};
  }
  throw Common::Error(Here(), file_errors::kFileCorrupted);
}

void BlockAllocator::WriteBlock(uint64_t block, std::span<const uint8_t> page) {
  file_.WriteBlocks(block, page);
}

void BlockAllocator::StoreRoots(std::span<uint8_t> header_block) const {
  allocated_.StoreRoot(RegionOf(header_block, file_.header(), MapRegion::kAllocated));
  reserved_.StoreRoot(RegionOf(header_block, file_.header(), MapRegion::kReserved));
}

void BlockAllocator::Reset(std::span<uint8_t> header_block) {
  reserved_ = LoadMap(header_block, MapRegion::kReserved);
  cursor_ = kFirstDataBlock;
}

BlockMap BlockAllocator::LoadMap(std::span<uint8_t> header_block, MapRegion region) {
  return BlockMap(file_, file_.block_size(), RegionOf(header_block, file_.header(), region));
}

}  // namespace backupmedia
