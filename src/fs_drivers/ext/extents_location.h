// The blocks of a file whose inode has an extent tree.
//
// Who reads gets the leaf that leads there. The first change reads the tree as a whole; from then
// on it is changed as a plain list, and made anew with each change, with no more nodes than it
// needs; only a cut leaves the nodes as they are. On the device it is whole at any time.
#pragma once

#include <span>
#include <vector>

#include "fs_drivers/cached_block.h"
#include "fs_drivers/ext/location.h"
#include "fs_formats/ext/extent_tree.h"

namespace extfs {

class ExtentsLocationProcessor final : public InodeLocationProcessor {
 public:
  explicit ExtentsLocationProcessor(ExtfsInode& inode) : inode_(inode) {}

  uint64_t GetMaxBlocks() const override { return uint64_t{1} << 32; }
  BlockRun MapBlock(uint64_t logical) override;
  void MapWritten(uint64_t logical, uint64_t physical, uint64_t count, uint64_t size) override;
  void FreeFrom(uint64_t first) override;

 private:
  using Extents = std::vector<ext::Extent>;
  // Blocks of the tree below its root, level by level from the leaves upward. 0: yet to be taken.
  using Nodes = std::vector<std::vector<uint64_t>>;

  ext::ExtentNode ReadRoot() const;
  // `block` keeps the child's bytes.
  ext::ExtentNode ReadChild(const ext::ExtentNode& node, uint32_t index, BlockRef& block) const;
  void LoadLeafOf(uint64_t logical);
  void LoadAll();
  void ReadNode(const ext::ExtentNode& node, Extents& extents, Nodes& nodes) const;
  void AddExtents(const ext::ExtentNode& leaf, Extents& extents) const;
  Extents::iterator FirstBehind(uint64_t logical);  // the first that ends behind the block

  // How the list has changed: at its end, or anywhere.
  enum class How { kLonger, kShorter, kOther };
  // The inode has so many more blocks of data.
  void Store(How how, int64_t added_blocks, uint64_t size);
  Nodes Fit(Nodes nodes) const;
  // Makes the root, and hands out the other nodes that change.
  Nodes Cut(std::span<uint8_t> root, const ext::WriteNode& write) const;
  bool CanStay(const Nodes& nodes, How how) const;
  // Makes the root, and hands out the other nodes that are not yet like this in their blocks.
  void Build(const Nodes& nodes, std::span<uint8_t> root, const ext::WriteNode& write) const;

  ExtfsInode& inode_;
  bool all_loaded_ = false;
  // The file's extents between two of its blocks, in their order.
  uint64_t start_ = 0;
  uint64_t end_ = 0;
  Extents extents_;
  Nodes nodes_;
  size_t stored_ = 0;  // extents from the first on that full leaves hold as Build() makes them
};

}  // namespace extfs
