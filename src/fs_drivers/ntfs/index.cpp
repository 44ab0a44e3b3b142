/*
 * Reads the B-tree of an index and walks it in key order. A cursor holds copies of the nodes from
 * the root down to its entry; Descend() builds that path for a key, and Next() moves it on, going
 * down into children and back up from the ends of nodes. Nodes below the root come through
 * ReadBelow(), which hides entries that have already moved elsewhere, while Next() passes over
 * those that would show twice.
 */
#include "fs_drivers/ntfs/index.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/upcase.h"

namespace ntfs {

namespace {

constexpr uint32_t kLargestRecord = 1 << 20;

// NameOf() gets a bare pointer without a length, so each name is checked when its node is read,
// before any is compared.
bool HasSoundNames(std::vector<uint8_t>& node) {
  for (IndexEntry entry = FirstEntry(node.data()); !entry.is_last(); entry = entry.next()) {
    if (!IsSoundFileName(entry.key())) return false;
  }
  return true;
}

// The entry and all behind it go; what it leads to is now behind the others.
void EndNodeAt(std::vector<uint8_t>& node, IndexEntry entry) {
  // Taken before the fill below wipes it. That child holds keys that come before this entry, so it
  // still belongs to the node.
  const bool has_child = entry.has_child();
  const uint64_t child = has_child ? entry.child() : 0;
  const size_t offset = entry.bytes() - node.data();
  std::fill(node.begin() + offset, node.end(), 0);
  index_entry::kLength.Set(entry.bytes(), index_entry::kKey + (has_child ? 8 : 0));
  index_entry::kFlags.Set(entry.bytes(),
                          index_entry::kIsLast | (has_child ? index_entry::kHasChild : 0));
  if (has_child) entry.set_child(child);
  index_node::kUsed.Set(node.data(), offset + entry.length());
}

}  // namespace

Index::Order NameOrder(const NTFSDriver& driver) {
  return [&driver](std::span<const uint8_t> a, std::span<const uint8_t> b) {
    return CompareNames(NameOf(a.data()), NameOf(b.data()), driver.upcase());
  };
}

// --- Cursors ------------------------------------------------------------------------------------

std::span<const uint8_t> IndexCursor::data() const {
  const IndexEntry here = entry();
  const uint32_t offset = index_entry::kDataOffset.Get(here.bytes());
  const uint32_t length = index_entry::kDataLength.Get(here.bytes());
  RequireSound(offset + length <= here.length(), Here());
  return {here.bytes() + offset, length};
}

// A tree in which a node is met twice has no end.
void IndexCursor::Enter(uint64_t vcn) {
  // The root is not counted. With 3 records, the fourth step into a record fails; without any
  // records, the first does.
  RequireSound(vcn == Index::kRoot || ++entered_ <= index_->RecordCount(), Here());
  path_.push_back(index_->ReadBelow(path_, vcn));
}

void IndexCursor::DescendToFirst() {
  while (entry().has_child()) Enter(entry().child());
}

// An end entry has no key. The node above still stands at the entry that led here, which is the
// next in order; if all are at their ends, the path becomes empty and the cursor invalid.
void IndexCursor::LeaveEnds() {
  while (!path_.empty() && entry().is_last()) path_.pop_back();
}

void IndexCursor::Next() {
  const auto move = [&] {
    path_.back().entry += entry().length();
    DescendToFirst();
    LeaveEnds();
  };
  const IndexEntry next = entry().next();
  // Double entries come from moves between nodes, so a step within one node needs no comparison.
  // Otherwise the entry is copied first, because the move may drop the node that holds its bytes.
  if (!next.is_last() && !next.has_child()) return move();
  // A double entry comes again at once.
  std::vector<uint8_t> before(entry().bytes(), next.bytes());
  do move();
  while (valid() && index_->AreSame(entry(), IndexEntry(before.data())));
}

// --- Reading ------------------------------------------------------------------------------------

Index::Index(NTFSDriver& driver, BaseFileRecord& file, std::u16string_view name, uint32_t collation,
             Order order)
    : driver_(driver),
      file_(file),
      name_(name),
      collation_(collation),
      order_(std::move(order)),
      root_(file.Require(AttributeType::kIndexRoot, name)) {
  uint8_t root[index_root::kNode];
  RequireSound(root_.Read(root, 0, sizeof(root)) >= sizeof(root), Here());
  shape_.record_size = index_root::kRecordSize.Get(root);
  // Another collation would send searches the wrong way. The size comes from the volume and sets
  // how much Read() allocates.
  if (index_root::kCollation.Get(root) != collation || shape_.record_size < 512 ||
      shape_.record_size > kLargestRecord || !std::has_single_bit(shape_.record_size)) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  shape_.record_vcns = RecordVcns(shape_.record_size, driver.ClusterSize());
}

// Of a record, in the attribute that holds them.
uint64_t Index::OffsetOf(uint64_t vcn) const {
  // If records of 4096 bytes are numbered 8 apart, number 24 is at 24 / 8 * 4096 = 12288.
  return vcn / shape_.record_vcns * shape_.record_size;
}

Index::Node Index::Read(uint64_t vcn) {
  Node node{vcn, {}, 0};
  if (vcn == kRoot) {
    const Bytes value = root_.ReadAll(driver_.geometry().RecordBytes());
    RequireSound(value.size() >= index_root::kNode + index_node::kHeader, Here());
    node.bytes.assign(value.begin() + index_root::kNode, value.end());
  } else {
    Bytes record(shape_.record_size);
    // The number comes from an entry on the volume: it must be that of a record's beginning, and
    // of one within the attribute.
    if (vcn % shape_.record_vcns != 0 || vcn / shape_.record_vcns >= RecordCount()) {
      Fail(Here(), file_errors::kFileCorrupted);
    }
    if (file_.Require(AttributeType::kIndexAllocation, name_)
            .Read(record.data(), OffsetOf(vcn), record.size()) < record.size()) {
      Fail(Here(), file_errors::kReadFailed);
    }
    RequireSound(UnprotectIndexRecord(record, vcn), Here());
    node.bytes.assign(record.begin() + index_record::kNode, record.end());
  }
  if (!CountChildren(node.bytes, shape_.record_vcns) ||
      (collation_ == index_root::kByFileName && !HasSoundNames(node.bytes))) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  node.entry = index_node::kFirstEntry.Get(node.bytes.data());
  return node;
}

// Whether both are the entry of one name, about which they may tell different things, or of one
// key.
bool Index::AreSame(IndexEntry a, IndexEntry b) const {
  // What stands before the name, such as times and sizes, is left out. Letter case counts here,
  // unlike in the order of names.
  const size_t from = collation_ == index_root::kByFileName ? file_name::kName : 0;
  return a.reference() == b.reference() &&
         std::ranges::equal(a.key().subspan(from), b.key().subspan(from));
}

// The node to which the entry at the end of `path` leads. What does not come before that entry has
// moved up or on, though this node was not stored since.
Index::Node Index::ReadBelow(const Path& path, uint64_t vcn) {
  Node node = Read(vcn);
  // The nearest entry above that is not an end bounds all keys of this node. Along the right edge
  // of the tree there is none, and nothing is cut.
  const auto above = std::ranges::find_if(path.rbegin(), path.rend(),
                                          [](const Node& each) { return !At(each).is_last(); });
  if (above == path.rend()) return node;
  const IndexEntry limit = At(*above);
  std::optional<IndexEntry> last;
  for (IndexEntry each = At(node); !each.is_last(); each = each.next()) last = each;
  // Keys ascend, so if the last one is below the limit, all are.
  if (!last || order_(last->key(), limit.key()) < 0) return node;

  for (IndexEntry each = At(node); !each.is_last(); each = each.next()) {
    // A name that equals the limit but for letter case, or belongs to another file, stays. With
    // the limit m, a node of k, m and p keeps k alone, if its m is the same entry. Only the copy
    // in memory is cut.
    if (order_(each.key(), limit.key()) > 0 || AreSame(each, limit)) {
      EndNodeAt(node.bytes, each);
      break;
    }
  }
  return node;
}

uint64_t Index::RecordCount() {
  Stream* records = file_.Open(AttributeType::kIndexAllocation, name_);
  // A small index lives in its root alone and has no such attribute.
  return records ? records->GetSize() / shape_.record_size : 0;
}

IndexCursor Index::First() {
  IndexCursor cursor(*this);
  cursor.Enter(kRoot);
  cursor.DescendToFirst();
  cursor.LeaveEnds();
  return cursor;
}

// To the place in a leaf where the key belongs, or the end of that leaf.
IndexCursor Index::Descend(std::span<const uint8_t> key) {
  IndexCursor cursor(*this);
  for (uint64_t vcn = kRoot;;) {
    cursor.Enter(vcn);
    Node& node = cursor.path_.back();
    for (; !cursor.entry().is_last(); node.entry += cursor.entry().length()) {
      // Even an equal key does not end the search in an inner node, since names that differ only
      // in case may stand below it, and the first of them is wanted.
      if (order_(cursor.entry().key(), key) >= 0) break;
    }
    if (!cursor.entry().has_child()) return cursor;
    vcn = cursor.entry().child();
  }
}

IndexCursor Index::Find(std::span<const uint8_t> key) {
  IndexCursor cursor = Descend(key);
  // If the key is beyond all of its leaf, the next greater entry is further up. Insert() needs the
  // place in the leaf itself and so calls Descend().
  cursor.LeaveEnds();
  return cursor;
}

}  // namespace ntfs
