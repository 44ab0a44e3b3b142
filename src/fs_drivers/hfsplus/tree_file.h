// A file with a B-tree as a set of nodes: the fields of its header, and which nodes are in use.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "fs_drivers/hfsplus/special_file.h"
#include "fs_formats/hfsplus/btree_node.h"
#include "kernel/errors/error.h"

namespace hfsplus {

class TreeFile {
 public:
  static constexpr size_t kDeepest = 32;  // no tree that a volume can hold comes near

  // The file outlives this object. Where it holds no sound tree, all use throws what is wrong.
  explicit TreeFile(SpecialFile& file);

  bool IsDamaged() const { return static_cast<bool>(damage_); }
  uint32_t node_size() const {
    if (damage_) throw damage_;
    return node_size_;
  }
  // No chain of nodes is longer.
  uint64_t MostNodes() const { return file_.size() / node_size_; }

  // Of the header.
  template <typename T>
  T Get(Field<T> field) {
    if (damage_) throw damage_;
    uint8_t bytes[sizeof(T)];
    file_.Read(field.offset, bytes);
    return LoadBe<T>(bytes);
  }
  template <typename T>
  void Set(Field<T> field, T value) {
    uint8_t bytes[sizeof(T)];
    StoreBe(bytes, value);
    file_.Write(field.offset, bytes);
  }

  // Nothing when its records do not lie within it.
  std::optional<BTreeNode> FindNode(uint32_t number);
  void StoreNode(uint32_t number, const BTreeNode& node) { WriteWithin(number, 0, node.bytes()); }
  // Stages the whole node, so that it reaches the volume as one.
  void WriteWithin(uint32_t number, uint64_t offset, std::span<const uint8_t> bytes);
  // See StagedBlocks.
  void SetTurn(uint32_t number, uint32_t turn) {
    file_.SetTurn(uint64_t{number} * node_size_, node_size_, turn);
  }

  // The file grows when it has no free node. Where its map is wrong, it learns what `is_in_use`.
  uint32_t AllocateNode(const std::function<bool(uint32_t node)>& is_in_use);
  void FreeNode(uint32_t number);

 private:
  // One of the maps that tell for each node whether it is in use: the header's, or a node's.
  struct Map {
    uint32_t node;
    uint64_t offset;         // within the node
    uint64_t first_node;     // that it tells of
    BTreeNode::Record bits;  // the highest of a byte first
  };

  // Calls `visit(map)` for one map after the other until it answers true.
  template <typename Visit>
  bool VisitMaps(Visit visit);
  void CheckHeader();
  void AddMapNode(uint32_t last_map_node, uint32_t number);
  void Extend();
  void CountFreeNodes(int64_t change);

  SpecialFile& file_;
  uint32_t node_size_ = 0;
  Common::Error damage_;
};

}  // namespace hfsplus
