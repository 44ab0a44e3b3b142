/*
 * Deals with extent trees whose runs a copy splits into more pieces than their nodes can hold.
 * Before the copy, FindFragmentedTrees tries the update on scratch copies of each tree's nodes and
 * records the inodes and tree blocks that do not fit in the shared ContentUpdate. After the copy,
 * RebuildFragmentedTrees reads the old trees from their new places, translates their runs and
 * writes new trees, while the bitmap of used blocks follows each block that is taken or given
 * back.
 */
#include "fs_processors/ext/fragmented_trees.h"

#include "fs_formats/ext/extent_tree.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/block_allocator.h"
#include "fs_processors/ext/block_walk.h"
#include "fs_processors/ext/inode_tables.h"

namespace resizer {

namespace inode = ext::inode;

namespace {

bool HasExtents(const uint8_t* record) {
  return (inode::kFlags.Get(record) & inode::kHasExtents) != 0;
}

// One object serves all inodes: Look resets the list and the count, so the caller has to read both
// before it looks at the next inode.
class Finder : public BlockVisitor {
 public:
  Finder(ContentUpdate& update, const BlockMoves& moves) : update_(update), moves_(moves) {}

  // Whether the tree cannot stay as it is.
  bool Look(BlockWalker& walker, const uint8_t* record) {
    mapping.clear();
    extents = 0;
    // The root lies in the inode record and is tried here; the blocks below it come through
    // VisitMapping during the walk.
    fits_ = FitsIn({record + inode::kBlockMap, inode::kBlockMapSize});
    walker.Walk(record, *this);
    return !fits_;
  }

  void VisitMapping(uint64_t block, std::span<const uint8_t> contents) override {
    mapping.push_back(block);
    // Once one node has failed, no further trials run, but the walk goes on, as the caller needs
    // the full list of tree blocks.
    fits_ = fits_ && FitsIn(contents);
  }
  // A run that lands in 3 places adds 3, one that moves as a whole adds 1.
  void VisitData(const ext::Extent& run) override { extents += moves_.Find(run).size(); }

  std::vector<uint64_t> mapping;
  uint64_t extents = 0;  // after the copy

 private:
  // The trial runs on a copy, so the node that the walk still uses stays as it is; only the answer
  // is kept.
  bool FitsIn(std::span<const uint8_t> node) {
    std::vector<uint8_t> copy(node.begin(), node.end());
    return update_.UpdateNode(copy);
  }

  ContentUpdate& update_;
  const BlockMoves& moves_;
  bool fits_ = true;
};

}  // namespace

uint64_t FindFragmentedTrees(ExtVolume& source, const ExtUsage& usage, const BlockMoves& moves,
                             ContentUpdate& update) {
  if (!moves.MovesAny() || !source.superblock().Has(ext::kExtents)) return 0;
  BlockWalker walker(source);
  Finder finder(update, moves);
  ContentUpdate::Fragmented& found = update.fragmented();
  uint64_t extra = 0;
  ForEachInodeIn(source, usage.inodes, [&](uint32_t number, const uint8_t* record) {
    if (!HasExtents(record) || !MapsBlocks(source, record) || !finder.Look(walker, record)) return;
    found.inodes.push_back(number);
    // The bitmap gets its size with the first find, so a count of 0 means that no tree has been
    // found yet.
    if (found.maps.count() == 0) found.maps.Init(usage.blocks.count());
    for (const uint64_t block : finder.mapping) found.maps.Set(block);
    const uint64_t needed = ext::MeasureExtentTree(finder.extents, source.block_size()).blocks;
    // Only growth counts: a tree with 2 blocks that needs 5 adds 3, one with 4 that needs 3 adds
    // 0. Taking the minimum first keeps the unsigned difference from wrapping.
    extra += needed - std::min<uint64_t>(needed, finder.mapping.size());
  });
  return extra;
}

namespace {

// Walks maps that lie in the target but still name blocks of the source.
class CopiedWalker : public BlockWalker {
 public:
  CopiedWalker(ExtVolume& source, ExtVolume& target, const BlockMoves& moves)
      : BlockWalker(source), target_(target), moves_(moves) {}

 private:
  void Read(uint64_t block, void* buffer) override {
    target_.ReadBlocks(moves_.Find(block), 1, buffer);
  }

  ExtVolume& target_;
  const BlockMoves& moves_;
};

struct Collector : BlockVisitor {
  explicit Collector(const BlockMoves& found) : moves(found) {}
  void VisitMapping(uint64_t block, std::span<const uint8_t>) override {
    mapping.push_back(moves.Find(block));
  }
  void VisitData(const ext::Extent& run) override {
    const std::vector<ext::Extent> parts = moves.Find(run);
    extents.insert(extents.end(), parts.begin(), parts.end());
    // Counts the length of the run and not its pieces, since a split leaves the sum of blocks as
    // it was.
    blocks += run.length;
  }

  const BlockMoves& moves;
  std::vector<uint64_t> mapping;
  std::vector<ext::Extent> extents;
  uint64_t blocks = 0;
};

}  // namespace

void RebuildFragmentedTrees(ExtVolume& source, ExtVolume& target, const BlockMoves& moves,
                            const InodeNumbers& numbers, const std::vector<uint32_t>& inodes,
                            Bitmap& used) {
  ExtBlockAllocator allocator(used);
  CopiedWalker walker(source, target, moves);
  AlignedBuffer block(target.block_size());
  for (const uint32_t number : inodes) {
    const uint32_t now = numbers.Find(number);
    std::vector<uint8_t> record = target.CopyInode(now);
    Collector collector(moves);
    // The walk has to end before anything is written, because the new nodes go into the same
    // blocks from which the old ones are read.
    walker.Walk(record.data(), collector);

    std::vector<uint64_t>& blocks = collector.mapping;
    const uint64_t needed =
        ext::MeasureExtentTree(collector.extents.size(), target.block_size()).blocks;
    // Spare blocks go back first, so the difference below cannot wrap. With 4 blocks and 2 needed,
    // two are cleared and Take gets 0; with 1 block and 3 needed, nothing is cleared and Take gets
    // 2.
    for (; blocks.size() > needed; blocks.pop_back()) used.Clear(blocks.back());
    const std::vector<uint64_t> more = allocator.Take(needed - blocks.size());
    blocks.insert(blocks.end(), more.begin(), more.end());
    const auto write = [&](uint64_t to, std::span<const uint8_t> contents) {
      std::ranges::copy(contents, block.data());
      target.WriteBlocks(to, 1, block.data());
    };
    if (!ext::BuildExtentTree(collector.extents, blocks, target.block_size(),
                              {&record[inode::kBlockMap], inode::kBlockMapSize}, write)) {
      ThrowInternalError(Here(), "Internal error: invalid amount of indirects given");
    }
    // The inode's count covers data, tree and attribute blocks: 100 data blocks, 2 tree blocks and
    // an attribute block give 103.
    const uint64_t attributes = target.GetAttributeBlock(record.data()) != 0 ? 1 : 0;
    target.SetBlockCount(record.data(), collector.blocks + blocks.size() + attributes);
    target.WriteInode(now, record);
  }
}

}  // namespace resizer
