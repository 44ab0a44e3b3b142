// An index of a file: the entries of a folder, or one of the volume's own tables. A B-tree, as
// fs_formats/ntfs/index.h describes it.
//
//   IndexCursor entry = index.Find(key);             // the first entry not before the key
//   for (; entry.valid(); entry.Next()) ... entry.key() ...
//
// An entry that moves to another node is there before it leaves the old one. A node that is split
// is replaced by two new ones, and one that no single write can store by another. What a killed
// host leaves of that, ntfs_driver.h tells.
//
// Nothing of it is kept in memory between calls but by cursors, which hold copies of the nodes that
// lead to their entry. A cursor must not be used after its index was changed.
//
// Reading is in index.cpp, all that changes an index in index_changes.cpp.
#pragma once

#include <compare>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "fs_formats/ntfs/index.h"

namespace ntfs {

class BaseFileRecord;
class Index;
class NTFSDriver;
class Stream;

class IndexCursor {
 public:
  bool valid() const { return !path_.empty(); }

  std::span<const uint8_t> key() const { return entry().key(); }
  uint64_t reference() const { return entry().reference(); }
  // What a table keeps with a key.
  std::span<const uint8_t> data() const;

  void Next();  // may reach the end

 private:
  friend class Index;

  struct Node {
    uint64_t vcn;                // kRoot for the root
    std::vector<uint8_t> bytes;  // from the node's header on
    uint32_t entry;              // where in them the cursor stands
  };

  explicit IndexCursor(Index& index) : index_(&index) {}
  IndexEntry entry() const { return At(path_.back()); }
  static IndexEntry At(const Node& node) {
    return IndexEntry(const_cast<uint8_t*>(node.bytes.data()) + node.entry);
  }
  void Enter(uint64_t vcn);
  void DescendToFirst();
  void LeaveEnds();

  Index* index_;
  std::vector<Node> path_;  // from the root; empty at the end
  uint64_t entered_ = 0;    // nodes
};

class Index {
 public:
  // The order of keys; `a` may be longer than what is compared.
  using Order =
      std::function<std::strong_ordering(std::span<const uint8_t> a, std::span<const uint8_t> b)>;

  // An existing index. Throws "file corrupted" if there is none, or one in another order.
  // `file` outlives this object.
  Index(NTFSDriver& driver, BaseFileRecord& file, std::u16string_view name, uint32_t collation,
        Order order);
  // Makes an empty index of names.
  static void Create(NTFSDriver& driver, BaseFileRecord& file);

  IndexCursor First();
  // The first entry whose key is not less.
  IndexCursor Find(std::span<const uint8_t> key);

  // Both within NTFSDriver::Change(). `entry` is a whole one without a child; a key that is present
  // is "already exists".
  void Insert(std::vector<uint8_t> entry);
  void Remove(const IndexCursor& entry);
  // Gives the entry another key of the same length and order.
  void ReplaceKey(const IndexCursor& entry, std::span<const uint8_t> key);

 private:
  friend class IndexCursor;
  using Node = IndexCursor::Node;
  using Path = std::vector<Node>;
  using Bytes = std::vector<uint8_t>;

  static IndexEntry At(const Node& node) { return IndexCursor::At(node); }
  static constexpr uint64_t kRoot = ~uint64_t{0};

  struct Shape {
    uint32_t record_size = 0;
    uint32_t record_vcns = 0;  // how far apart records are numbered
  };

  Node Read(uint64_t vcn);
  Node ReadBelow(const Path& path, uint64_t vcn);
  bool AreSame(IndexEntry a, IndexEntry b) const;
  uint64_t RecordCount();
  IndexCursor Descend(std::span<const uint8_t> key);

  uint64_t OffsetOf(uint64_t vcn) const;
  bool MakeWhole(const Node& node);
  void Store(const Node& node);
  Path StoreLast(Path path);
  void StoreRoot(const Bytes& node);
  std::vector<Node> NewNodes(const std::vector<Bytes>& lists);
  void FreeRecord(uint64_t vcn);
  void FreeLostRecords();
  enum class Leaves { kReadOne, kReadAll };
  std::vector<uint64_t> FindLostRecords(Leaves leaves);
  void Settle();

  void InsertAt(Path path, Bytes entry);
  bool HasRootRoomFor(const Node& root, const Bytes& entry);
  bool ChangesWithBits(uint32_t more);
  Node PushRootDown(Node& root);
  Bytes Split(const Node& node, const Bytes& entry, uint64_t& upper);
  enum class LeafPlace { kFirst, kLast };
  void DescendToLeaf(Path& path, LeafPlace place);
  void RemoveInner(Path path, LeafPlace place);
  void ReplaceInner(Path path, const Bytes& by);
  void ReleaseEmpty(Path path);

  NTFSDriver& driver_;
  BaseFileRecord& file_;
  const std::u16string name_;
  const uint32_t collation_;
  const Order order_;
  Stream& root_;
  Shape shape_;
};

// The order of a folder's entries: their names without regard to case.
Index::Order NameOrder(const NTFSDriver& driver);

}  // namespace ntfs
