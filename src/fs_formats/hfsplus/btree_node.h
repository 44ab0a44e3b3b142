// A node of a B-tree: a descriptor, records behind it, and their offsets counted from the node's
// end.
//
// Leaves hold a key and its data in each record; index nodes hold the first key of each child with
// the child's number. Nodes of a level are chained. Node 0 is the header; its last record and those
// of map nodes tell which nodes are in use.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs_formats/hfsplus/big_endian.h"

namespace hfsplus {

namespace btree_node {
inline constexpr Field<uint32_t> kNext{0};
inline constexpr Field<uint32_t> kPrevious{4};
inline constexpr Field<uint8_t> kKind{8};
inline constexpr Field<uint8_t> kHeight{9};
inline constexpr Field<uint16_t> kRecordCount{10};
inline constexpr size_t kDescriptorSize = 14;
}  // namespace btree_node

// The header node's first record, as offsets within the node.
namespace btree_header {
inline constexpr Field<uint16_t> kDepth{14};
inline constexpr Field<uint32_t> kRoot{16};
inline constexpr Field<uint32_t> kLeafRecords{20};
inline constexpr Field<uint32_t> kFirstLeaf{24};
inline constexpr Field<uint32_t> kLastLeaf{28};
inline constexpr Field<uint16_t> kNodeSize{32};
inline constexpr Field<uint32_t> kTotalNodes{36};
inline constexpr Field<uint32_t> kFreeNodes{40};
inline constexpr Field<uint8_t> kKeyCompareType{51};  // of the catalog of HFSX
inline constexpr size_t kEnd = 120;

inline constexpr uint8_t kFoldedNames = 0xcf;
inline constexpr uint8_t kExactNames = 0xbc;
}  // namespace btree_header

class BTreeNode {
 public:
  enum class Kind : uint8_t { kLeaf = 0xff, kIndex = 0, kHeader = 1, kMap = 2 };
  using Record = std::span<const uint8_t>;

  // Bytes that a record of this size takes from a node, and those that a node has for them.
  static constexpr size_t Cost(size_t record_size) { return record_size + 2; }
  static constexpr size_t Capacity(size_t node_size) {
    return node_size - btree_node::kDescriptorSize - 2;
  }

  BTreeNode() = default;
  // As read from a volume: look at HasSoundRecords() before any record.
  explicit BTreeNode(std::vector<uint8_t> bytes) : bytes_(std::move(bytes)) {}
  BTreeNode(size_t size, Kind kind, uint8_t height);

  std::span<const uint8_t> bytes() const { return bytes_; }
  std::span<uint8_t> bytes() { return bytes_; }

  Kind kind() const { return Kind{btree_node::kKind.Get(&bytes_[0])}; }
  uint8_t height() const { return btree_node::kHeight.Get(&bytes_[0]); }  // 1: leaves
  uint32_t next() const { return btree_node::kNext.Get(&bytes_[0]); }     // 0: the last
  uint32_t previous() const { return btree_node::kPrevious.Get(&bytes_[0]); }
  void SetNext(uint32_t node) { btree_node::kNext.Set(&bytes_[0], node); }
  void SetPrevious(uint32_t node) { btree_node::kPrevious.Set(&bytes_[0], node); }

  // Whether the records follow each other within the node.
  bool HasSoundRecords() const;
  size_t record_count() const { return btree_node::kRecordCount.Get(&bytes_[0]); }
  Record record(size_t i) const {
    return std::span(bytes_).subspan(Offset(i), Offset(i + 1) - Offset(i));
  }

  // Replaces all records; they fit, and are no part of this node.
  void SetRecords(std::span<const Record> records);

 private:
  size_t OffsetPlace(size_t i) const { return bytes_.size() - 2 * (i + 1); }
  size_t Offset(size_t i) const { return LoadBe<uint16_t>(&bytes_[OffsetPlace(i)]); }

  std::vector<uint8_t> bytes_;
};

}  // namespace hfsplus
