/*
 * Searches and changes a B-tree whose nodes lie in a file. FindPath walks from the root to a leaf
 * and notes each node with an index; reading uses the end of that path, while Insert, Remove and a
 * Replace of another size give it to Splice, which works back up to the root. Leaves are chained
 * as well, which lets a Cursor run on and Seek get round damaged index nodes. nodes_ caches
 * checked nodes that are never altered in place: a change stores a new one and drops the cached
 * one. Undo clears what memory holds of the nodes.
 */
#include "fs_drivers/hfsplus/btree.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/staged_blocks.h"

namespace hfsplus {

namespace {

using Kind = BTreeNode::Kind;

constexpr size_t kChildSize = 4;  // an index record's data: the number of the child
constexpr size_t kCachedNodes = 64;

KeyView KeyOf(BTreeNode::Record record) { return record.first(KeySize(&record[0])); }
BTree::Data DataOf(BTreeNode::Record record) { return record.subspan(DataOffset(&record[0])); }
uint32_t ChildOf(BTreeNode::Record record) { return LoadBe<uint32_t>(&DataOf(record)[0]); }

// Keys and data are padded to an even size.
BTree::Bytes MakeRecord(KeyView key, BTree::Data data) {
  // A key of 7 bytes puts the data at 8; with 5 bytes of data the record then grows from 13 to 14.
  const size_t data_offset = (key.size() + 1) & ~size_t{1};
  BTree::Bytes record((data_offset + data.size() + 1) & ~size_t{1});
  std::ranges::copy(key, record.begin());
  std::ranges::copy(data, record.begin() + static_cast<ptrdiff_t>(data_offset));
  return record;
}

BTree::Bytes MakeIndexRecord(KeyView first_key, uint32_t child) {
  uint8_t number[kChildSize];
  StoreBe(number, child);
  return MakeRecord(first_key, number);
}

}  // namespace

// Answers null for a node that cannot be used, which LoadNode takes as damage and IsInUse as a
// free node. Records are checked before the node enters the cache, so that KeyOf, DataOf and
// ChildOf can read them without further tests.
BTree::NodePointer BTree::FindNode(uint32_t number) {
  const auto cached = nodes_.find(number);
  if (cached != nodes_.end()) return cached->second;
  std::optional<BTreeNode> node = file_.FindNode(number);
  if (!node || node->height() == 0) return nullptr;
  const Kind kind = node->height() == 1 ? Kind::kLeaf : Kind::kIndex;
  const size_t least_data = kind == Kind::kIndex ? kChildSize : 0;
  if (node->kind() != kind) return nullptr;
  for (size_t i = 0; i < node->record_count(); ++i) {
    const Record record = node->record(i);
    if (DataOffset(&record[0]) + least_data > record.size() || !order_.is_sound(KeyOf(record))) {
      return nullptr;
    }
  }
  // Paths and cursors share ownership of their nodes, so emptying the cache does not pull them
  // away.
  if (nodes_.size() >= kCachedNodes) nodes_.clear();
  return nodes_[number] = std::make_shared<const BTreeNode>(*std::move(node));
}

BTree::NodePointer BTree::LoadNode(uint32_t number, uint8_t height) {
  NodePointer node = FindNode(number);
  RequireSound(node && node->height() == height, Here());
  return node;
}

void BTree::StoreNode(uint32_t number, const BTreeNode& node) {
  // Dropped first, so that no outdated node stays behind if storing throws.
  nodes_.erase(number);
  file_.StoreNode(number, node);
}

void BTree::Undo() {
  nodes_.clear();
  split_.clear();
  ++generation_;
}

BTree::NodePointer BTree::EmptyLeaf() const {
  return std::make_shared<const BTreeNode>(file_.node_size(), Kind::kLeaf, uint8_t{1});
}

// The first record whose key is not before `key`, or the record count if there is none. Among keys
// 10, 20 and 30, a search for 20 gives 1, for 25 gives 2 and for 40 gives 3.
size_t BTree::LowerBound(const BTreeNode& node, KeyView key) const {
  size_t first = 0, last = node.record_count();
  while (first < last) {
    const size_t middle = (first + last) / 2;
    if (order_.compare(KeyOf(node.record(middle)), key) < 0) {
      first = middle + 1;
    } else {
      last = middle;
    }
  }
  return first;
}

// The path begins with the root and ends at height `lowest`; it is empty for a tree without a
// root. In a leaf, the index is where the key stands or would be inserted, which may be behind the
// last record.
BTree::Path BTree::FindPath(KeyView key, size_t lowest) {
  Path path;
  uint32_t number = file_.Get(btree_header::kRoot);
  const size_t depth = number == 0 ? 0 : file_.Get(btree_header::kDepth);
  RequireSound(number == 0 || (depth > 0 && depth <= TreeFile::kDeepest), Here());
  for (size_t height = depth; height >= lowest; --height) {
    NodePointer node = LoadNode(number, static_cast<uint8_t>(height));
    size_t index = LowerBound(*node, key);
    if (height > 1) {
      RequireSound(node->record_count() > 0, Here());
      // The child whose first key is the last one that is not behind `key`.
      const bool is_first_key =
          index < node->record_count() && order_.compare(KeyOf(node->record(index)), key) == 0;
      // With children that begin at 10, 20 and 30, the key 25 gives index 2 and steps back to the
      // child at 20. A key of 5 stays at index 0, so it goes to the first child although it lies
      // before it.
      if (!is_first_key && index > 0) --index;
    }
    const uint32_t child = height > 1 ? ChildOf(node->record(index)) : 0;
    path.push_back({number, std::move(node), index});
    number = child;
  }
  return path;
}

bool BTree::StandsOn(const Path& path, KeyView key) const {
  if (path.empty() || path.back().index >= path.back().node->record_count()) return false;
  return order_.compare(KeyOf(path.back().node->record(path.back().index)), key) == 0;
}

BTree::Cursor::Cursor(BTree& tree, uint32_t number, NodePointer node, size_t index)
    : tree_(&tree), number_(number), node_(std::move(node)), index_(index) {
  SkipToRecord();
}

void BTree::Cursor::SkipToRecord() {
  while (index_ >= node_->record_count() && node_->next() != 0) {
    // Leaves that are chained in a ring would otherwise keep the cursor going for ever.
    RequireSound(++steps_ <= tree_->file_.MostNodes(), Here());
    const uint32_t next = node_->next();
    node_ = tree_->LoadNode(next, 1);
    // A leaf that does not point back is a sign that the chain skips something. Reading goes on,
    // and MayHaveMissed() tells.
    is_chained_ = is_chained_ && node_->previous() == number_;
    number_ = next;
    index_ = 0;
  }
}

bool BTree::Cursor::MayHaveMissed() const {
  return !is_chained_ || (AtEnd() && number_ != tree_->file_.Get(btree_header::kLastLeaf));
}

// Both views point into the node that the cursor holds; Next() may let go of it.
KeyView BTree::Cursor::key() const { return KeyOf(node_->record(index_)); }
BTree::Data BTree::Cursor::data() const { return DataOf(node_->record(index_)); }

void BTree::Cursor::Next() {
  ++index_;
  SkipToRecord();
}

// Stands on the first record not before `key`. The path is trusted if it hits the key or if each
// node begins as the one above says; otherwise the leaves are read in order from the first one,
// which is slow but needs no index nodes.
BTree::Cursor BTree::Seek(KeyView key) {
  try {
    Path path = FindPath(key);
    if (path.empty()) return Cursor(*this, 0, EmptyLeaf(), 0);
    if (StandsOn(path, key) || LeadsRight(path)) {
      return Cursor(*this, path.back().number, std::move(path.back().node), path.back().index);
    }
  } catch (const Common::Error& error) {
    // If the nodes above the leaves are sound, the damage is in a leaf, and the chain of leaves
    // would not help.
    if (!IsDamage(error) || LeadsToLeaf(key)) throw;
  }
  // The leaves are chained, too.
  const uint32_t first = file_.Get(btree_header::kFirstLeaf);
  Cursor record(*this, first, LoadNode(first, 1), 0);
  while (!record.AtEnd() && order_.compare(record.key(), key) < 0) record.Next();
  return record;
}

// Whether each node begins with the key that the one above has for it.
bool BTree::LeadsRight(const Path& path) const {
  for (size_t i = 1; i < path.size(); ++i) {
    const Step &above = path[i - 1], &step = path[i];
    if (step.node->record_count() == 0 ||
        order_.compare(KeyOf(above.node->record(above.index)), KeyOf(step.node->record(0))) != 0) {
      return false;
    }
  }
  return true;
}

// Whether the nodes above it are sound.
bool BTree::LeadsToLeaf(KeyView key) {
  try {
    FindPath(key, 2);
    return true;
  } catch (const Common::Error& error) {
    if (!IsDamage(error)) throw;
    return false;
  }
}

// Stands on the last record not behind `key`: with 10, 20 and 30 in the leaf, 25 gives index 2 and
// so the record 20. If `key` lies before the first record, the cursor is at its end.
BTree::Cursor BTree::SeekBack(KeyView key) {
  Path path = FindPath(key);
  const bool is_there = StandsOn(path, key);
  if (path.empty() || (!is_there && path.back().index == 0)) {
    return Cursor(*this, 0, EmptyLeaf(), 0);
  }
  const Step& leaf = path.back();
  return Cursor(*this, leaf.number, leaf.node, is_there ? leaf.index : leaf.index - 1);
}

std::optional<BTree::Bytes> BTree::Find(KeyView key) {
  const Path path = FindPath(key);
  if (!StandsOn(path, key)) return std::nullopt;
  const Data data = DataOf(path.back().node->record(path.back().index));
  return Bytes(data.begin(), data.end());
}

void BTree::Insert(KeyView key, Data data) {
  Path path = FindPath(key);
  if (StandsOn(path, key)) Fail(Here(), file_errors::kAlreadyExists);
  std::vector<Bytes> record{MakeRecord(key, data)};
  // An index node that holds only one key leads nowhere.
  const size_t least = std::max(BTreeNode::Cost(record[0].size()),
                                2 * BTreeNode::Cost(MakeIndexRecord(key, 0).size()));
  // Tested before a node is allocated, so a refusal leaves the tree as it was.
  if (least > BTreeNode::Capacity(file_.node_size())) Fail(Here(), file_errors::kNotSupported);
  if (path.empty()) {
    const uint32_t leaf = AllocateNode();
    // The new leaf is only written by Splice, which finds it here as an empty node that gets its
    // first record.
    path.push_back({leaf, EmptyLeaf(), 0});
    file_.Set(btree_header::kRoot, leaf);
    file_.Set(btree_header::kFirstLeaf, leaf);
    file_.Set(btree_header::kLastLeaf, leaf);
    file_.Set(btree_header::kDepth, uint16_t{1});
  }
  Splice(std::move(path), 0, std::move(record));
  file_.Set(btree_header::kLeafRecords, file_.Get(btree_header::kLeafRecords) + 1);
}

void BTree::Replace(KeyView key, Data data) {
  Path path = FindPath(key);
  if (!StandsOn(path, key)) Fail(Here(), file_errors::kNotFound);
  const Step& leaf = path.back();
  const Data old = DataOf(leaf.node->record(leaf.index));
  if (old.size() != data.size()) return Splice(std::move(path), 1, {MakeRecord(key, data)});
  // Data of the same size is overwritten in place: no record moves, and the nodes above need no
  // change.
  const auto offset = static_cast<uint64_t>(old.data() - leaf.node->bytes().data());
  nodes_.erase(leaf.number);
  file_.WriteWithin(leaf.number, offset, data);
  ++generation_;
}

void BTree::Remove(KeyView key) {
  Path path = FindPath(key);
  if (!StandsOn(path, key)) Fail(Here(), file_errors::kNotFound);
  Splice(std::move(path), 1, {});
  file_.Set(btree_header::kLeafRecords, file_.Get(btree_header::kLeafRecords) - 1);
}

void BTree::InsertReplacing(KeyView key, Data data) {
  Insert(key, data);
  // Searched again, because Insert may have split the leaf and put the record into a new one.
  file_.SetTurn(FindPath(key).back().number, StagedBlocks::kGaining);
}

void BTree::RemoveReplaced(KeyView key) {
  const Path path = FindPath(key);
  if (!path.empty()) {
    const BTreeNode& leaf = *path.back().node;
    // Must come before the removal, after which the leaf may be gone.
    file_.SetTurn(path.back().number, StagedBlocks::kLosing);
    // A leaf that becomes empty goes when the one before it leads past it.
    const bool goes = leaf.record_count() == 1 && leaf.previous() != 0;
    if (goes) file_.SetTurn(leaf.previous(), StagedBlocks::kLosing);
  }
  Remove(key);
}

// Replaces `erased` records at the end of the path by `inserted` and carries the effect upwards. A
// node above has its one record for the changed child replaced by as many as the child has become:
// none if it was emptied, two if it was split in two. The path must not be empty.
void BTree::Splice(Path path, size_t erased, std::vector<Bytes> inserted) {
  RequireSoundPath(path);
  ++generation_;
  while (!path.empty()) {
    Step step = std::move(path.back());
    path.pop_back();
    const BTreeNode& old = *step.node;
    // These are views into the old node and into `inserted`, so both have to stay until
    // StoreRecords is done.
    std::vector<Record> records;
    for (size_t i = 0; i < step.index; ++i) records.push_back(old.record(i));
    records.insert(records.end(), inserted.begin(), inserted.end());
    for (size_t i = step.index + erased; i < old.record_count(); ++i) {
      records.push_back(old.record(i));
    }

    std::vector<Bytes> children;  // what the node above is to say instead of this one
    if (records.empty()) {
      Unlink(step);
      FreeNode(step.number);
    } else {
      const bool grows_at_end = step.index == old.record_count() && step.node->next() == 0;
      children = StoreRecords(step, records, grows_at_end);
      const bool same_first_key =
          old.record_count() > 0 && std::ranges::equal(KeyOf(old.record(0)), KeyOf(records[0]));
      // The node above names a child by its number and first key. If both are as before, nothing
      // further up changes.
      if (children.size() == 1 && (path.empty() || same_first_key)) break;
    }
    if (path.empty()) {
      MakeRoot(std::move(children));
      break;
    }
    if (children.size() > 1) file_.SetTurn(path.back().number, StagedBlocks::kLeading);
    erased = 1;
    inserted = std::move(children);
  }
  // Nodes that gave records away are written last. Until then a search still finds their old
  // contents, and IsInUse() searches the tree while nodes are being allocated.
  for (const auto& [number, node] : split_) StoreNode(number, node);
  split_.clear();
  ShortenRoot();
}

// A search that damage leads astray would change the wrong leaf, and others would no longer find
// what is there.
void BTree::RequireSoundPath(const Path& path) {
  RequireSound(LeadsRight(path), Here());
  if (ordered_.contains(path.back().number)) return;
  // If the root has 10, 50 and 90 and the path takes 50, the child may have no key behind 90, and
  // its right neighbour has to begin with 90. Where the path takes the last record, the limit from
  // above stays in force; an empty one means that nothing may follow on this level.
  KeyView behind;  // with which the next node has to begin
  for (const Step& step : path) {
    const BTreeNode& node = *step.node;
    const size_t count = node.record_count();
    if (!ordered_.contains(step.number)) {
      for (size_t i = 0; i < count; ++i) {
        const KeyView next = i + 1 < count ? KeyOf(node.record(i + 1)) : behind;
        RequireSound(next.empty() || order_.compare(KeyOf(node.record(i)), next) <= 0, Here());
      }
      if (behind.empty()) {
        RequireSound(node.next() == 0, Here());
      } else {
        const NodePointer next = LoadNode(node.next(), node.height());
        RequireSound(
            next->record_count() > 0 && order_.compare(KeyOf(next->record(0)), behind) == 0,
            Here());
      }
      // Checked nodes are remembered, so that later changes need not compare their keys again.
      ordered_.insert(step.number);
    }
    if (node.kind() == Kind::kIndex && step.index + 1 < count) {
      behind = KeyOf(node.record(step.index + 1));
    }
  }
}

// Puts records into a node and, when they do not fit, into new ones behind it. Answers the index
// records of all these nodes.
std::vector<BTree::Bytes> BTree::StoreRecords(const Step& step, std::span<const Record> records,
                                              bool grows_at_end) {
  const size_t capacity = BTreeNode::Capacity(file_.node_size());
  size_t total = 0;
  for (const Record& record : records) total += BTreeNode::Cost(record.size());
  // Names that come in their order leave full nodes behind.
  const size_t enough = total <= capacity || grows_at_end ? capacity : (total + 1) / 2;

  std::vector<Bytes> children;
  const uint32_t behind = step.node->next();
  uint32_t number = step.number;
  BTreeNode node = *step.node;
  for (;;) {
    size_t count = 0, used = 0;
    while (count < records.size() && used < enough) {
      const size_t cost = BTreeNode::Cost(records[count].size());
      if (used + cost > capacity) break;
      used += cost;
      ++count;
    }
    // Without progress, the loop would allocate nodes without end.
    RequireSound(count > 0, Here());
    node.SetRecords(records.first(count));
    children.push_back(MakeIndexRecord(KeyOf(records[0]), number));
    records = records.subspan(count);
    if (records.empty()) break;

    const uint32_t next = AllocateNode();
    node.SetNext(next);
    // Held back until Splice ends; only the last node of the row is stored here. `node` then turns
    // into its successor, linked back to this one.
    split_.emplace_back(number, node);
    node.SetPrevious(number);
    node.SetNext(behind);
    number = next;
  }
  StoreNode(number, node);
  if (number == step.number) return children;
  // The lower a node lies in the tree, the higher this number: a leaf gets one more than a node
  // directly above the leaves.
  file_.SetTurn(step.number, StagedBlocks::kGiving + TreeFile::kDeepest - node.height());

  if (behind != 0) {
    // The old right neighbour still points back to the split node and must now name the last new
    // one.
    BTreeNode neighbour = *LoadNode(behind, node.height());
    neighbour.SetPrevious(number);
    StoreNode(behind, neighbour);
    file_.SetTurn(behind, StagedBlocks::kLeading);
  } else if (node.kind() == Kind::kLeaf) {
    file_.Set(btree_header::kLastLeaf, number);
  }
  return children;
}

// The root was split, or is gone.
void BTree::MakeRoot(std::vector<Bytes> children) {
  if (children.empty()) {
    file_.Set(btree_header::kRoot, 0u);
    file_.Set(btree_header::kDepth, uint16_t{0});
    return;
  }
  // Long keys may take more than one node, which need a root in their turn.
  auto height = static_cast<uint8_t>(file_.Get(btree_header::kDepth));
  while (children.size() > 1) {
    RequireSound(++height <= TreeFile::kDeepest, Here());
    const Step root{AllocateNode(),
                    std::make_shared<const BTreeNode>(file_.node_size(), Kind::kIndex, height), 0};
    const std::vector<Record> records(children.begin(), children.end());
    children = StoreRecords(root, records, /*grows_at_end=*/false);
  }
  file_.Set(btree_header::kRoot, ChildOf(children[0]));
  file_.Set(btree_header::kDepth, uint16_t{height});
}

// A root with one child is none.
void BTree::ShortenRoot() {
  // Repeated, because the only child may have a single child itself. A root that is a leaf stays,
  // even with one record.
  for (auto depth = file_.Get(btree_header::kDepth); depth > 1; --depth) {
    const uint32_t root = file_.Get(btree_header::kRoot);
    const NodePointer node = LoadNode(root, static_cast<uint8_t>(depth));
    if (node->record_count() != 1) return;
    file_.Set(btree_header::kRoot, ChildOf(node->record(0)));
    file_.Set(btree_header::kDepth, static_cast<uint16_t>(depth - 1));
    FreeNode(root);
  }
}

void BTree::Unlink(const Step& step) {
  const uint32_t previous = step.node->previous(), next = step.node->next();
  const uint8_t height = step.node->height();
  if (previous != 0) {
    BTreeNode node = *LoadNode(previous, height);
    // Neighbours have to point at this node; otherwise relinking them would tie together the wrong
    // ones.
    RequireSound(node.next() == step.number, Here());
    node.SetNext(next);
    StoreNode(previous, node);
  }
  if (next != 0) {
    BTreeNode node = *LoadNode(next, height);
    RequireSound(node.previous() == step.number, Here());
    node.SetPrevious(previous);
    StoreNode(next, node);
  }
  // For the only leaf both neighbours are 0, so the first and the last leaf become 0, as in an
  // empty tree.
  if (height == 1 && previous == 0) {
    RequireSound(file_.Get(btree_header::kFirstLeaf) == step.number, Here());
    file_.Set(btree_header::kFirstLeaf, next);
  }
  if (height == 1 && next == 0) file_.Set(btree_header::kLastLeaf, previous);
}

uint32_t BTree::AllocateNode() {
  return file_.AllocateNode([&](uint32_t number) { return IsInUse(number); });
}

// Others may leave in a free node what it held before, but no search comes to that.
bool BTree::IsInUse(uint32_t number) {
  const NodePointer node = FindNode(number);
  if (!node || node->record_count() == 0) return false;
  // Looks for the node's own first key, down to the node's height. If the search ends at another
  // node, the tree does not use this one, whatever it still contains.
  const Path path = FindPath(KeyOf(node->record(0)), node->height());
  return !path.empty() && path.back().number == number;
}

void BTree::FreeNode(uint32_t number) {
  // The number may be given out again with other contents, so the cached node must not remain.
  nodes_.erase(number);
  file_.FreeNode(number);
}

}  // namespace hfsplus
