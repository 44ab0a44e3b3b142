// A B-tree in one of the volume's own files.
//
// Every node that is read is checked, so keys and records can be used as they are. Changes go
// through the file's staged blocks: when one throws, the caller drops them all.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "fs_drivers/hfsplus/tree_file.h"
#include "fs_formats/hfsplus/keys.h"

namespace hfsplus {

class BTree {
 public:
  using Bytes = std::vector<uint8_t>;
  using Data = std::span<const uint8_t>;

  using NodePointer = std::shared_ptr<const BTreeNode>;

  // A place among the records in their order. Changes of the tree do not reach it.
  class Cursor {
   public:
    bool AtEnd() const { return index_ >= node_->record_count(); }
    KeyView key() const;
    Data data() const;
    void Next();
    // Whether damage may have led past some records since the cursor was made.
    bool MayHaveMissed() const;

   private:
    friend class BTree;
    Cursor(BTree& tree, uint32_t number, NodePointer node, size_t index);
    void SkipToRecord();

    BTree* tree_;
    uint32_t number_;  // of the node
    NodePointer node_;
    size_t index_;
    uint32_t steps_ = 0;      // from node to node; more than the tree has nodes are a loop
    bool is_chained_ = true;  // each of these nodes also named the one before it
  };

  // As TreeFile. `order` outlives this object, too.
  BTree(SpecialFile& file, const KeyOrder& order) : file_(file), order_(order) {}

  // At the first record that does not come before `key`.
  Cursor Seek(KeyView key);
  // At the last one that does not come after it, or at the end when there is none.
  Cursor SeekBack(KeyView key);
  // The data of the record that has just this key.
  std::optional<Bytes> Find(KeyView key);

  void Insert(KeyView key, Data data);   // "already exists" when there is one
  void Replace(KeyView key, Data data);  // "not found" when there is none
  void Remove(KeyView key);              // likewise
  // The same for a record that comes in place of another one, and for that, which must go last.
  void InsertReplacing(KeyView key, Data data);
  void RemoveReplaced(KeyView key);

  bool AreEqual(KeyView a, KeyView b) const { return order_.compare(a, b) == 0; }

  // Grows with every change.
  uint64_t generation() const { return generation_; }

  // The file was set back to what it held before.
  void Undo();

 private:
  using Record = BTreeNode::Record;

  struct Step {
    uint32_t number;
    NodePointer node;
    size_t index;  // of the record that leads on
  };
  using Path = std::vector<Step>;  // from the root to a leaf

  NodePointer FindNode(uint32_t number);  // nothing when it is no sound leaf or index node
  NodePointer LoadNode(uint32_t number, uint8_t height);
  void StoreNode(uint32_t number, const BTreeNode& node);

  NodePointer EmptyLeaf() const;
  // Within a node, the first record that does not come before `key`.
  size_t LowerBound(const BTreeNode& node, KeyView key) const;
  Path FindPath(KeyView key, size_t lowest = 1);  // to a node of this height
  bool LeadsRight(const Path& path) const;
  bool LeadsToLeaf(KeyView key);
  bool StandsOn(const Path& path, KeyView key) const;

  // Replaces `erased` records at the end of a path by others, and does in the nodes above what
  // follows from it.
  void Splice(Path path, size_t erased, std::vector<Bytes> inserted);
  void RequireSoundPath(const Path& path);
  std::vector<Bytes> StoreRecords(const Step& step, std::span<const Record> records,
                                  bool grows_at_end);
  void MakeRoot(std::vector<Bytes> children);
  void ShortenRoot();
  void Unlink(const Step& step);

  uint32_t AllocateNode();
  bool IsInUse(uint32_t number);
  void FreeNode(uint32_t number);

  TreeFile file_;
  const KeyOrder& order_;
  uint64_t generation_ = 0;
  std::map<uint32_t, NodePointer> nodes_;  // some that were read and found sound
  std::set<uint32_t> ordered_;             // nodes whose records were found in their order
  // Nodes that gave records to others, to be stored when these can be found.
  std::vector<std::pair<uint32_t, BTreeNode>> split_;
};

}  // namespace hfsplus
