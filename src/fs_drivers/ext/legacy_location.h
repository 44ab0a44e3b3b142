// The blocks of a file whose inode names the first ones, and then blocks with the numbers of
// further ones, up to three levels deep. All is read and changed in place.
#pragma once

#include <functional>
#include <vector>

#include "fs_drivers/cached_volume.h"
#include "fs_drivers/ext/location.h"

namespace extfs {

class LegacyLocationProcessor final : public InodeLocationProcessor {
 public:
  explicit LegacyLocationProcessor(ExtfsInode& inode);

  uint64_t GetMaxBlocks() const override;
  BlockRun MapBlock(uint64_t logical) override;
  void MapWritten(uint64_t logical, uint64_t physical, uint64_t count, uint64_t size) override;
  void FreeFrom(uint64_t first) override;

 private:
  // The inode's block map, or a block with numbers of others.
  struct Node {
    BlockRef block;  // none for the inode's
    uint32_t Get(const ExtfsInode& inode, uint32_t index) const;
    void Set(ExtfsInode& inode, uint32_t index, uint32_t value) const;
  };

  // The way to one block of the file: an entry of the inode, and one of each level below.
  struct Path {
    uint32_t levels = 0;  // below the inode's entry
    uint32_t root = 0;    // that entry
    uint64_t offset = 0;  // of the block, within what the entry maps
  };

  BlockRun FindRun(uint64_t logical) const;
  Path FindPath(uint64_t logical) const;
  uint64_t Span(uint32_t levels) const;  // blocks that an entry maps
  // Answers for how many it did, and counts new nodes.
  uint64_t MapSome(uint64_t logical, uint64_t physical, uint64_t count, uint64_t& nodes);
  void Cut(const Node& node, uint32_t index, uint32_t end, uint32_t levels, uint64_t kept);
  void FreeTree(uint32_t block, uint32_t levels);
  void FreeBlocks(uint64_t first, uint64_t count);

  ExtfsInode& inode_;
  const uint32_t numbers_;  // in a block

  // What was found last: files are mostly read from one end to the other.
  BlockRun last_run_;
  uint64_t last_start_ = 0;
};

}  // namespace extfs
