// Which blocks of the volume are in use: a file with one bit for each, the highest bit of a byte
// first.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "fs_drivers/hfsplus/free_space.h"

namespace hfsplus {

class HFSPlusMetadata;

class AllocationFile {
 public:
  explicit AllocationFile(HFSPlusMetadata& metadata) : metadata_(metadata) {}

  uint32_t free_blocks() { return free_space().total() + released_blocks_; }
  // Whether so many can only be had once the volume was stored.
  bool MustStoreFor(uint64_t count) { return released_blocks_ > 0 && count > free_space().total(); }

  // Adds `count` blocks to a fork, in pieces that are multiples of `granule`. False, and nothing
  // happens, when there are not so many.
  [[nodiscard]] bool Allocate(uint32_t count, ExtentsDescriptorArray& fork, uint32_t granule = 1);
  // Nobody gets them before the volume was stored: until then it may need their contents again.
  void Free(std::span<const Extent> blocks) {
    freed_.insert(freed_.end(), blocks.begin(), blocks.end());
  }

  // End a change.
  void Finish();
  void Accept();
  void Undo();  // the file was set back to what it said before

  // The volume was stored.
  void Reuse();

 private:
  FreeSpace& free_space();  // read when it is first asked for
  void ReadBitmap();
  void Mark(Extent blocks, bool used);
  void StoreCounts(uint32_t free_blocks);

  HFSPlusMetadata& metadata_;
  std::optional<FreeSpace> free_space_;
  bool changed_ = false;          // by the present change
  std::vector<Extent> freed_;     // likewise
  std::vector<Extent> released_;  // by changes that are not stored yet
  uint32_t released_blocks_ = 0;
};

}  // namespace hfsplus
