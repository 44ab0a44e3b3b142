#include "fs_processors/ntfs/index_tree.h"

#include <algorithm>
#include <cstring>

#include "fs_processors/errors.h"

namespace resizer {

namespace index_entry = ntfs::index_entry;

uint64_t IndexTree::Node::Size() const {
  uint64_t size = EndSize();
  for (const Item& item : items) size += SizeOf(item);
  return size;
}

void IndexTree::Node::Write(uint8_t* to, uint32_t record_vcns) const {
  const auto finish = [&](uint32_t size, uint8_t flags, uint64_t child) {
    const bool has_child = child != kNoChild;
    index_entry::kLength.Set(to, size + (has_child ? 8 : 0));
    index_entry::kFlags.Set(to, flags | (has_child ? index_entry::kHasChild : 0));
    const ntfs::IndexEntry entry(to);
    if (has_child) entry.set_child(child * record_vcns);
    to += entry.length();
  };
  for (const Item& item : items) {
    std::memcpy(to, item.entry, item.size);
    finish(item.size, 0, item.child);
  }
  std::memset(to, 0, index_entry::kKey);
  finish(index_entry::kKey, index_entry::kIsLast, last_child);
}

IndexTree::IndexTree(std::vector<Item> items, const Room& room)
    : room_(room), root_{std::move(items)} {
  while (root_.Size() > room_.root || root_.Size() > room_.record) {
    root_ = CutIntoNodes(std::move(root_));
    if (nodes_.size() > room_.records) throw CorruptIndex(Here());
  }
}

// Answers the level above: the entries between the new nodes.
IndexTree::Node IndexTree::CutIntoNodes(Node level) {
  Node above;
  Node node;
  std::vector<size_t> separators = ChooseSeparators(level);
  auto separator = separators.begin();
  for (size_t i = 0; i < level.items.size(); ++i) {
    Item& item = level.items[i];
    if (separator == separators.end() || i != *separator) {
      node.items.push_back(item);
      continue;
    }
    node.last_child = item.child;
    item.child = nodes_.size();
    above.items.push_back(item);
    nodes_.push_back(std::exchange(node, {}));
    ++separator;
  }
  node.last_child = level.last_child;
  above.last_child = nodes_.size();
  nodes_.push_back(std::move(node));
  return above;
}

// As few nodes as possible and, among those choices, the shortest entries for the level above.
std::vector<size_t> IndexTree::ChooseSeparators(const Node& level) const {
  constexpr uint64_t kOneNode = uint64_t{1} << 32;
  constexpr uint64_t kEmptyNode = uint64_t{1} << 56;  // only where entries are as large as nodes
  constexpr size_t kNone = ~size_t{0};
  const uint64_t capacity = room_.record - level.EndSize();
  const size_t count = level.items.size();
  // Entry n: for the first n items.
  std::vector<uint64_t> cost(count + 1, ~uint64_t{0});
  std::vector<size_t> last_separator(count + 1, kNone);
  for (size_t n = 0; n <= count; ++n) {
    uint64_t size = 0;  // of the items behind the separator
    for (size_t k = n; k > 0 && size <= capacity; --k) {
      const size_t separator = k - 1;
      const uint64_t item = level.SizeOf(level.items[separator]);
      const bool leaves_empty = k == n || separator == 0;
      const uint64_t total = cost[separator] + kOneNode + item + (leaves_empty ? kEmptyNode : 0);
      if (cost[separator] != ~uint64_t{0} && total < cost[n]) {
        cost[n] = total;
        last_separator[n] = separator;
      }
      size += item;
    }
    if (size <= capacity) {  // all of them are one node
      cost[n] = 0;
      last_separator[n] = kNone;
    }
  }
  std::vector<size_t> separators;
  for (size_t n = count; last_separator[n] != kNone; n = last_separator[n]) {
    separators.push_back(last_separator[n]);
  }
  std::ranges::reverse(separators);
  return separators;
}

}  // namespace resizer
