/*
 * Finds, enters and frees the blocks of a file whose inode holds plain block numbers: some lead to
 * data directly, the last three through one, two or three levels of blocks full of numbers.
 * FindPath() turns a logical block into a way through these levels, which FindRun() and MapSome()
 * then walk, a node without a block being the inode's own map. MapBlock() remembers the last run,
 * so whatever changes the map has to drop it first. The inode's block count covers data and blocks
 * of numbers alike.
 */
#include "fs_drivers/ext/legacy_location.h"

#include <algorithm>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/inode.h"
#include "fs_drivers/failure.h"
#include "fs_formats/ext/indirect_blocks.h"
#include "kernel/bytes.h"

namespace extfs {

using ext::kBlockPointers;
using ext::kDirectBlocks;

uint32_t LegacyLocationProcessor::Node::Get(const ExtfsInode& inode, uint32_t index) const {
  const uint8_t* const numbers =
      block ? block.bytes().data() : inode.record().data() + ext::inode::kBlockMap;
  return LoadLe<uint32_t>(numbers + 4 * index);
}

// A change of the inode's own map goes through the inode, which prepares its block in the table.
// The index is not checked here.
void LegacyLocationProcessor::Node::Set(ExtfsInode& inode, uint32_t index, uint32_t value) const {
  if (!block) {
    StoreLe(&inode.ChangeBlockMap()[4 * index], value);
    return;
  }
  inode.driver().PrepareBlockWrite(block);
  StoreLe(&block.bytes()[4 * index], value);
  block.MarkDirty();
}

LegacyLocationProcessor::LegacyLocationProcessor(ExtfsInode& inode)
    : inode_(inode), numbers_(inode.driver().block_size() / 4) {}

// How many blocks one entry maps. With blocks of 4096 bytes, thus 1024 numbers each, that is 1,
// 1024, 1048576 and 1073741824 for levels 0 to 3.
uint64_t LegacyLocationProcessor::Span(uint32_t levels) const {
  uint64_t span = 1;
  while (levels-- > 0) span *= numbers_;
  return span;
}

uint64_t LegacyLocationProcessor::GetMaxBlocks() const {
  return kDirectBlocks + Span(1) + Span(2) + Span(3);
}

// With 1024 numbers to a block, logical block 2000 is 1988 behind the 12 direct ones. The entry of
// one level covers 1024 of these, so the path is entry 13 with two levels and the offset 964.
LegacyLocationProcessor::Path LegacyLocationProcessor::FindPath(uint64_t logical) const {
  if (logical < kDirectBlocks) return {0, static_cast<uint32_t>(logical), 0};
  Path path{1, kDirectBlocks, logical - kDirectBlocks};
  for (; path.offset >= Span(path.levels); ++path.levels, ++path.root) {
    path.offset -= Span(path.levels);
    if (path.root + 1 == kBlockPointers) Fail(Here(), file_errors::kSeekFailed);
  }
  return path;
}

BlockRun LegacyLocationProcessor::MapBlock(uint64_t logical) {
  // An empty run never matches, which is how the others make this look again. If the run found at
  // block 100 has 8 blocks from 500 on, block 103 gives 5 blocks from 503 on.
  if (logical < last_start_ || logical - last_start_ >= last_run_.count) {
    last_run_ = FindRun(logical);
    last_start_ = logical;
  }
  BlockRun run = last_run_;
  const uint64_t skipped = logical - last_start_;
  run.count -= skipped;
  if (run.physical != BlockRun::kHole) run.physical += skipped;
  return run;
}

BlockRun LegacyLocationProcessor::FindRun(uint64_t logical) const {
  const Path path = FindPath(logical);
  Node node;
  uint32_t index = path.root;
  // Each indirect entry of the inode has a span of its own, so a run must not go on into the next
  // one.
  uint32_t end = path.levels == 0 ? kDirectBlocks : path.root + 1;
  for (uint32_t levels = path.levels;; --levels) {
    const uint32_t value = node.Get(inode_, index);
    if (value == 0) {
      // A 0 above the lowest level is a hole as wide as its entry. For offset 964 and an entry
      // that spans 1024, 60 blocks remain, and each empty entry behind it adds 1024.
      const uint64_t span = Span(levels);
      uint64_t count = span - path.offset % span;
      while (++index < end && node.Get(inode_, index) == 0) count += span;
      return {.count = count};
    }
    if (levels == 0) {
      // The run ends with this node even if the next one continues it; callers then ask again.
      uint64_t count = 1;
      while (++index < end && node.Get(inode_, index) == value + count) ++count;
      return {.physical = value, .count = count};
    }
    node.block = inode_.driver().GetFileBlock(value);
    // The offset is read like a number in base 1024, one digit per level: 964 gives 0 in the upper
    // node and 964 in the lower.
    index = static_cast<uint32_t>(path.offset / Span(levels - 1) % numbers_);
    end = numbers_;
  }
}

// The logical blocks must be holes: an old number would be overwritten without being freed, and
// the count would rise all the same. Numbers have 32 bits, so blocks beyond these are refused
// before anything changes.
void LegacyLocationProcessor::MapWritten(uint64_t logical, uint64_t physical, uint64_t count,
                                         uint64_t size) {
  if ((physical + count) >> 32 != 0) Fail(Here(), file_errors::kDiskFull);
  last_run_ = {};
  uint64_t nodes = 0;
  for (uint64_t done = 0; done < count;) {
    done += MapSome(logical + done, physical + done, count - done, nodes);
  }
  inode_.ChangeBlockCount(static_cast<int64_t>(count + nodes));
  if (size != inode_.GetSize()) inode_.SetSize(size);
}

// As many as one block of numbers has room for. New ones are filled before anything leads to them.
uint64_t LegacyLocationProcessor::MapSome(uint64_t logical, uint64_t physical, uint64_t count,
                                          uint64_t& nodes) {
  ExtfsDriver& driver = inode_.driver();
  const Path path = FindPath(logical);
  Node node;
  uint32_t index = path.root;
  uint32_t end = path.levels == 0 ? kDirectBlocks : path.root + 1;
  uint32_t levels = path.levels;
  const auto descend = [&](uint64_t child) {
    node.block = driver.GetFileBlock(child);
    index = static_cast<uint32_t>(path.offset / Span(--levels) % numbers_);
    end = numbers_;
  };
  for (; levels > 0 && node.Get(inode_, index) != 0;) descend(node.Get(inode_, index));

  // The last node that was there already, and the entry where the new ones will hang.
  const Node known = node;
  const uint32_t known_index = index;
  uint32_t top = 0;  // of the new nodes
  for (; levels > 0; ++nodes) {
    const uint64_t block = driver.block_allocator().Allocate(1).first;
    if (block >> 32 != 0) Fail(Here(), file_errors::kDiskFull);
    driver.MakeBlock(block);
    // The topmost new node is only remembered, while those below are entered in their parents,
    // which nothing leads to yet. If entry 13 of the inode is empty, two nodes are made, and the
    // second is entered in the first.
    if (top == 0) {
      top = static_cast<uint32_t>(block);
    } else {
      node.Set(inode_, index, static_cast<uint32_t>(block));
    }
    descend(block);
  }

  // Starting at index 964 of 1024, at most 60 fit; MapWritten() calls again for the rest.
  count = std::min<uint64_t>(count, end - index);
  // Without new nodes the numbers count as soon as they are set, so the contents must be there
  // before.
  if (top == 0) driver.KeepContentsFirst(physical, count);
  for (uint64_t i = 0; i < count; ++i) {
    node.Set(inode_, static_cast<uint32_t>(index + i), static_cast<uint32_t>(physical + i));
  }
  if (top != 0) {
    driver.KeepOrder();
    known.Set(inode_, known_index, top);
  }
  if (known.block) driver.KeepOrder();  // the inode's size comes last
  return count;
}

// For first = 2000 and 1024 numbers to a block, the direct entries and entry 12 end before it and
// stay. Entry 13 starts at 1036 and keeps 964 blocks, and entry 14 keeps none.
void LegacyLocationProcessor::FreeFrom(uint64_t first) {
  last_run_ = {};
  uint64_t start = 0;  // of what an entry maps
  for (uint32_t index = 0; index < kBlockPointers; ++index) {
    const uint32_t levels = index < kDirectBlocks ? 0 : index - kDirectBlocks + 1;
    const uint64_t span = Span(levels);
    if (first < start + span) Cut({}, index, index + 1, levels, first - std::min(first, start));
    start += span;
  }
}

// Frees what the entries [index, end) of a node map, but for the first `kept` blocks of it. An
// entry is cleared before its blocks are free: what fails in between belongs to nobody, not to two.
void LegacyLocationProcessor::Cut(const Node& node, uint32_t index, uint32_t end, uint32_t levels,
                                  uint64_t kept) {
  const uint64_t span = Span(levels);
  // Entries that are kept whole are skipped, and only the next one can be kept in part. On level 0
  // nothing is left of `kept`, so the recursion ends there.
  index += static_cast<uint32_t>(kept / span);
  kept %= span;
  for (; index < end; ++index, kept = 0) {
    const uint32_t block = node.Get(inode_, index);
    if (block == 0) continue;
    if (kept > 0) {
      Cut({inode_.driver().GetFileBlock(block)}, 0, numbers_, levels - 1, kept);
    } else {
      node.Set(inode_, index, 0);
      FreeTree(block, levels);
    }
  }
}

// A node is free before what it names, so that one that names itself is noticed.
void LegacyLocationProcessor::FreeTree(uint32_t block, uint32_t levels) {
  if (levels == 0) return FreeBlocks(block, 1);
  // The numbers are copied and the node is let go before its block is free. The depth is bound by
  // the levels, not by what a damaged block says.
  std::vector<uint32_t> children(numbers_);
  {
    const Node node{inode_.driver().GetFileBlock(block)};
    for (uint32_t i = 0; i < numbers_; ++i) children[i] = node.Get(inode_, i);
  }
  FreeBlocks(block, 1);
  for (size_t i = 0; i < children.size();) {
    const uint32_t first = children[i];
    size_t count = 1;
    if (first != 0 && levels > 1) {
      FreeTree(first, levels - 1);
    } else if (first != 0) {
      while (i + count < children.size() && children[i + count] == first + count) ++count;
      FreeBlocks(first, count);
    }
    i += count;
  }
}

void LegacyLocationProcessor::FreeBlocks(uint64_t first, uint64_t count) {
  inode_.ChangeBlockCount(-static_cast<int64_t>(count));
  inode_.driver().block_allocator().Free({first, count});
}

}  // namespace extfs
