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

  // Without a journal, some free blocks are never given to files, so that Lend() has some.
  uint32_t Reserve() const;
  // All others.
  uint32_t free_blocks() { return free_space().total() + released_blocks_; }
  // Whether so many can only be had once the volume was stored.
  bool MustStoreFor(uint64_t count) { return released_blocks_ > 0 && count > free_space().total(); }

  // Adds `count` blocks to a fork, in pieces that are multiples of `granule`. False, and nothing
  // happens, when there are not so many.
  [[nodiscard]] bool Allocate(uint32_t count, ExtentsDescriptorArray& fork, uint32_t granule = 1);
  // Nobody gets them before the volume was stored: until then it may need their contents again.
  void Free(std::span<const Extent> blocks);

  // For what is needed only until the volume was stored: up to `count` blocks, a multiple of
  // `granule`. Nothing when no free run is long enough.
  std::optional<Extent> Lend(uint32_t count, uint32_t granule);
  // Likewise, for blocks that may be in use or free.
  void HoldBack(std::span<const Extent> blocks) {
    lent_.insert(lent_.end(), blocks.begin(), blocks.end());
  }
  // Nobody needs what was lent.
  void TakeBack();
  // Of these many, files cannot take any.
  uint32_t lendable() const { return reserve_.total(); }

  // Marks what is not free as used, and the other way round when nothing but this bitmap can have
  // been behind.
  void Renew(FreeSpace free, bool was_behind);

  // End a change.
  void Finish();
  void Accept();
  void Undo();  // the file was set back to what it said before

  // The volume was stored.
  void Reuse();

 private:
  FreeSpace& free_space();  // read when it is first asked for
  FreeSpace ReadBitmap();
  void SetFreeSpace(FreeSpace free_space);
  void FillReserve();
  void Mark(Extent blocks, bool used);
  void StoreCounts(uint32_t free_for_files);

  HFSPlusMetadata& metadata_;
  std::optional<FreeSpace> free_space_;
  FreeSpace reserve_;
  bool changed_ = false;          // by the present change
  std::vector<Extent> freed_;     // likewise
  std::vector<Extent> released_;  // by changes that are not stored yet
  uint32_t released_blocks_ = 0;
  std::vector<Extent> lent_;
};

}  // namespace hfsplus
