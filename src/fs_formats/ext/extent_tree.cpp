/*
 * Reads and writes the nodes of an extent tree, and builds a whole tree from a list of extents.
 * Read checks a header once, so that the getters can index entries without further tests. For
 * writing, Format comes first, since both forms of Add take the count and capacity from the
 * header. BuildExtentTree has MeasureExtentTree fix the shape, then fills the levels from the
 * leaves to the root.
 */
#include "fs_formats/ext/extent_tree.h"

#include <algorithm>

#include "fs_formats/ext/inode.h"
#include "kernel/rounding.h"

namespace ext {

namespace {

using fs_formats::Field;
using fs_formats::SplitField;

constexpr uint16_t kMagicValue = 0xf30a;
constexpr Field<uint16_t> kMagic{0};
constexpr Field<uint16_t> kCount{2};
constexpr Field<uint16_t> kCapacity{4};
constexpr Field<uint16_t> kDepth{6};

// Of an entry. The high part of an extent's place stands before the low one.
constexpr Field<uint32_t> kLogical{0};
constexpr Field<uint16_t> kLength{4};
constexpr SplitField<uint32_t, uint16_t> kPhysical{{8}, {6}};
constexpr SplitField<uint32_t, uint16_t> kChild{{4}, {8}};

}  // namespace

std::optional<ExtentNode> ExtentNode::Read(std::span<const uint8_t> bytes) {
  const uint32_t capacity = kCapacity.Get(bytes.data());
  ExtentNode node;
  node.bytes_ = bytes;
  node.depth_ = kDepth.Get(bytes.data());
  node.count_ = kCount.Get(bytes.data());
  // The stored capacity may be smaller than the bytes allow, but not larger. As the count is
  // within it, each index below count() stays inside the bytes.
  if (kMagic.Get(bytes.data()) != kMagicValue || capacity > Capacity(bytes.size()) ||
      node.count_ > capacity || node.depth_ > kDeepest) {
    return std::nullopt;
  }
  return node;
}

Extent ExtentNode::GetExtent(uint32_t index) const {
  // The header is as long as an entry, so entry 0 begins one entry size in.
  const uint8_t* entry = &bytes_[(index + 1) * kEntrySize];
  const uint32_t length = kLength.Get(entry);
  // A stored 32768 is a written extent of that length; 32769 is an unwritten one of 1 block.
  const bool unwritten = length > kLongestExtent;
  return {kLogical.Get(entry), kPhysical.Get(entry), unwritten ? length - kLongestExtent : length,
          unwritten};
}

ExtentNode::Child ExtentNode::GetChild(uint32_t index) const {
  const uint8_t* entry = &bytes_[(index + 1) * kEntrySize];
  return {kLogical.Get(entry), kChild.Get(entry)};
}

uint64_t ExtentNode::GetKey(uint32_t index) const {
  return kLogical.Get(&bytes_[(index + 1) * kEntrySize]);
}

void ExtentNode::Format(std::span<uint8_t> bytes, uint32_t depth) {
  std::ranges::fill(bytes, 0);
  kMagic.Set(bytes.data(), kMagicValue);
  kCapacity.Set(bytes.data(), static_cast<uint16_t>(Capacity(bytes.size())));
  kDepth.Set(bytes.data(), static_cast<uint16_t>(depth));
}

namespace {

// The next entry; null when the node is full.
uint8_t* AddEntry(std::span<uint8_t> bytes, uint32_t entry_size) {
  const uint16_t count = kCount.Get(bytes.data());
  if (count >= kCapacity.Get(bytes.data())) return nullptr;
  kCount.Set(bytes.data(), count + 1);
  return &bytes[(count + 1u) * entry_size];
}

}  // namespace

bool ExtentNode::Add(std::span<uint8_t> bytes, const Extent& extent) {
  // An unwritten extent ends at 32767 blocks: 32768 + 32767 = 65535 is the most that 16 bits hold.
  const uint32_t longest = kLongestExtent - (extent.unwritten ? 1 : 0);
  // Tested before AddEntry, which raises the count, so a refused extent leaves the node as it was.
  // An unwritten length of 0 would read back as 32768 written blocks.
  if (extent.length == 0 || extent.length > longest) return false;
  uint8_t* entry = AddEntry(bytes, kEntrySize);
  if (!entry) return false;
  kLogical.Set(entry, static_cast<uint32_t>(extent.logical));
  kLength.Set(entry,
              static_cast<uint16_t>(extent.length + (extent.unwritten ? kLongestExtent : 0)));
  kPhysical.Set(entry, extent.physical);
  return true;
}

bool ExtentNode::Add(std::span<uint8_t> bytes, const Child& child) {
  uint8_t* entry = AddEntry(bytes, kEntrySize);
  if (!entry) return false;
  kLogical.Set(entry, static_cast<uint32_t>(child.logical));
  kChild.Set(entry, child.block);
  return true;
}

ExtentTreeSize MeasureExtentTree(uint64_t extents, uint32_t block_size) {
  const uint32_t in_root = ExtentNode::Capacity(inode::kBlockMapSize);
  const uint32_t in_block = ExtentNode::Capacity(block_size);
  ExtentTreeSize size;
  // Each round adds one level of blocks, until the remaining entries fit into the root. With
  // blocks of 4096 bytes a node holds 340 entries, so 1000 extents take 3 leaves. A block needs
  // room for two entries or more, or the number would not shrink.
  for (uint64_t entries = extents; entries > in_root; ++size.depth) {
    entries = DivideUp(entries, in_block);
    size.blocks += entries;
  }
  return size;
}

bool BuildExtentTree(std::span<const Extent> extents, std::span<const uint64_t> blocks,
                     uint32_t block_size, std::span<uint8_t> root, const WriteNode& write) {
  const ExtentTreeSize size = MeasureExtentTree(extents.size(), block_size);
  // The exact match guarantees that blocks.front() below always has a block to give.
  if (blocks.size() != size.blocks) return false;

  // From the leaves upward; each level's nodes are the entries of the next.
  const uint32_t capacity = ExtentNode::Capacity(block_size);
  // One buffer serves every node, so `write` has to use or copy the contents before it returns.
  std::vector<uint8_t> node(block_size);
  std::vector<ExtentNode::Child> children;
  const auto add = [&](std::span<uint8_t> bytes, uint32_t depth, size_t index) {
    return depth == 0 ? ExtentNode::Add(bytes, extents[index])
                      : ExtentNode::Add(bytes, children[index]);
  };
  const auto logical = [&](uint32_t depth, size_t index) {
    return depth == 0 ? extents[index].logical : children[index].logical;
  };
  size_t entries = extents.size();
  for (uint32_t depth = 0; depth < size.depth; ++depth) {
    std::vector<ExtentNode::Child> nodes;
    for (size_t first = 0; first < entries; first += capacity) {
      ExtentNode::Format(node, depth);
      for (size_t index = first; index < std::min<size_t>(entries, first + capacity); ++index) {
        if (!add(node, depth, index)) return false;
      }
      // The parent's key for this node is that of its first entry, read from the level below.
      nodes.push_back({logical(depth, first), blocks.front()});
      write(blocks.front(), node);
      blocks = blocks.subspan(1);
    }
    // Replaced only when the level is complete, because `add` and `logical` read the old children
    // until then.
    children = std::move(nodes);
    entries = children.size();
  }
  // The root comes last: a failure in the levels below leaves it untouched, though some nodes may
  // have been written. Without extents it becomes an empty leaf.
  ExtentNode::Format(root, size.depth);
  for (size_t index = 0; index < entries; ++index) {
    if (!add(root, size.depth, index)) return false;
  }
  return true;
}

}  // namespace ext
