#include "fs_drivers/ext/extents_location.h"

#include <algorithm>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/inode.h"
#include "fs_drivers/failure.h"

namespace extfs {

using ext::Extent;
using ext::ExtentNode;

namespace {

uint32_t LongestExtent(bool unwritten) { return unwritten ? 32767 : 32768; }

// As a part of the last extent where it goes on from there, and otherwise as new ones.
void Append(std::vector<Extent>& extents, Extent added) {
  const uint32_t longest = LongestExtent(added.unwritten);
  const auto take = [&](uint32_t length) {
    added.logical += length;
    added.physical += length;
    added.length -= length;
  };
  if (!extents.empty()) {
    Extent& last = extents.back();
    if (last.unwritten == added.unwritten && last.end() == added.logical &&
        last.physical + last.length == added.physical) {
      const uint32_t length = std::min(longest - last.length, added.length);
      last.length += length;
      take(length);
    }
  }
  while (added.length > 0) {
    const uint32_t length = std::min(longest, added.length);
    extents.push_back({added.logical, added.physical, length, added.unwritten});
    take(length);
  }
}

// The part of an extent within a range of the file.
Extent Part(const Extent& extent, uint64_t from, uint64_t to) {
  from = std::max(from, extent.logical);
  to = std::max(from, std::min(to, extent.end()));
  return {from, extent.physical + (from - extent.logical), static_cast<uint32_t>(to - from),
          extent.unwritten};
}

}  // namespace

void ExtentsLocationProcessor::Load() {
  if (loaded_) return;
  Extents extents;
  std::vector<uint64_t> nodes;
  const auto root = inode_.record().subspan(ext::inode::kBlockMap, ext::inode::kBlockMapSize);
  const auto node = ExtentNode::Read(root);
  RequireSound(node.has_value(), Here());
  ReadNode(root, node->depth(), extents, nodes);
  extents_ = std::move(extents);
  nodes_ = std::move(nodes);
  loaded_ = true;
}

// Every node adds extents behind those before, so that a damaged tree comes to an end.
void ExtentsLocationProcessor::ReadNode(std::span<const uint8_t> bytes, uint32_t depth,
                                        Extents& extents, std::vector<uint64_t>& nodes) const {
  ExtfsDriver& driver = inode_.driver();
  const auto node = ExtentNode::Read(bytes);
  RequireSound(node && node->depth() == depth, Here());
  for (uint32_t i = 0; i < node->count(); ++i) {
    if (depth > 0) {
      const uint64_t child = node->GetChild(i).block;
      const BlockRef block = driver.GetFileBlock(child);
      nodes.push_back(child);
      const size_t before = extents.size();
      ReadNode(block.bytes(), depth - 1, extents, nodes);
      RequireSound(extents.size() > before, Here());
      continue;
    }
    const Extent extent = node->GetExtent(i);
    RequireSound(extent.length > 0 && extent.end() <= GetMaxBlocks() &&
                     (extents.empty() || extent.logical >= extents.back().end()) &&
                     extent.physical < driver.geometry().block_count &&
                     extent.length <= driver.geometry().block_count - extent.physical,
                 Here());
    extents.push_back(extent);
  }
}

ExtentsLocationProcessor::Extents::iterator ExtentsLocationProcessor::FirstBehind(
    uint64_t logical) {
  return std::ranges::upper_bound(extents_, logical, {}, &Extent::end);
}

BlockRun ExtentsLocationProcessor::MapBlock(uint64_t logical) {
  Load();
  auto extent = FirstBehind(logical);
  if (extent == extents_.end()) return {.count = GetMaxBlocks() - logical};
  if (extent->logical > logical) return {.count = extent->logical - logical};
  BlockRun run{extent->physical + (logical - extent->logical), extent->end() - logical,
               extent->unwritten};
  // What one extent is too short for goes on in the next.
  for (++extent; extent != extents_.end() && extent->logical == logical + run.count &&
                 extent->physical == run.physical + run.count && extent->unwritten == run.unwritten;
       ++extent) {
    run.count += extent->length;
  }
  return run;
}

uint64_t ExtentsLocationProcessor::MapWritten(uint64_t logical, uint64_t physical, uint64_t count) {
  Load();
  count = std::min<uint64_t>(count, LongestExtent(false));
  const uint64_t end = logical + count;

  // The neighbours come along, because the new extent may go on from one into the other.
  auto first = FirstBehind(logical);
  auto last = first;
  uint64_t present = 0;  // unwritten blocks that get written
  for (; last != extents_.end() && last->logical < end; ++last) {
    RequireSound(last->unwritten, Here());
    present += Part(*last, logical, end).length;
  }
  if (first != extents_.begin()) --first;
  if (last != extents_.end()) ++last;

  Extents changed;
  for (auto old = first; old != last; ++old) Append(changed, Part(*old, 0, logical));
  Append(changed, {logical, physical, static_cast<uint32_t>(count), false});
  for (auto old = first; old != last; ++old) Append(changed, Part(*old, end, GetMaxBlocks()));

  const auto added = static_cast<int64_t>(count - present);
  const size_t position = first - extents_.begin();
  const size_t replaced = last - first;
  inode_.ChangeBlockCount(added);
  try {
    MakeRoomFor(extents_.size() - replaced + changed.size());
  } catch (...) {
    inode_.ChangeBlockCount(-added);
    throw;
  }
  const auto place =
      extents_.erase(extents_.begin() + position, extents_.begin() + position + replaced);
  extents_.insert(place, changed.begin(), changed.end());
  changed_ = true;
  return count;
}

void ExtentsLocationProcessor::FreeFrom(uint64_t first) {
  Load();
  const auto cut = FirstBehind(first);
  if (cut == extents_.end()) return;
  Extents freed(cut, extents_.end());
  const Extent kept = Part(freed.front(), 0, first);
  freed.front() = Part(freed.front(), first, GetMaxBlocks());
  extents_.erase(cut, extents_.end());
  if (kept.length > 0) extents_.push_back(kept);
  changed_ = true;

  for (const Extent& extent : freed) {
    inode_.ChangeBlockCount(-static_cast<int64_t>(extent.length));
    inode_.driver().block_allocator().Free({extent.physical, extent.length});
  }
  MakeRoomFor(extents_.size());
}

void ExtentsLocationProcessor::MakeRoomFor(size_t extents) {
  ExtfsDriver& driver = inode_.driver();
  const uint64_t needed = ext::MeasureExtentTree(extents, driver.block_size()).blocks;
  while (nodes_.size() < needed) {
    BlockHolder block(driver, 1);
    inode_.ChangeBlockCount(1);
    nodes_.push_back(block.first());
    block.Release(1);
    changed_ = true;
  }
  while (nodes_.size() > needed) {
    const uint64_t block = nodes_.back();
    nodes_.pop_back();
    changed_ = true;
    inode_.ChangeBlockCount(-1);
    driver.block_allocator().Free({block, 1});
  }
}

void ExtentsLocationProcessor::Store() {
  if (!changed_) return;
  ExtfsDriver& driver = inode_.driver();
  // After a change that failed there may be more nodes than needed.
  MakeRoomFor(extents_.size());
  const auto write = [&](uint64_t number, std::span<const uint8_t> contents) {
    const BlockRef block = driver.GetFileBlock(number);
    if (std::ranges::equal(contents, block.bytes())) return;
    driver.PrepareBlockWrite(block);
    std::ranges::copy(contents, block.bytes().begin());
    block.MarkDirty();
  };
  RequireSound(
      BuildExtentTree(extents_, nodes_, driver.block_size(), inode_.ChangeBlockMap(), write),
      Here());
  changed_ = false;
}

}  // namespace extfs
