// How entries come into an index and leave it.
#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/allocation_bitmap.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/index.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/update_sequence.h"

namespace ntfs {

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kChild = 8;

Bytes EndEntry(const uint64_t* child) {
  Bytes entry(index_entry::kKey + (child ? kChild : 0));
  index_entry::kLength.Set(entry.data(), entry.size());
  index_entry::kFlags.Set(entry.data(),
                          index_entry::kIsLast | (child ? index_entry::kHasChild : 0));
  if (child) IndexEntry(entry.data()).set_child(*child);
  return entry;
}

Bytes CopyOf(IndexEntry entry) { return {entry.bytes(), entry.bytes() + entry.length()}; }

Bytes WithChild(Bytes entry, uint64_t child) {
  if (!IndexEntry(entry.data()).has_child()) {
    entry.resize(entry.size() + kChild);
    index_entry::kLength.Set(entry.data(), entry.size());
    index_entry::kFlags.Set(entry.data(), index_entry::kHasChild);
  }
  IndexEntry(entry.data()).set_child(child);
  return entry;
}

Bytes WithoutChild(Bytes entry) {
  if (IndexEntry(entry.data()).has_child()) {
    entry.resize(entry.size() - kChild);
    index_entry::kLength.Set(entry.data(), entry.size());
    index_entry::kFlags.Set(entry.data(), 0);
  }
  return entry;
}

uint32_t Used(const Bytes& node) { return index_node::kUsed.Get(node.data()); }
uint32_t FirstOf(const Bytes& node) { return index_node::kFirstEntry.Get(node.data()); }

// Replaces all entries; they must fit.
void SetEntries(Bytes& node, std::span<const uint8_t> entries) {
  std::fill(node.begin() + FirstOf(node), node.end(), 0);
  std::ranges::copy(entries, node.begin() + FirstOf(node));
  index_node::kUsed.Set(node.data(), FirstOf(node) + entries.size());
  const bool has_children = IndexEntry(const_cast<uint8_t*>(entries.data())).has_child();
  index_node::kFlags.Set(node.data(), has_children ? index_node::kHasChildren : 0);
}

Bytes EntriesOf(const Bytes& node) {
  return {node.begin() + FirstOf(node), node.begin() + Used(node)};
}

bool HasEntries(const Bytes& node) {
  return !IndexEntry(const_cast<uint8_t*>(node.data()) + FirstOf(node)).is_last();
}

// Where the last one with a key begins, in a node that has any.
uint32_t LastEntry(const Bytes& node) {
  uint32_t offset = FirstOf(node);
  for (;;) {
    const IndexEntry entry(const_cast<uint8_t*>(node.data()) + offset);
    if (entry.next().is_last()) return offset;
    offset += entry.length();
  }
}

void Erase(Bytes& node, uint32_t offset) {
  const uint32_t length = IndexEntry(node.data() + offset).length();
  std::copy(node.begin() + offset + length, node.begin() + Used(node), node.begin() + offset);
  std::fill(node.begin() + Used(node) - length, node.begin() + Used(node), 0);
  index_node::kUsed.Set(node.data(), Used(node) - length);
}

Bytes EmptyRoot(uint32_t indexed_type, uint32_t collation, uint32_t record_size,
                uint32_t cluster_size) {
  const Bytes end = EndEntry(nullptr);
  Bytes root(index_root::kNode + index_node::kHeader + end.size());
  index_root::kIndexedType.Set(root.data(), indexed_type);
  index_root::kCollation.Set(root.data(), collation);
  index_root::kRecordSize.Set(root.data(), record_size);
  index_root::kRecordVcns.Set(root.data(), RecordVcns(record_size, cluster_size));
  uint8_t* node = root.data() + index_root::kNode;
  index_node::kFirstEntry.Set(node, index_node::kHeader);
  index_node::kUsed.Set(node, root.size() - index_root::kNode);
  index_node::kAllocated.Set(node, root.size() - index_root::kNode);
  std::ranges::copy(end, node + index_node::kHeader);
  return root;
}

}  // namespace

void Index::Create(NTFSDriver& driver, BaseFileRecord& file) {
  file.Create(AttributeType::kIndexRoot, kFolderIndex)
      .SetValue(EmptyRoot(static_cast<uint32_t>(AttributeType::kFileName), index_root::kByFileName,
                          driver.geometry().IndexRecordBytes(), driver.ClusterSize()));
  file.MarkIndexed(file_record::kDirectory);
}

// --- Nodes --------------------------------------------------------------------------------------

void Index::Store(const Node& node) {
  driver_.NoteIndexChange();
  if (node.vcn == kRoot) return StoreRoot(node.bytes);
  Bytes record(shape_.record_size);
  Stream& records = file_.Require(AttributeType::kIndexAllocation, name_);
  const uint64_t offset = node.vcn / shape_.record_vcns * shape_.record_size;
  if (records.Read(record.data(), offset, record.size()) < record.size() ||
      !UnprotectIndexRecord(record, node.vcn)) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  std::ranges::copy(node.bytes, record.begin() + index_record::kNode);
  AddUpdateSequence(record);
  records.WriteAll(record.data(), offset, record.size());
}

// The root has no room to spare: it is as long as its entries.
void Index::StoreRoot(const Bytes& node) {
  Bytes value = root_.ReadAll(driver_.geometry().RecordBytes());
  value.resize(index_root::kNode);
  value.insert(value.end(), node.begin(), node.begin() + Used(node));
  index_node::kAllocated.Set(value.data() + index_root::kNode, Used(node));
  root_.SetValue(value);
}

uint64_t Index::NewRecord() {
  Stream& records = file_.OpenOrCreate(AttributeType::kIndexAllocation, name_);
  // However short it is, other systems look for it in clusters.
  for (;;) {
    const BaseFileRecord::Place place = *file_.Find(AttributeType::kIndexAllocation, name_);
    if (!place.attribute.resident()) break;
    file_.MakeNonResident(place);
  }
  Stream& bits = file_.OpenOrCreate(AttributeType::kBitmap, name_);
  AllocationBitmap used(driver_, bits);
  std::vector<BitRun> taken = used.Allocate(1);
  if (taken.empty()) {
    bits.SetSize(bits.GetSize() + 8);
    const uint8_t zeros[8] = {};
    bits.WriteAll(zeros, bits.GetSize() - 8, 8);
    taken = used.Allocate(1);
  }
  if (taken.empty()) Fail(Here(), file_errors::kDiskFull);

  const uint64_t vcn = taken[0].from * shape_.record_vcns;
  Bytes record(shape_.record_size);
  FormatIndexRecord(record, vcn);
  AddUpdateSequence(record);
  records.WriteAll(record.data(), taken[0].from * shape_.record_size, record.size());
  return vcn;
}

void Index::FreeRecord(uint64_t vcn) {
  const uint64_t position = vcn / shape_.record_vcns;
  AllocationBitmap(driver_, file_.Require(AttributeType::kBitmap, name_))
      .Free({position, position + 1});
}

Index::Node Index::EmptyRecord(uint64_t vcn) const {
  Bytes record(shape_.record_size);
  FormatIndexRecord(record, vcn);
  return {vcn, Bytes(record.begin() + index_record::kNode, record.end()), 0};
}

// Entries that move from node to node must be on the device at any time. So the nodes that gave
// some away are written behind those that took them, the upper ones first, and all that before a
// later change can turn the order around.
void Index::Settle() {
  const std::vector<uint64_t> givers = std::exchange(givers_, {});
  const std::vector<uint64_t> released = std::exchange(released_, {});
  if (givers.empty() && released.empty()) return;
  for (auto vcn = givers.rbegin(); vcn != givers.rend(); ++vcn) {
    if (std::ranges::find(released, *vcn) == released.end()) Store(Read(*vcn));
  }
  driver_.StoreSteps();
  for (const uint64_t vcn : released) FreeRecord(vcn);
}

// --- Coming -------------------------------------------------------------------------------------

void Index::Insert(Bytes entry) {
  const std::span<const uint8_t> key = IndexEntry(entry.data()).key();
  const IndexCursor same = Find(key);
  if (same.valid() && order_(same.key(), key) == 0) {
    Fail(Here(), file_errors::kAlreadyExists);
  }
  givers_.clear();  // of a change that failed
  released_.clear();
  InsertAt(Descend(key).path_, std::move(entry));
  Settle();
}

// Puts the entry in front of the one at the end of `path`. A node without room is split, and the
// entry between its halves goes up.
void Index::InsertAt(Path path, Bytes entry) {
  for (;;) {
    Node& node = path.back();
    if (node.vcn == kRoot) {
      if (InsertIntoRoot(node, entry)) return;
      // The root's entries are now in a record, to which it points.
      const uint32_t distance = node.entry - FirstOf(node.bytes);
      PushRootDown(node);
      path.push_back(Read(At(node).child()));
      path.back().entry += distance;
      continue;
    }
    if (Used(node.bytes) + entry.size() <= node.bytes.size()) {
      Bytes entries = EntriesOf(node.bytes);
      entries.insert(entries.begin() + node.entry - FirstOf(node.bytes), entry.begin(),
                     entry.end());
      SetEntries(node.bytes, entries);
      return Store(node);
    }
    uint64_t upper = 0;
    entry = Split(node, entry, upper);
    path.pop_back();
    At(path.back()).set_child(upper);
  }
}

// False when the root is so large that it rather moves than that others make room for it.
bool Index::InsertIntoRoot(Node& root, const Bytes& entry) {
  const BaseFileRecord::Place place = *file_.Find(AttributeType::kIndexRoot, name_);
  const uint64_t size = index_root::kNode + Used(root.bytes) + entry.size();
  const uint32_t offset = attribute::kValueOffset.Get(place.attribute.bytes());
  const bool has_room = file_.HasRoomFor(place, entry.size());
  if (!has_room && (file_.IsLarge(place.attribute) || offset + size > file_.LargestAttribute())) {
    return false;
  }
  root.bytes.resize(Used(root.bytes));
  root.bytes.insert(root.bytes.begin() + root.entry, entry.begin(), entry.end());
  index_node::kUsed.Set(root.bytes.data(), root.bytes.size());
  Store(root);
  return true;
}

void Index::PushRootDown(Node& root) {
  const Bytes entries = EntriesOf(root.bytes);
  uint64_t child = 0;
  const auto point_to_child = [&] {
    root.bytes.resize(index_node::kHeader + index_entry::kKey + kChild);
    index_node::kFirstEntry.Set(root.bytes.data(), index_node::kHeader);
    SetEntries(root.bytes, EndEntry(&child));
    root.entry = index_node::kHeader;
    Store(root);
  };
  point_to_child();  // first, for the new attributes need the room
  child = NewRecord();
  Node node = EmptyRecord(child);
  if (FirstOf(node.bytes) + entries.size() > node.bytes.size()) {
    Fail(Here(), file_errors::kDiskFull);
  }
  SetEntries(node.bytes, entries);
  Store(node);
  point_to_child();
  givers_.push_back(kRoot);
}

// Moves the upper half of a node, with `entry` in its place, to a new one. Answers the entry
// between the halves, which points to the lower one.
Bytes Index::Split(Node& node, const Bytes& entry, uint64_t& upper) {
  Bytes entries = EntriesOf(node.bytes);
  entries.insert(entries.begin() + node.entry - FirstOf(node.bytes), entry.begin(), entry.end());

  uint32_t middle = 0;
  for (uint32_t next = 0;; next += IndexEntry(&entries[next]).length()) {
    if (IndexEntry(&entries[next]).is_last()) break;
    middle = next;
    if (next + IndexEntry(&entries[next]).length() >= entries.size() / 2) break;
  }
  const Bytes median = CopyOf(IndexEntry(&entries[middle]));
  const IndexEntry between(const_cast<uint8_t*>(median.data()));
  const uint64_t lower_child = between.has_child() ? between.child() : 0;

  Bytes lower(entries.begin(), entries.begin() + middle);
  const Bytes end = EndEntry(between.has_child() ? &lower_child : nullptr);
  lower.insert(lower.end(), end.begin(), end.end());
  const Bytes higher(entries.begin() + middle + between.length(), entries.end());

  upper = NewRecord();
  Node sibling = EmptyRecord(upper);
  // With small records and long names, a half may still be too long.
  if (FirstOf(node.bytes) + lower.size() > node.bytes.size() ||
      FirstOf(sibling.bytes) + higher.size() > sibling.bytes.size()) {
    Fail(Here(), file_errors::kDiskFull);
  }
  SetEntries(sibling.bytes, higher);
  SetEntries(node.bytes, lower);
  Store(sibling);
  Store(node);
  givers_.push_back(node.vcn);
  return WithChild(median, node.vcn);
}

// --- Leaving ------------------------------------------------------------------------------------

void Index::ReplaceKey(const IndexCursor& entry, std::span<const uint8_t> key) {
  Node node = entry.path_.back();
  if (At(node).key().size() != key.size()) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  std::ranges::copy(key, At(node).bytes() + index_entry::kKey);
  Store(node);
}

void Index::Remove(const IndexCursor& entry) {
  givers_.clear();  // of a change that failed
  released_.clear();
  Path path = entry.path_;
  if (At(path.back()).has_child()) {
    RemoveInner(std::move(path));
  } else {
    Erase(path.back().bytes, path.back().entry);
    Store(path.back());
    if (path.size() > 1 && !HasEntries(path.back().bytes)) ReleaseEmpty(std::move(path));
  }
  Settle();
}

// From the entry at the end of `path` to the first or the last place of the leaf below it.
void Index::DescendToLeaf(Path& path, LeafPlace place) {
  while (At(path.back()).has_child()) {
    RequireSound(path.size() <= RecordCount(), Here());
    path.push_back(Read(At(path.back()).child()));
    Node& node = path.back();
    while (place == LeafPlace::kLast && !At(node).is_last()) node.entry += At(node).length();
  }
}

// The entry before it, which is the last one of a leaf, takes its place.
void Index::RemoveInner(Path path) {
  Path to_leaf = path;
  DescendToLeaf(to_leaf, LeafPlace::kLast);
  Node leaf = std::move(to_leaf.back());
  RequireSound(HasEntries(leaf.bytes), Here());
  leaf.entry = LastEntry(leaf.bytes);
  const Bytes replacement = CopyOf(At(leaf));
  Erase(leaf.bytes, leaf.entry);
  Store(leaf);
  givers_.push_back(leaf.vcn);

  const uint64_t child = At(path.back()).child();
  Erase(path.back().bytes, path.back().entry);
  InsertAt(std::move(path), WithChild(replacement, child));
  if (HasEntries(leaf.bytes)) return;

  const auto key = IndexEntry(const_cast<uint8_t*>(replacement.data())).key();
  IndexCursor moved = Find(key);
  while (moved.valid() && !std::ranges::equal(moved.key(), key)) moved.Next();
  if (moved.valid()) DescendToLeaf(moved.path_, LeafPlace::kLast);
  if (!moved.valid() || moved.path_.back().vcn != leaf.vcn) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  ReleaseEmpty(std::move(moved.path_));
}

// The node at the end of `path` has no entry left. The one that points to it moves into the leaf
// next to it: its key would not tell where, as names may differ in letter case alone.
void Index::ReleaseEmpty(Path path) {
  released_.push_back(path.back().vcn);
  path.pop_back();
  Node& parent = path.back();
  if (!HasEntries(parent.bytes)) {
    if (parent.vcn != kRoot) return ReleaseEmpty(std::move(path));
    parent.bytes.resize(index_node::kHeader + index_entry::kKey);
    index_node::kFirstEntry.Set(parent.bytes.data(), index_node::kHeader);
    SetEntries(parent.bytes, EndEntry(nullptr));
    return Store(parent);
  }
  LeafPlace place = LeafPlace::kFirst;
  if (At(parent).is_last()) {
    // What the entry before points to is now behind it.
    const uint32_t before = LastEntry(parent.bytes);
    At(parent).set_child(IndexEntry(&parent.bytes[before]).child());
    parent.entry = before;
    place = LeafPlace::kLast;
  }
  const Bytes moved = WithoutChild(CopyOf(At(parent)));
  Erase(parent.bytes, parent.entry);
  Store(parent);
  givers_.push_back(parent.vcn);
  DescendToLeaf(path, place);
  InsertAt(std::move(path), moved);
}

}  // namespace ntfs
