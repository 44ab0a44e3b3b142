/*
 * Treats a special file as an array of equal nodes that it gives out and takes back. Node 0, the
 * header, is checked on construction; damage found there is kept and thrown by Get() and
 * node_size(). VisitMaps() walks the header's map and the chain of map nodes behind it, where
 * AllocateNode() and FreeNode() change bits while they keep the header's count of free nodes in
 * step. Reads go through the staged blocks, so each step sees the changes of the one before.
 */
#include "fs_drivers/hfsplus/tree_file.h"

#include <algorithm>
#include <bit>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/staged_blocks.h"

namespace hfsplus {

namespace {

using Kind = BTreeNode::Kind;

constexpr uint32_t kSmallestNode = 512, kLargestNode = 32768;

}  // namespace

TreeFile::TreeFile(SpecialFile& file) : file_(file) {
  try {
    CheckHeader();
  } catch (const Common::Error& error) {
    // Only damage is kept for later; any other error says nothing about the tree and goes to the
    // caller.
    if (!IsDamage(error)) throw;
    damage_ = error;
  }
}

void TreeFile::CheckHeader() {
  node_size_ = Get(btree_header::kNodeSize);
  const uint64_t nodes = Get(btree_header::kTotalNodes);
  // The checks of the node size must come before MostNodes(), which divides by it. With nodes of
  // 4096 bytes, a file of 1 MiB may claim at most 256.
  RequireSound(Kind{Get(btree_node::kKind)} == Kind::kHeader &&
                   Get(btree_node::kRecordCount) == 3 && std::has_single_bit(node_size_) &&
                   node_size_ >= kSmallestNode && node_size_ <= kLargestNode && nodes > 0 &&
                   nodes <= MostNodes() && Get(btree_header::kDepth) <= kDeepest,
               Here());
}

std::optional<BTreeNode> TreeFile::FindNode(uint32_t number) {
  std::vector<uint8_t> bytes(node_size_);
  file_.Read(uint64_t{number} * node_size_, bytes);
  BTreeNode node(std::move(bytes));
  if (!node.HasSoundRecords()) return std::nullopt;
  return node;
}

void TreeFile::WriteWithin(uint32_t number, uint64_t offset, std::span<const uint8_t> bytes) {
  std::vector<uint8_t> node(node_size_);
  if (bytes.size() < node_size_) file_.Read(uint64_t{number} * node_size_, node);
  std::ranges::copy(bytes, node.begin() + static_cast<ptrdiff_t>(offset));
  file_.Write(uint64_t{number} * node_size_, node);
}

template <typename Visit>
bool TreeFile::VisitMaps(Visit visit) {
  uint64_t first = 0;
  uint32_t number = 0;
  for (;;) {
    const std::optional<BTreeNode> node = FindNode(number);
    const size_t index = number == 0 ? 2 : 0;
    RequireSound(node && node->kind() == (number == 0 ? Kind::kHeader : Kind::kMap) &&
                     node->record_count() > index,
                 Here());
    // These bits point into `node`, which lives for one round, so a visitor must not keep them.
    const BTreeNode::Record bits = node->record(index);
    const auto offset = static_cast<uint64_t>(bits.data() - node->bytes().data());
    if (visit(Map{number, offset, first, bits})) return true;
    first += bits.size() * 8;
    // So a chain that loops comes to its end, too.
    if (node->next() == 0 || first >= Get(btree_header::kTotalNodes)) return false;
    number = node->next();
  }
}

uint32_t TreeFile::AllocateNode(const std::function<bool(uint32_t node)>& is_in_use) {
  for (;;) {
    uint32_t found = 0, last_map_node = 0;
    uint64_t covered = 0;
    const uint64_t total = Get(btree_header::kTotalNodes);
    const bool has_free = VisitMaps([&](const Map& map) {
      last_map_node = map.node;
      covered = map.first_node + map.bits.size() * 8;
      const auto byte = std::ranges::find_if(map.bits, [](uint8_t bits) { return bits != 0xff; });
      if (byte == map.bits.end()) return false;
      // The highest bit stands for the lowest node: in the first map, 11100000 in byte 2 has three
      // leading ones, so node 2 * 8 + 3 = 19 is free.
      const int bit = std::countl_one(*byte);
      const auto index = static_cast<uint64_t>(byte - map.bits.begin());
      const uint64_t node = map.first_node + index * 8 + bit;
      if (node >= total) return false;
      found = static_cast<uint32_t>(node);
      const auto bits = static_cast<uint8_t>(*byte | 0x80 >> bit);
      WriteWithin(map.node, map.offset + index, {&bits, 1});
      return true;
    });
    if (has_free) {
      const bool is_map = VisitMaps([&](const Map& map) { return map.node == found; });
      // The bit is set by now, so the next round passes this node by and the map stays mended.
      if (is_map || is_in_use(found)) continue;
      CountFreeNodes(-1);
      SetTurn(found, StagedBlocks::kNew);
      SetTurn(0, StagedBlocks::kRoot);
      return found;
    }
    // After either step the search starts anew. When a header map of 2048 bits is full and
    // Extend() adds 64 nodes to 2048, node 2048 becomes a map and 2049 is given out.
    if (covered < total) {
      AddMapNode(last_map_node, static_cast<uint32_t>(covered));
    } else {
      Extend();
    }
  }
}

void TreeFile::FreeNode(uint32_t number) {
  const bool found = VisitMaps([&](const Map& map) {
    if (number >= map.first_node + map.bits.size() * 8) return false;
    const uint64_t bit = number - map.first_node;
    const auto bits = static_cast<uint8_t>(map.bits[bit / 8] & ~(0x80 >> bit % 8));
    WriteWithin(map.node, map.offset + bit / 8, {&bits, 1});
    return true;
  });
  RequireSound(found, Here());
  WriteWithin(number, 0, std::vector<uint8_t>(node_size_));
  // The zeros go out after blocks with any other turn, when what led to the node has been
  // rewritten. A node allocated since the last Store() keeps kNew.
  SetTurn(number, StagedBlocks::kUnused);
  CountFreeNodes(1);
}

// The first node that no map tells of becomes the map that does.
void TreeFile::AddMapNode(uint32_t last_map_node, uint32_t number) {
  BTreeNode node(node_size_, Kind::kMap, 0);
  node.SetPrevious(last_map_node);
  std::vector<uint8_t> map((BTreeNode::Capacity(node_size_) - 2) / 4 * 4);
  // The first bit stands for this node itself, which is in use from now on.
  map[0] = 0x80;
  const BTreeNode::Record records[] = {map};
  node.SetRecords(records);
  StoreNode(number, node);
  uint8_t next[4];
  StoreBe(next, number);
  WriteWithin(last_map_node, btree_node::kNext.offset, next);
  CountFreeNodes(-1);
}

void TreeFile::Extend() {
  // Grow() may add several nodes: 65536 bytes in nodes of 8192 make 8. The header changes only
  // afterwards, so it claims no new nodes if Grow() throws.
  const auto more = static_cast<uint32_t>(file_.Grow(node_size_) / node_size_);
  Set(btree_header::kTotalNodes, Get(btree_header::kTotalNodes) + more);
  CountFreeNodes(more);
}

void TreeFile::CountFreeNodes(int64_t change) {
  Set(btree_header::kFreeNodes, static_cast<uint32_t>(Get(btree_header::kFreeNodes) + change));
}

}  // namespace hfsplus
