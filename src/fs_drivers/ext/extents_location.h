// The blocks of a file whose inode has an extent tree.
//
// The tree is read as a whole when it is first asked, changed as a plain list, and made anew when
// it is stored, with no more nodes than it needs. Blocks for its nodes are taken with each change,
// so that storing it needs no room.
#pragma once

#include <span>
#include <vector>

#include "fs_drivers/ext/location.h"
#include "fs_formats/ext/extent_tree.h"

namespace extfs {

class ExtentsLocationProcessor final : public InodeLocationProcessor {
 public:
  explicit ExtentsLocationProcessor(ExtfsInode& inode) : inode_(inode) {}

  uint64_t GetMaxBlocks() const override { return uint64_t{1} << 32; }
  BlockRun MapBlock(uint64_t logical) override;
  uint64_t MapWritten(uint64_t logical, uint64_t physical, uint64_t count) override;
  void FreeFrom(uint64_t first) override;
  void Store() override;

 private:
  using Extents = std::vector<ext::Extent>;

  void Load();
  void ReadNode(std::span<const uint8_t> bytes, uint32_t depth, Extents& extents,
                std::vector<uint64_t>& nodes) const;
  Extents::iterator FirstBehind(uint64_t logical);  // the first that ends behind the block
  // Takes or frees blocks for the nodes of a tree of so many extents.
  void MakeRoomFor(size_t extents);

  ExtfsInode& inode_;
  bool loaded_ = false;
  bool changed_ = false;
  Extents extents_;              // in their order
  std::vector<uint64_t> nodes_;  // blocks of the tree below its root
};

}  // namespace extfs
