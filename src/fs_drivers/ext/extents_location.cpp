#include "fs_drivers/ext/extents_location.h"

#include <algorithm>
#include <array>
#include <ranges>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/inode.h"
#include "fs_drivers/failure.h"
#include "kernel/rounding.h"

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

ExtentNode ExtentsLocationProcessor::ReadRoot() const {
  const auto root =
      ExtentNode::Read(inode_.record().subspan(ext::inode::kBlockMap, ext::inode::kBlockMapSize));
  RequireSound(root.has_value(), Here());
  return *root;
}

// A child begins with its key. Otherwise one of them is damaged, and what lies between would read
// as a hole.
ExtentNode ExtentsLocationProcessor::ReadChild(const ExtentNode& node, uint32_t index,
                                               BlockRef& block) const {
  const ExtentNode::Child child = node.GetChild(index);
  block = inode_.driver().GetFileBlock(child.block);
  const auto found = ExtentNode::Read(block.bytes());
  RequireSound(found && found->depth() + 1 == node.depth() && found->count() > 0 &&
                   found->GetKey(0) == child.logical,
               Here());
  return *found;
}

// Nothing else is read: damage in the rest of the tree keeps nobody from this part of the file.
void ExtentsLocationProcessor::LoadLeafOf(uint64_t logical) {
  if (logical >= start_ && logical < end_) return;
  start_ = end_ = 0;
  extents_.clear();
  uint64_t start = 0;
  uint64_t end = GetMaxBlocks();
  BlockRef block;
  ExtentNode node = ReadRoot();
  while (node.depth() > 0) {
    RequireSound(node.count() > 0, Here());
    // The last child that begins before the block, or else the first.
    const auto others = std::views::iota(1u, node.count());
    const auto behind = std::ranges::upper_bound(
        others, logical, {}, [&](uint32_t index) { return node.GetKey(index); });
    const uint32_t next = behind == others.end() ? node.count() : *behind;
    if (next > 1) start = std::max(start, node.GetKey(next - 1));
    if (next < node.count()) end = std::min(end, node.GetKey(next));
    node = ReadChild(node, next - 1, block);
  }
  AddExtents(node, extents_);
  RequireSound(extents_.empty() || extents_.back().end() <= end, Here());
  start_ = start;
  end_ = end;
}

void ExtentsLocationProcessor::LoadAll() {
  if (all_loaded_) return;
  const ExtentNode root = ReadRoot();
  Extents extents;
  Nodes nodes(root.depth());
  ReadNode(root, extents, nodes);
  const uint64_t blocks = inode_.driver().geometry().block_count;
  for (const Extent& extent : extents) {
    RequireSound(extent.physical < blocks && extent.length <= blocks - extent.physical, Here());
  }
  extents_ = std::move(extents);
  nodes_ = std::move(nodes);
  start_ = 0;
  end_ = GetMaxBlocks();
  all_loaded_ = true;
}

// Every node adds extents behind those before, so that a damaged tree comes to an end.
void ExtentsLocationProcessor::ReadNode(const ExtentNode& node, Extents& extents,
                                        Nodes& nodes) const {
  if (node.depth() == 0) return AddExtents(node, extents);
  for (uint32_t i = 0; i < node.count(); ++i) {
    BlockRef block;
    const ExtentNode child = ReadChild(node, i, block);
    nodes[child.depth()].push_back(node.GetChild(i).block);
    ReadNode(child, extents, nodes);
  }
}

void ExtentsLocationProcessor::AddExtents(const ExtentNode& leaf, Extents& extents) const {
  for (uint32_t i = 0; i < leaf.count(); ++i) {
    const Extent extent = leaf.GetExtent(i);
    RequireSound(extent.length > 0 && extent.end() <= GetMaxBlocks() &&
                     (extents.empty() || extent.logical >= extents.back().end()),
                 Here());
    extents.push_back(extent);
  }
}

ExtentsLocationProcessor::Extents::iterator ExtentsLocationProcessor::FirstBehind(
    uint64_t logical) {
  return std::ranges::upper_bound(extents_, logical, {}, &Extent::end);
}

BlockRun ExtentsLocationProcessor::MapBlock(uint64_t logical) {
  LoadLeafOf(logical);
  auto extent = FirstBehind(logical);
  if (extent == extents_.end()) {
    const uint64_t end = end_;
    if (end < GetMaxBlocks()) {  // where the next leaf begins, if its key is right
      LoadLeafOf(end);
      RequireSound(start_ == end, Here());
    }
    return {.count = end - logical};
  }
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

void ExtentsLocationProcessor::MapWritten(uint64_t logical, uint64_t physical, uint64_t count,
                                          uint64_t size) {
  LoadAll();
  inode_.driver().KeepContentsFirst(physical, count);
  const uint64_t end = logical + count;
  const bool is_at_end = extents_.empty() || extents_.back().end() <= logical;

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

  stored_ = std::min<size_t>(stored_, first - extents_.begin());
  Extents changed;
  for (auto old = first; old != last; ++old) Append(changed, Part(*old, 0, logical));
  Append(changed, {logical, physical, static_cast<uint32_t>(count), false});
  for (auto old = first; old != last; ++old) Append(changed, Part(*old, end, GetMaxBlocks()));
  extents_.insert(extents_.erase(first, last), changed.begin(), changed.end());
  Store(is_at_end ? How::kLonger : How::kOther, static_cast<int64_t>(count - present), size);
}

void ExtentsLocationProcessor::FreeFrom(uint64_t first) {
  LoadAll();
  const auto cut = FirstBehind(first);
  if (cut == extents_.end()) return;
  stored_ = std::min<size_t>(stored_, cut - extents_.begin());
  Extents freed(cut, extents_.end());
  const Extent kept = Part(freed.front(), 0, first);
  freed.front() = Part(freed.front(), first, GetMaxBlocks());
  extents_.erase(cut, extents_.end());
  if (kept.length > 0) extents_.push_back(kept);

  int64_t count = 0;
  for (const Extent& extent : freed) count += extent.length;
  Store(How::kShorter, -count, inode_.GetSize());
  for (const Extent& extent : freed) {
    inode_.driver().block_allocator().Free({extent.physical, extent.length});
  }
}

// --- The tree on the device ---------------------------------------------------------------------

// New nodes are there before the inode leads to them. The others change where they are, and never
// map more than the inode's size says: whoever repairs the volume takes away an extent that goes on
// behind the end.
void ExtentsLocationProcessor::Store(How how, int64_t added_blocks, uint64_t size) {
  ExtfsDriver& driver = inode_.driver();
  std::array<uint8_t, ext::inode::kBlockMapSize> root;
  std::vector<std::pair<uint64_t, std::vector<uint8_t>>> changed;
  const auto note = [&](uint64_t number, std::span<const uint8_t> contents) {
    changed.emplace_back(number, std::vector(contents.begin(), contents.end()));
  };
  Nodes nodes = Fit(nodes_);
  const bool is_cut = how == How::kShorter && !nodes.empty();
  if (is_cut) {
    nodes = Cut(root, note);
  } else if (!CanStay(nodes, how)) {
    nodes = Fit({});
    stored_ = 0;
  }
  std::vector<uint64_t> before, now;
  for (const auto& level : nodes_) before.insert(before.end(), level.begin(), level.end());
  std::ranges::sort(before);
  for (auto& level : nodes) {
    for (uint64_t& node : level) {
      if (node == 0) node = driver.block_allocator().Allocate(1).first;
      now.push_back(node);
    }
  }
  std::ranges::sort(now);

  if (!is_cut) Build(nodes, root, note);
  const auto first_known = std::ranges::partition(changed, [&](const auto& node) {
                             return !std::ranges::binary_search(before, node.first);
                           }).begin();
  // In a step of their own, if there are any: the inode's block is used by others.
  const auto write = [&](auto first, auto last) {
    if (first == last) return;
    driver.KeepOrder();
    for (const auto& [number, contents] : std::ranges::subrange(first, last)) {
      const BlockRef block = driver.GetFileBlock(number);
      driver.PrepareBlockWrite(block);
      std::ranges::copy(contents, block.bytes().begin());
      block.MarkDirty();
    }
    driver.KeepOrder();
  };
  write(changed.begin(), first_known);
  if (how == How::kShorter) write(first_known, changed.end());
  if (!std::ranges::equal(root, inode_.record().subspan(ext::inode::kBlockMap, root.size()))) {
    std::ranges::copy(root, inode_.ChangeBlockMap().begin());
  }
  inode_.ChangeBlockCount(added_blocks + static_cast<int64_t>(now.size()) -
                          static_cast<int64_t>(before.size()));
  if (size != inode_.GetSize()) inode_.SetSize(size);
  if (how != How::kShorter) write(first_known, changed.end());
  for (const uint64_t node : before) {
    if (!std::ranges::binary_search(now, node)) driver.block_allocator().Free({node, 1});
  }
  nodes_ = std::move(nodes);
  if (!is_cut) stored_ = extents_.size();
}

// The nodes as they are, without what is gone from the end. It takes no new ones: a full volume has
// no room for them.
ExtentsLocationProcessor::Nodes ExtentsLocationProcessor::Cut(std::span<uint8_t> root,
                                                              const ext::WriteNode& write) const {
  const uint64_t end = extents_.back().end();
  Nodes nodes = nodes_;
  std::vector<uint8_t> contents(inode_.driver().block_size());
  std::span<uint8_t> bytes = root;
  BlockRef block;
  for (ExtentNode node = ReadRoot();; bytes = contents) {
    ExtentNode::Format(bytes, node.depth());
    uint32_t count = 0;
    for (; count < node.count() && node.GetKey(count) < end; ++count) {
      const bool added = node.depth() == 0
                             ? ExtentNode::Add(bytes, Part(node.GetExtent(count), 0, end))
                             : ExtentNode::Add(bytes, node.GetChild(count));
      RequireSound(added, Here());
    }
    if (block) write(nodes[node.depth()].back(), bytes);
    if (node.depth() == 0) return nodes;
    std::vector<uint64_t>& below = nodes[node.depth() - 1];
    below.erase(std::ranges::find(below, node.GetChild(count - 1).block) + 1, below.end());
    node = ReadChild(node, count - 1, block);
  }
}

// As many as the list of extents needs, each where it was.
ExtentsLocationProcessor::Nodes ExtentsLocationProcessor::Fit(Nodes nodes) const {
  const uint32_t in_block = ExtentNode::Capacity(inode_.driver().block_size());
  uint64_t entries = extents_.size();
  size_t depth = 0;
  for (; entries > ExtentNode::Capacity(ext::inode::kBlockMapSize); ++depth) {
    entries = DivideUp(entries, in_block);
    if (depth == nodes.size()) nodes.emplace_back();
    nodes[depth].resize(entries);
  }
  nodes.resize(depth);
  return nodes;
}

// Whether nodes may change where they are. Then no extent moves from one to another, and none
// begins elsewhere than the node above says: only one of them could be written when the device
// dies. A directory has no holes, not even until then.
bool ExtentsLocationProcessor::CanStay(const Nodes& nodes, How how) const {
  const auto have_same_size = [](const auto& a, const auto& b) { return a.size() == b.size(); };
  const auto is_no_longer = [](const auto& a, const auto& b) { return a.size() <= b.size(); };
  if (how == How::kOther && !std::ranges::equal(nodes, nodes_, have_same_size)) return false;
  // Others fill nodes only in part, and what lies in two of them may have room in one.
  if (how == How::kLonger &&
      (!is_no_longer(nodes_, nodes) ||
       !std::equal(nodes_.begin(), nodes_.end(), nodes.begin(), is_no_longer))) {
    return false;
  }
  std::array<uint8_t, ext::inode::kBlockMapSize> root;
  std::vector<uint32_t> changed(nodes.size());
  bool is_possible = true;
  Build(nodes, root, [&](uint64_t number, std::span<const uint8_t> contents) {
    if (number == 0) return;
    const BlockRef block = inode_.driver().GetFileBlock(number);
    const ExtentNode before = *ExtentNode::Read(block.bytes());
    const ExtentNode now = *ExtentNode::Read(contents);
    is_possible &= now.GetKey(0) == before.GetKey(0);
    ++changed[now.depth()];
  });
  const uint32_t most = inode_.IsDirectory() ? 0 : 1;
  return is_possible && std::ranges::all_of(changed, [&](uint32_t count) { return count <= most; });
}

void ExtentsLocationProcessor::Build(const Nodes& nodes, std::span<uint8_t> root,
                                     const ext::WriteNode& write) const {
  ExtfsDriver& driver = inode_.driver();
  const uint32_t capacity = ExtentNode::Capacity(driver.block_size());
  std::vector<ExtentNode::Child> children;
  const auto fill = [&](std::span<uint8_t> node, uint32_t depth, size_t first, size_t count) {
    ExtentNode::Format(node, depth);
    const size_t end = std::min(first + count, depth == 0 ? extents_.size() : children.size());
    for (size_t i = first; i < end; ++i) {
      const bool added =
          depth == 0 ? ExtentNode::Add(node, extents_[i]) : ExtentNode::Add(node, children[i]);
      RequireSound(added, Here());
    }
  };
  std::vector<uint8_t> node(driver.block_size());
  for (uint32_t depth = 0; depth < nodes.size(); ++depth) {
    std::vector<ExtentNode::Child> level;
    for (size_t first = 0; const uint64_t number : nodes[depth]) {
      level.push_back({depth == 0 ? extents_[first].logical : children[first].logical, number});
      if (depth > 0 || first + capacity > stored_) {
        fill(node, depth, first, capacity);
        if (number == 0 || !std::ranges::equal(node, driver.GetFileBlock(number).bytes())) {
          write(number, node);
        }
      }
      first += capacity;
    }
    children = std::move(level);
  }
  fill(root, static_cast<uint32_t>(nodes.size()), 0, ~size_t{0});
}

}  // namespace extfs
