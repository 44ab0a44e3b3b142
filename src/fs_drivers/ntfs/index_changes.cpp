// How entries come into an index and leave it.
#include <algorithm>
#include <cstring>
#include <utility>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/allocation_bitmap.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/index.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/bitmap.h"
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

// The node's entries with one more at that offset.
Bytes WithEntry(const Bytes& node, uint32_t offset, const Bytes& entry) {
  Bytes entries = EntriesOf(node);
  entries.insert(entries.begin() + offset - FirstOf(node), entry.begin(), entry.end());
  return entries;
}

bool HasRoomFor(const Bytes& node, const Bytes& entry) {
  return Used(node) + entry.size() <= node.size();
}

void InsertInto(Bytes& node, uint32_t offset, const Bytes& entry) {
  SetEntries(node, WithEntry(node, offset, entry));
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

// Whether one write stores it. A record in pieces moves for that, if it can.
bool Index::MakeWhole(const Node& node) {
  return node.vcn == kRoot || file_.Require(AttributeType::kIndexAllocation, name_)
                                  .KeepRecordsWhole(OffsetOf(node.vcn), shape_.record_size);
}

// Stores the last node of `path`, the only one that was changed. One whose record lies in pieces is
// replaced by a new one, to which the node above then leads. Answers the path as it now is.
Index::Path Index::StoreLast(Path path) {
  Node last = std::move(path.back());
  path.pop_back();
  if (MakeWhole(last)) {
    Store(last);
  } else {
    driver_.KeepOrderOfMoved();
    const uint64_t old = std::exchange(last.vcn, NewNodes({EntriesOf(last.bytes)})[0].vcn);
    At(path.back()).set_child(last.vcn);
    driver_.KeepOrder();
    path = StoreLast(std::move(path));
    Settle();
    FreeRecord(old);
    Settle();  // the next new node may lie there
  }
  path.push_back(std::move(last));
  return path;
}

void Index::Store(const Node& node) {
  driver_.NoteIndexChange();
  if (node.vcn == kRoot) return StoreRoot(node.bytes);
  Bytes record(shape_.record_size);
  Stream& records = file_.Require(AttributeType::kIndexAllocation, name_);
  const uint64_t offset = OffsetOf(node.vcn);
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

// A new node for each of these lists of entries. They are on the device before their records count
// as in use: other systems list what is in every such record, whether a node leads there or not.
std::vector<Index::Node> Index::NewNodes(const std::vector<Bytes>& lists) {
  Stream& records = file_.OpenOrCreate(AttributeType::kIndexAllocation, name_);
  // However short it is, other systems look for it in clusters.
  for (;;) {
    const BaseFileRecord::Place place = *file_.Find(AttributeType::kIndexAllocation, name_);
    if (!place.attribute.resident()) break;
    file_.MakeNonResident(place);
  }
  Stream& bits = file_.OpenOrCreate(AttributeType::kBitmap, name_);
  AllocationBitmap used(driver_, bits);
  std::vector<Node> nodes;
  std::vector<BitRun> taken;
  for (const Bytes& entries : lists) {
    uint64_t position = used.FindFree(taken.empty() ? 0 : taken.back().to);
    if (position == kNotFound) {
      position = 8 * bits.GetSize();
      const uint8_t zeros[8] = {};
      bits.WriteAll(zeros, bits.GetSize(), sizeof(zeros));
    }
    taken.push_back({position, position + 1});

    Bytes record(shape_.record_size);
    const uint64_t vcn = position * shape_.record_vcns;
    FormatIndexRecord(record, vcn);
    Node& node = nodes.emplace_back(vcn, Bytes(record.begin() + index_record::kNode, record.end()));
    // With small records and long names, they may still be too long.
    if (FirstOf(node.bytes) + entries.size() > node.bytes.size()) {
      Fail(Here(), file_errors::kDiskFull);
    }
    SetEntries(node.bytes, entries);
    std::ranges::copy(node.bytes, record.begin() + index_record::kNode);
    AddUpdateSequence(record);
    const uint64_t offset = position * shape_.record_size;
    if (records.GetSize() < offset + record.size()) records.SetSize(offset + record.size());
    records.WriteAll(record.data(), offset, record.size());
  }
  driver_.KeepOrder();
  for (const BitRun bit : taken) used.Take(bit);
  return nodes;
}

void Index::FreeRecord(uint64_t vcn) {
  const uint64_t position = vcn / shape_.record_vcns;
  AllocationBitmap(driver_, file_.Require(AttributeType::kBitmap, name_))
      .Free({position, position + 1});
}

// Those that a killed host left: see ntfs_driver.h.
void Index::FreeLostRecords() {
  if (collation_ != index_root::kByFileName || !driver_.NoteChangeOfFolder(file_.number()) ||
      !file_.Open(AttributeType::kBitmap, name_)) {
    return;
  }
  std::vector<uint64_t> lost;
  try {
    // Leaves are equally deep, so one of them tells enough of a whole index.
    lost = FindLostRecords(Leaves::kReadOne);
    if (!lost.empty()) lost = FindLostRecords(Leaves::kReadAll);
  } catch (const Common::Error&) {  // nobody can tell of a damaged one
    return;
  }
  if (lost.empty()) return;
  driver_.ForgetChangeOfFolder(file_.number());  // this one may be undone
  for (const uint64_t vcn : lost) FreeRecord(vcn);
}

std::vector<uint64_t> Index::FindLostRecords(Leaves leaves) {
  constexpr uint64_t kLargestBitmap = 1 << 20;
  const Bytes bits = file_.Require(AttributeType::kBitmap, name_).ReadAll(kLargestBitmap);
  const uint64_t count = std::min<uint64_t>(8 * bits.size(), RecordCount());
  Bitmap reached(count);
  std::vector<uint64_t> level = {kRoot};
  while (!level.empty()) {
    std::vector<uint64_t> below;
    for (const uint64_t vcn : level) {
      const Node node = Read(vcn);
      IndexEntry entry = At(node);
      if (!entry.has_child() && leaves == Leaves::kReadOne) break;
      for (bool more = entry.has_child(); more; entry = entry.next()) {
        const uint64_t position = entry.child() / shape_.record_vcns;
        RequireSound(position < count, Here());
        if (!reached.Test(position)) below.push_back(entry.child());
        reached.Set(position);
        more = !entry.is_last();
      }
    }
    level = std::move(below);
  }
  std::vector<uint64_t> lost;
  for (uint64_t position = 0; position < count; ++position) {
    if (TestBit(bits.data(), position) && !reached.Test(position)) {
      lost.push_back(position * shape_.record_vcns);
    }
  }
  return lost;
}

// --- Coming -------------------------------------------------------------------------------------

void Index::Insert(Bytes entry) {
  FreeLostRecords();
  const std::span<const uint8_t> key = IndexEntry(entry.data()).key();
  IndexCursor place = Descend(key), same = place;
  same.LeaveEnds();
  if (same.valid() && order_(same.key(), key) == 0) {
    Fail(Here(), file_errors::kAlreadyExists);
  }
  InsertAt(std::move(place.path_), std::move(entry));
}

// Entries have moved between nodes, and later changes of one node rely on all being on the device.
void Index::Settle() { driver_.StoreSteps(); }

// Puts the entry in front of the one at the end of `path`. A node without room is split: two new
// ones take its place, and the entry between them goes up. They are stored first, then the node
// that takes an entry and from then on leads to them.
void Index::InsertAt(Path path, Bytes entry) {
  std::vector<uint64_t> replaced;
  uint64_t upper = 0;  // the new upper half of the last one
  bool at_once = false;
  for (;;) {
    if (path.back().vcn == kRoot && !HasRootRoomFor(path.back(), entry)) {
      Node child = PushRootDown(path.back());
      path.push_back(std::move(child));
    }
    Node& node = path.back();
    if (!replaced.empty()) At(node).set_child(upper);
    if (node.vcn == kRoot || HasRoomFor(node.bytes, entry)) {
      at_once = node.vcn == kRoot && ChangesWithBits(entry.size());
      if (!replaced.empty() && !at_once) driver_.KeepOrder();
      if (node.vcn == kRoot) node.bytes.resize(Used(node.bytes) + entry.size());
      InsertInto(node.bytes, node.entry, entry);
      StoreLast(std::move(path));
      break;
    }
    entry = Split(node, entry, upper);
    replaced.push_back(node.vcn);
    path.pop_back();
  }
  if (replaced.empty()) return;
  if (!at_once) Settle();
  for (const uint64_t vcn : replaced) FreeRecord(vcn);
  Settle();  // the next split writes there
}

// Whether one write of the file's record stores the root, with so many bytes more, and the bits.
bool Index::ChangesWithBits(uint32_t more) {
  const auto bits = file_.Find(AttributeType::kBitmap, name_);
  const auto root = file_.Find(AttributeType::kIndexRoot, name_);
  return bits && bits->attribute.resident() && bits->record == root->record &&
         file_.HasRoomFor(*root, more);
}

// Rather than that others make room for a large root, it moves.
bool Index::HasRootRoomFor(const Node& root, const Bytes& entry) {
  const BaseFileRecord::Place place = *file_.Find(AttributeType::kIndexRoot, name_);
  const uint64_t size = index_root::kNode + Used(root.bytes) + entry.size();
  const uint32_t offset = attribute::kValueOffset.Get(place.attribute.bytes());
  return file_.HasRoomFor(place, entry.size()) ||
         (!file_.IsLarge(place.attribute) && offset + size <= file_.LargestAttribute());
}

// The root's entries go to a new node, to which it then points.
Index::Node Index::PushRootDown(Node& root) {
  const Bytes entries = EntriesOf(root.bytes);
  const uint32_t distance = root.entry - FirstOf(root.bytes);
  const auto point_to = [&](uint64_t child) {
    root.bytes.resize(index_node::kHeader + index_entry::kKey + kChild);
    index_node::kFirstEntry.Set(root.bytes.data(), index_node::kHeader);
    SetEntries(root.bytes, EndEntry(&child));
    root.entry = index_node::kHeader;
    Store(root);
  };
  const bool is_first = !file_.Open(AttributeType::kIndexAllocation, name_);
  Node node;
  if (!is_first) node = NewNodes({entries})[0];
  file_.Together([&] {
    if (is_first) {
      point_to(0);  // the new attributes need the room
      node = NewNodes({entries})[0];
    }
    file_.WaitForBlocks();
    point_to(node.vcn);
  });
  Settle();
  node.entry = FirstOf(node.bytes) + distance;
  return node;
}

// Puts the entries of a node, with `entry` in its place, into two new ones. Answers the entry
// between them, which points to the lower one.
Bytes Index::Split(const Node& node, const Bytes& entry, uint64_t& upper) {
  driver_.KeepOrderOfMoved();
  Bytes entries = WithEntry(node.bytes, node.entry, entry);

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

  const std::vector<Node> halves = NewNodes({lower, higher});
  upper = halves[1].vcn;
  return WithChild(median, halves[0].vcn);
}

// --- Leaving ------------------------------------------------------------------------------------

void Index::ReplaceKey(const IndexCursor& entry, std::span<const uint8_t> key) {
  FreeLostRecords();
  Path path = entry.path_;
  const IndexEntry present = At(path.back());
  if (present.key().size() != key.size()) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  std::ranges::copy(key, present.bytes() + index_entry::kKey);
  StoreLast(std::move(path));
}

void Index::Remove(const IndexCursor& entry) {
  FreeLostRecords();
  Path path = entry.path_;
  Node& node = path.back();
  if (!At(node).has_child()) {
    Erase(node.bytes, node.entry);
    if (path.size() > 1 && !HasEntries(node.bytes)) return ReleaseEmpty(std::move(path));
    StoreLast(std::move(path));
    return;
  }
  const Bytes removed = CopyOf(At(node));
  const IndexEntry same(const_cast<uint8_t*>(removed.data()));
  RemoveInner(std::move(path), LeafPlace::kLast);
  // A double entry is in the node below, too.
  const IndexCursor next = Find(same.key());
  if (next.valid() && AreSame(next.entry(), same)) Remove(next);
}

// From the entry at the end of `path` to the first or the last place of the leaf below it.
void Index::DescendToLeaf(Path& path, LeafPlace place) {
  while (At(path.back()).has_child()) {
    RequireSound(path.size() <= RecordCount(), Here());
    path.push_back(ReadBelow(path, At(path.back()).child()));
    Node& node = path.back();
    while (place == LeafPlace::kLast && !At(node).is_last()) node.entry += At(node).length();
  }
}

// The entry before it, which is the last one of a leaf, takes its place, or the one behind it,
// which is the first one.
void Index::RemoveInner(Path path, LeafPlace place) {
  driver_.KeepOrderOfMoved();
  const auto descend = [&](Path& to_leaf) {
    if (place == LeafPlace::kFirst) to_leaf.back().entry += At(to_leaf.back()).length();
    DescendToLeaf(to_leaf, place);
  };
  Path to_leaf = path;
  descend(to_leaf);
  Bytes& leaf = to_leaf.back().bytes;
  // With nothing before it, it moves down itself, and Remove() finds it there.
  if (!HasEntries(leaf)) return ReleaseEmpty(std::move(to_leaf));
  const uint32_t end = place == LeafPlace::kFirst ? FirstOf(leaf) : LastEntry(leaf);
  const Bytes replacement = CopyOf(IndexEntry(const_cast<uint8_t*>(&leaf[end])));
  const IndexEntry same(const_cast<uint8_t*>(replacement.data()));
  IndexCursor first = Find(same.key());
  while (first.valid() && !AreSame(first.entry(), same)) first.Next();
  // A double entry that stands before this leaf, too: then the leaf has nothing of its own.
  if (first.valid() && first.path_.back().vcn != to_leaf.back().vcn) {
    Erase(leaf, end);
    RequireSound(!HasEntries(leaf), Here());
    return ReleaseEmpty(std::move(to_leaf));
  }
  ReplaceInner(std::move(path), replacement);

  // From above, the leaf now ends where it shall; where it begins does not show.
  const auto key = same.key();
  IndexCursor moved = Find(key);
  while (moved.valid() && !std::ranges::equal(moved.key(), key)) moved.Next();
  if (moved.valid()) descend(moved.path_);
  if (!moved.valid() || moved.path_.back().vcn != to_leaf.back().vcn) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  if (place == LeafPlace::kFirst) Erase(moved.path_.back().bytes, end);
  if (!HasEntries(moved.path_.back().bytes)) return ReleaseEmpty(std::move(moved.path_));
  StoreLast(std::move(moved.path_));
  Settle();
}

// What comes next may take `by` from where it was.
void Index::ReplaceInner(Path path, const Bytes& by) {
  const Bytes entry = WithChild(by, At(path.back()).child());
  // A root without room moves while it still leads to all that is below it.
  if (path.back().vcn == kRoot && !HasRootRoomFor(path.back(), entry)) {
    Node child = PushRootDown(path.back());
    path.push_back(std::move(child));
  }
  Erase(path.back().bytes, path.back().entry);
  InsertAt(std::move(path), entry);
  driver_.KeepOrder();
}

// The leaf at the end of `path` has no entry left, and is not stored yet. The entry that points to
// it moves into the leaf next to it: its key would not tell where, as names may differ in letter
// case alone. When there is no room, the leaf stays and gets that entry, whose place one of the
// neighbour's takes.
void Index::ReleaseEmpty(Path path) {
  driver_.KeepOrderOfMoved();
  Path to_leaf = path;
  std::vector<uint64_t> released;
  do {
    released.push_back(path.back().vcn);
    path.pop_back();
  } while (!HasEntries(path.back().bytes) && path.back().vcn != kRoot);

  Node& parent = path.back();
  if (!HasEntries(parent.bytes)) {
    parent.bytes.resize(index_node::kHeader + index_entry::kKey);
    index_node::kFirstEntry.Set(parent.bytes.data(), index_node::kHeader);
    SetEntries(parent.bytes, EndEntry(nullptr));
  } else {
    const bool is_last = At(parent).is_last();
    const uint32_t next = parent.entry + At(parent).length();
    if (is_last) parent.entry = LastEntry(parent.bytes);
    Bytes moved = WithoutChild(CopyOf(At(parent)));
    Path to_neighbour = path;
    if (!is_last) to_neighbour.back().entry = next;
    DescendToLeaf(to_neighbour, is_last ? LeafPlace::kLast : LeafPlace::kFirst);
    Node& neighbour = to_neighbour.back();
    // A double entry is there already.
    if (!At(neighbour).is_last() && AreSame(At(neighbour), IndexEntry(moved.data()))) {
      Erase(neighbour.bytes, neighbour.entry);
    }
    const auto follow = [&](const Path& stored) {  // the parent may lie elsewhere now
      const uint32_t entry = parent.entry;
      std::copy_n(stored.begin(), path.size(), path.begin());
      parent.entry = entry;
    };
    if (!HasRoomFor(neighbour.bytes, moved)) {
      Bytes& leaf = to_leaf.back().bytes;
      InsertInto(leaf, FirstOf(leaf), moved);
      follow(StoreLast(std::move(to_leaf)));
      driver_.KeepOrder();
      return RemoveInner(std::move(path), is_last ? LeafPlace::kLast : LeafPlace::kFirst);
    }
    InsertInto(neighbour.bytes, neighbour.entry, moved);
    follow(StoreLast(std::move(to_neighbour)));
    driver_.KeepOrder();
    // What the entry before points to is now behind it.
    if (is_last) At(parent).next().set_child(At(parent).child());
    Erase(parent.bytes, parent.entry);
  }
  StoreLast(std::move(path));
  Settle();
  for (const uint64_t vcn : released) FreeRecord(vcn);
}

}  // namespace ntfs
