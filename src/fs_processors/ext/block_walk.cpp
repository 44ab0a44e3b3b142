/*
 * Reports the mapping blocks and data runs of an inode to a visitor, in logical order, from an
 * extent tree or from plain block pointers. Walk resets the state that the recursion shares and
 * picks the path: WalkTree passes extents on as they are stored, while WalkPointer collects single
 * pointers in `run_` until FinishRun hands them over. `position_` carries the logical place along.
 * A map that breaks the rules ends in an exception, possibly after part of it was visited.
 */
#include "fs_processors/ext/block_walk.h"

#include <algorithm>

#include "fs_formats/ext/indirect_blocks.h"
#include "fs_processors/errors.h"

namespace resizer {

namespace inode = ext::inode;

bool MapsBlocks(const ExtVolume& volume, const uint8_t* record) {
  switch (inode::kMode.Get(record) & inode::kTypeMask) {
    case 0:  // some reserved inodes
      return volume.GetBlockCount(record) > 0;
    case inode::kRegularFile:
    case inode::kDirectory:
      return true;
    case inode::kSymbolicLink:
      // A short link keeps its text in the map itself, so a block for attributes may be the only
      // one it has. Only more than that means that the map names blocks.
      return volume.GetBlockCount(record) > (volume.GetAttributeBlock(record) != 0 ? 1 : 0);
    default:
      return false;
  }
}

BlockWalker::Totals BlockWalker::Walk(const uint8_t* record, BlockVisitor& visitor) {
  visitor_ = &visitor;
  totals_ = {};
  position_ = 0;
  run_ = {};
  if (!MapsBlocks(volume_, record)) return totals_;
  const std::span map(record + inode::kBlockMap, inode::kBlockMapSize);
  if ((inode::kFlags.Get(record) & inode::kHasExtents) != 0) {
    const std::optional<ext::ExtentNode> root = ext::ExtentNode::Read(map);
    if (!root || !volume_.superblock().Has(ext::kExtents)) throw CorruptInode(Here());
    WalkTree(map, root->depth(), 0);
  } else {
    for (uint32_t pointer = 0; pointer < ext::kBlockPointers; ++pointer) {
      const uint32_t level = pointer < ext::kDirectBlocks ? 0 : pointer - ext::kDirectBlocks + 1;
      WalkPointer(LoadLe<uint32_t>(&map[pointer * 4]), level);
    }
    FinishRun();
  }
  return totals_;
}

void BlockWalker::WalkPointer(uint64_t block, uint32_t level) {
  if (level == 0) return AddToRun(block);
  // A zero pointer is a hole as large as all that it could map: with blocks of 4096 bytes, level 2
  // skips 1024 * 1024 logical blocks. The run ends first, as the next block may follow on the
  // drive but not in the file.
  if (block == 0) {
    FinishRun();
    uint64_t covered = 1;
    for (uint32_t i = 0; i < level; ++i) covered *= volume_.block_size() / 4;
    position_ += covered;
    return;
  }
  // The visitor gets the data before this block first, which keeps its calls in the order of the
  // file.
  FinishRun();
  const std::span<const uint8_t> contents = ReadMapping(block, level);
  for (size_t at = 0; at < contents.size(); at += 4) {
    WalkPointer(LoadLe<uint32_t>(&contents[at]), level - 1);
  }
}

std::span<const uint8_t> BlockWalker::ReadMapping(uint64_t block, uint32_t level) {
  // Each level has its own buffer, as the caller still reads the parent while its children are
  // loaded. Levels fall on the way down, so the vector does not grow while such a parent is in
  // use.
  if (buffers_.size() <= level) buffers_.resize(level + 1);
  AlignedBuffer& buffer = buffers_[level];
  if (buffer.size() != volume_.block_size()) buffer = AlignedBuffer(volume_.block_size());
  // A map with more mapping blocks than the file system has blocks must name some twice. This
  // bounds the walk even if the visitor accepts repeats.
  if (++totals_.mapping > volume_.geometry().block_count ||
      block >= volume_.geometry().block_count) {
    throw InvalidBlockList(Here());
  }
  Read(block, buffer.data());
  visitor_->VisitMapping(block, buffer);
  return buffer;
}

void BlockWalker::AddToRun(uint64_t block) {
  if (run_.length > 0 && (block != run_.physical + run_.length || block == 0)) FinishRun();
  if (block != 0) {
    if (block >= volume_.geometry().block_count) throw InvalidBlockList(Here());
    if (run_.length == 0) run_ = {.logical = position_, .physical = block, .length = 0};
    ++run_.length;
  }
  ++position_;
}

void BlockWalker::FinishRun() {
  if (run_.length == 0) return;
  totals_.data += run_.length;
  const ext::Extent run = std::exchange(run_, {});
  visitor_->VisitData(run);
}

void BlockWalker::WalkTree(std::span<const uint8_t> bytes, uint32_t depth, uint64_t from) {
  const std::optional<ext::ExtentNode> node = ext::ExtentNode::Read(bytes);
  if (!node || node->depth() != depth) throw CorruptInode(Here());
  for (uint32_t i = 0; i < node->count(); ++i) {
    if (depth > 0) {
      const ext::ExtentNode::Child child = node->GetChild(i);
      // Entries must ascend and not overlap, nor start before what the parent says: after an
      // extent that ends at 8, one that starts at 6 is corrupt.
      if (child.logical < std::max(position_, from)) throw CorruptInode(Here());
      WalkTree(ReadMapping(child.block, depth), depth - 1, child.logical);
      continue;
    }
    const ext::Extent extent = node->GetExtent(i);
    if (extent.length == 0 || extent.logical < std::max(position_, from)) {
      throw CorruptInode(Here());
    }
    const uint64_t blocks = volume_.geometry().block_count;
    // Subtracting avoids a sum that could overflow; the first test keeps the difference from
    // wrapping.
    if (extent.physical >= blocks || extent.length > blocks - extent.physical) {
      throw InvalidBlockList(Here());
    }
    position_ = extent.end();
    totals_.data += extent.length;
    visitor_->VisitData(extent);
  }
}

namespace {

class Mapper : public BlockVisitor {
 public:
  explicit Mapper(uint64_t blocks) : seen_(blocks) {}

  void VisitMapping(uint64_t block, std::span<const uint8_t>) override { Claim(block, 1); }
  void VisitData(const ext::Extent& run) override {
    Claim(run.physical, run.length);
    if (!list_.Insert(run)) throw CorruptInode(Here());
  }
  ext::ExtentList Take() { return std::move(list_); }

 private:
  void Claim(uint64_t first, uint64_t count) {
    // A block that this inode names twice, as data or as mapping, fails here, which also ends
    // loops. Other inodes are not compared, since each call of MapInodeBlocks starts with an empty
    // bitmap.
    if (!seen_.ClaimRange(first, first + count)) throw InvalidBlockList(Here());
  }

  Bitmap seen_;
  ext::ExtentList list_;
};

}  // namespace

ext::ExtentList MapInodeBlocks(ExtVolume& volume, const uint8_t* record) {
  Mapper mapper(volume.geometry().block_count);
  BlockWalker(volume).Walk(record, mapper);
  return mapper.Take();
}

}  // namespace resizer
