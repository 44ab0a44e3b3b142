// An index: entries sorted by their keys in a B-tree. Its root is a resident attribute; the other
// nodes are records of one size in a second attribute, and a bitmap, a third, tells which are in
// use. All three have the index's name.
//
// Every node, root or record, has the same header and after it the entries, the last of which has
// no key. When a node has children, each of its entries names the child with the smaller keys.
#pragma once

#include <compare>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "fs_formats/fields.h"

namespace ntfs {

using fs_formats::Field;

namespace index_root {  // the value of the attribute

inline constexpr Field<uint32_t> kIndexedType{0x00};  // 0 when no attribute is indexed
inline constexpr Field<uint32_t> kCollation{0x04};
inline constexpr Field<uint32_t> kRecordSize{0x08};  // bytes
inline constexpr Field<uint8_t> kRecordVcns{0x0c};   // a record's share of the numbers below
inline constexpr uint32_t kNode = 0x10;

// kCollation
inline constexpr uint32_t kByFileName = 0x01;
inline constexpr uint32_t kByNumber = 0x10;
inline constexpr uint32_t kBySecurityHash = 0x12;
inline constexpr uint32_t kByNumbers = 0x13;

}  // namespace index_root

namespace index_record {

inline constexpr uint32_t kMagic = 0x58444e49;  // "INDX"
inline constexpr Field<uint32_t> kMagicField{0x00};
inline constexpr Field<uint64_t> kVcn{0x10};  // its own
inline constexpr uint32_t kNode = 0x18;
inline constexpr uint32_t kUpdateSequence = 0x28;

}  // namespace index_record

namespace index_node {

inline constexpr Field<uint32_t> kFirstEntry{0x00};  // all offsets are from the header on
inline constexpr Field<uint32_t> kUsed{0x04};
inline constexpr Field<uint32_t> kAllocated{0x08};
inline constexpr Field<uint8_t> kFlags{0x0c};
inline constexpr uint32_t kHeader = 0x10;

inline constexpr uint8_t kHasChildren = 1;

}  // namespace index_node

namespace index_entry {

// What an entry is about: the reference of the file that the key names, or the place of its data.
inline constexpr Field<uint64_t> kReference{0x00};
inline constexpr Field<uint16_t> kDataOffset{0x00};
inline constexpr Field<uint16_t> kDataLength{0x02};
inline constexpr Field<uint16_t> kLength{0x08};
inline constexpr Field<uint16_t> kKeyLength{0x0a};
inline constexpr Field<uint8_t> kFlags{0x0c};
inline constexpr uint32_t kKey = 0x10;

inline constexpr uint8_t kHasChild = 1;  // its number is in the entry's last 8 bytes
inline constexpr uint8_t kIsLast = 2;    // has no key

}  // namespace index_entry

// An entry inside a node that passed CountChildren. Valid as long as the node's bytes.
class IndexEntry {
 public:
  explicit IndexEntry(uint8_t* bytes) : bytes_(bytes) {}

  uint8_t* bytes() const { return bytes_; }
  uint64_t reference() const { return index_entry::kReference.Get(bytes_); }
  uint32_t length() const { return index_entry::kLength.Get(bytes_); }
  bool has_child() const { return index_entry::kFlags.Get(bytes_) & index_entry::kHasChild; }
  bool is_last() const { return index_entry::kFlags.Get(bytes_) & index_entry::kIsLast; }
  std::span<const uint8_t> key() const {
    return {bytes_ + index_entry::kKey, index_entry::kKeyLength.Get(bytes_)};
  }
  // Of one that has a child.
  uint64_t child() const { return LoadLe<uint64_t>(bytes_ + length() - 8); }
  void set_child(uint64_t vcn) const { StoreLe(bytes_ + length() - 8, vcn); }
  IndexEntry next() const { return IndexEntry(bytes_ + length()); }

 private:
  uint8_t* bytes_;
};

// `node` begins at the header.
inline IndexEntry FirstEntry(uint8_t* node) {
  return IndexEntry(node + index_node::kFirstEntry.Get(node));
}

// Checks a node that reaches to the end of `node`: how many of its entries have a child, or nothing
// when it is damaged. `record_vcns` as in the index's root.
std::optional<uint32_t> CountChildren(std::span<uint8_t> node, uint32_t record_vcns);

// How the records of an index are numbered: one after the other in units of clusters, or of 512
// bytes when a record is smaller than a cluster.
constexpr uint32_t RecordVcns(uint32_t record_bytes, uint32_t cluster_bytes) {
  return record_bytes / (record_bytes < cluster_bytes ? 512 : cluster_bytes);
}

// Removes the update sequence of a record that was read, and checks everything about it but its
// entries: that it is one, whole, and the one numbered `vcn`.
[[nodiscard]] bool UnprotectIndexRecord(std::span<uint8_t> record, uint64_t vcn);

// Makes an index record without any entry, not even the last one.
void FormatIndexRecord(std::span<uint8_t> record, uint64_t vcn);

// The orders other than that of names: keys as numbers of 4 bytes, the first that differs decides.
std::strong_ordering CompareNumbers(std::span<const uint8_t> a, std::span<const uint8_t> b);

}  // namespace ntfs
