// Which blocks of a container file are in use, and which a writer may take.
//
// A freed block stays untouched until the next reset: the stored header, and readers that opened
// the container before, may still lead to it. So there are two maps, and free is what was free at
// the last reset and has not been taken since.
#pragma once

#include <cstdint>
#include <span>

#include "archive_media/container/block_map.h"
#include "archive_media/container/writable_container_file.h"

namespace backupmedia {

class BlockAllocator : public BlockMap::Store {
 public:
  // `header_block` is the container's current one. `file` outlives the allocator.
  BlockAllocator(WritableContainerFile& file, std::span<uint8_t> header_block);

  // Takes up to `wanted` blocks that lie together.
  BlockMap::Run Allocate(uint64_t wanted);
  void Release(uint64_t first, uint64_t count) { allocated_.MapRange(first, 0, count); }

  void WriteBlock(uint64_t block, std::span<const uint8_t> page) override;
  uint64_t AllocateBlock() override { return Allocate(1).physical; }
  void ReleaseBlock(uint64_t block) override { Release(block, 1); }

  // Writes the map of used blocks, which changes by that itself.
  void Flush() { allocated_.Flush(*this); }

  uint64_t cursor() const { return cursor_; }
  void StoreRoots(std::span<uint8_t> header_block) const;

  // After a commit with a reset: what `header_block` calls free is free.
  void Reset(std::span<uint8_t> header_block);

 private:
  BlockMap LoadMap(std::span<uint8_t> header_block, MapRegion region);

  WritableContainerFile& file_;
  BlockMap allocated_;
  BlockMap reserved_;  // as `allocated_` was at the last reset
  uint64_t cursor_;
};

}  // namespace backupmedia
