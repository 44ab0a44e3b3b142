// Walks the blocks of one inode after the other, whichever way they are mapped.
#pragma once

#include <span>
#include <vector>

#include "fs_formats/ext/extent_list.h"
#include "fs_formats/ext/extent_tree.h"
#include "fs_processors/ext/ext_volume.h"

namespace resizer {

class BlockVisitor {
 public:
  virtual ~BlockVisitor() = default;
  // A block that says where others lie: an indirect block, or a node of an extent tree. It comes
  // before what it maps. Its contents are valid during the call. A visitor that throws for a block
  // it has seen before ends every loop in a damaged map.
  virtual void VisitMapping(uint64_t block, std::span<const uint8_t> contents) = 0;
  virtual void VisitData(const ext::Extent& run) = 0;
};

class BlockWalker {
 public:
  struct Totals {
    uint64_t mapping = 0;
    uint64_t data = 0;
    uint64_t blocks() const { return mapping + data; }
  };

  explicit BlockWalker(ExtVolume& volume) : volume_(volume) {}
  virtual ~BlockWalker() = default;

  // Nothing is visited of an inode that maps no blocks. CorruptInode and InvalidBlockList when the
  // map cannot be right. Block numbers were checked to lie in the file system.
  Totals Walk(const uint8_t* inode, BlockVisitor& visitor);

 protected:
  virtual void Read(uint64_t block, void* buffer) { volume_.ReadBlocks(block, 1, buffer); }

 private:
  void WalkPointer(uint64_t block, uint32_t level);
  void WalkTree(std::span<const uint8_t> bytes, uint32_t depth, uint64_t from);
  std::span<const uint8_t> ReadMapping(uint64_t block, uint32_t level);
  void AddToRun(uint64_t block);
  void FinishRun();

  ExtVolume& volume_;
  std::vector<AlignedBuffer> buffers_;  // one for each level
  BlockVisitor* visitor_ = nullptr;
  Totals totals_;
  uint64_t position_ = 0;  // the next logical block
  ext::Extent run_;
};

// Whether the inode's block map names blocks. That of a short symbolic link or a device holds
// something else.
bool MapsBlocks(const ExtVolume& volume, const uint8_t* inode);

// The file's blocks. Meant for an inode that no check has looked at yet, too.
ext::ExtentList MapInodeBlocks(ExtVolume& volume, const uint8_t* inode);

}  // namespace resizer
