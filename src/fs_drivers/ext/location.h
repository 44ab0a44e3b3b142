// Where the blocks of a file lie. An inode names them in one of two ways, each with its processor.
//
// Changes reach the inode's block map and the blocks that map further ones, and are counted in the
// inode's number of blocks. They are steps of a change of the volume: what a block map leads to
// reaches the device before it.
#pragma once

#include <cstdint>
#include <memory>

namespace extfs {

class ExtfsInode;

struct BlockRun {
  static constexpr uint64_t kHole = ~uint64_t{0};

  uint64_t physical = kHole;  // the first block
  uint64_t count = 0;         // blocks of the file that go on like this
  bool unwritten = false;     // there are blocks, but they read as zeros

  bool HasData() const { return physical != kHole && !unwritten; }
};

class InodeLocationProcessor {
 public:
  virtual ~InodeLocationProcessor() = default;

  virtual uint64_t GetMaxBlocks() const = 0;  // of a file

  // From a block below the maximum on.
  virtual BlockRun MapBlock(uint64_t logical) = 0;

  // Puts `count` blocks, which hold their data already, into a hole, or tells of unwritten ones
  // that they are written. The inode gets `size` with them.
  virtual void MapWritten(uint64_t logical, uint64_t physical, uint64_t count, uint64_t size) = 0;

  // Frees every block from `first` on, before the inode's size becomes smaller.
  virtual void FreeFrom(uint64_t first) = 0;

 protected:
  InodeLocationProcessor() = default;
};

// The one that the inode's flags ask for. The inode outlives it.
std::unique_ptr<InodeLocationProcessor> MakeLocationProcessor(ExtfsInode& inode);

}  // namespace extfs
