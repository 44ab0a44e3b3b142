// Where forks go on whose record has no room for all their extents.
#pragma once

#include <cstdint>
#include <functional>

#include "fs_drivers/hfsplus/btree.h"

namespace hfsplus {

class HFSPlusMetadata;

class ExtentsOverflowFile {
 public:
  ExtentsOverflowFile(HFSPlusMetadata& metadata, SpecialFile& file)
      : metadata_(metadata), tree_(file, extents_key::kOrder) {}

  // Completes the extents of a fork that has `total` blocks.
  void Load(uint32_t file_id, extents_key::ForkType type, uint32_t total,
            ExtentsDescriptorArray& extents);

  // For forks that cannot be completed. Both read only what leads to a block.
  //
  // Whether further extents begin at a block, as far as anybody can tell. If not, those before it
  // are not what they were.
  bool MayGoOn(uint32_t file_id, extents_key::ForkType type, uint32_t block);
  // Where a fork of `total` blocks goes on from one of them, up to the end of the extent.
  Extent Map(uint32_t file_id, extents_key::ForkType type, uint32_t total, uint32_t block);

  // Stores what has changed behind the first eight extents.
  void Store(uint32_t file_id, extents_key::ForkType type, const ExtentsDescriptorArray& before,
             const ExtentsDescriptorArray& now);

  // Calls `visit` with every group of extents that stands in a record.
  void VisitGroups(const std::function<void(const uint8_t* group)>& visit);

  void Undo() { tree_.Undo(); }  // see BTree

 private:
  HFSPlusMetadata& metadata_;
  BTree tree_;
};

}  // namespace hfsplus
