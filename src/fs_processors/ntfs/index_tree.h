// Lays out sorted index entries as a new tree.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/ntfs/index.h"

namespace resizer {

class IndexTree {
 public:
  static constexpr uint64_t kNoChild = ~uint64_t{0};

  struct Item {
    const uint8_t* entry = nullptr;  // somebody else's
    uint32_t size = 0;               // without a child's number
    uint64_t child = kNoChild;       // position in nodes()
  };

  // A node, or a whole level that has yet to be cut into nodes.
  struct Node {
    std::vector<Item> items;
    uint64_t last_child = kNoChild;  // of the entry at its end

    bool has_children() const { return last_child != kNoChild; }
    uint32_t child_size() const { return has_children() ? 8 : 0; }
    uint64_t SizeOf(const Item& item) const { return item.size + child_size(); }
    uint64_t EndSize() const { return ntfs::index_entry::kKey + child_size(); }
    uint64_t Size() const;  // of all its entries

    // Writes the entries, where there is room for Size() bytes.
    void Write(uint8_t* to, uint32_t record_vcns) const;
  };

  // Bytes that entries may take.
  struct Room {
    uint64_t root = 0;
    uint64_t record = 0;
    uint64_t records = 0;  // their number
  };

  // `items` have no children yet. CorruptIndex: they have no room.
  IndexTree(std::vector<Item> items, const Room& room);

  const Node& root() const { return root_; }
  const std::vector<Node>& nodes() const { return nodes_; }  // the others

 private:
  Node CutIntoNodes(Node level);
  std::vector<size_t> ChooseSeparators(const Node& level) const;

  const Room room_;
  Node root_;
  std::vector<Node> nodes_;
};

}  // namespace resizer
