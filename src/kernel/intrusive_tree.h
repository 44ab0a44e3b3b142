// An ordered tree whose nodes are the caller's own records. It never allocates.
//
//   struct Sector : IntrusiveTreeNode<Sector> { uint32_t index; };
//   IntrusiveTree<Sector, &Sector::index> sectors;
//
// `KeyOf` is anything that std::invoke can call with a node: a member, a member function, a
// function. A node stays in place and keeps its key while it is in a tree, and is in one tree at a
// time. The tree is not thread-safe.
//
// Two links a node are all it costs: instead of keeping heights, the tree rebuilds a part of itself
// when an insertion lands too deep (a scapegoat tree, two thirds at most on either side). So its
// depth stays near the logarithm to base 1.5 of its size, an operation takes logarithmic time on
// average, and a single one may touch every node.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <functional>

template <typename Node>
class IntrusiveTreeNode {
  template <typename, auto, typename>
  friend class IntrusiveTree;
  Node* left_ = nullptr;
  Node* right_ = nullptr;
};

template <typename Node, auto KeyOf, typename Compare = std::less<>>
class IntrusiveTree {
 public:
  IntrusiveTree() = default;
  IntrusiveTree(const IntrusiveTree&) = delete;
  IntrusiveTree& operator=(const IntrusiveTree&) = delete;

  size_t size() const { return size_; }
  bool empty() const { return size_ == 0; }

  // The first node with this key, or null.
  template <typename Key>
  Node* Find(const Key& key) const {
    Node* found = nullptr;
    for (Node* node = root_; node;) {
      if (Less(std::invoke(KeyOf, *node), key)) {
        node = node->right_;
      } else {
        found = node;
        node = node->left_;
      }
    }
    return found && !Less(key, std::invoke(KeyOf, *found)) ? found : nullptr;
  }

  // Places the node behind those with the same key.
  void Insert(Node& node) {
    Path path;
    size_t depth = 0;
    path[0] = &root_;
    while (Node* parent = *path[depth]) {
      const bool left = Less(std::invoke(KeyOf, node), std::invoke(KeyOf, *parent));
      path[++depth] = left ? &parent->left_ : &parent->right_;
    }
    node.left_ = node.right_ = nullptr;
    *path[depth] = &node;
    if (++size_ > maximum_size_) maximum_size_ = size_;
    if (size_ < kSmallestSize[depth]) RebuildAbove(path, depth);
  }

  // Takes the first node with this key out and hands it back; null when there is none.
  template <typename Key>
  Node* Erase(const Key& key) {
    Node** found = nullptr;
    for (Node** link = &root_; *link;) {
      if (Less(std::invoke(KeyOf, **link), key)) {
        link = &(*link)->right_;
      } else {
        found = link;
        link = &(*link)->left_;
      }
    }
    return found && !Less(key, std::invoke(KeyOf, **found)) ? Unlink(found) : nullptr;
  }

  // Calls `visit(Node&)` for every node, in order.
  template <typename Visitor>
  void ForEach(Visitor&& visit) const {
    Visit(root_, visit);
  }

  // Empties the tree and hands every node to `dispose(Node&)`, which may free it.
  template <typename Disposer>
  void Clear(Disposer&& dispose) {
    Flatten(&root_);
    Node* node = root_;
    Clear();
    while (node) {
      Node* next = node->left_;
      dispose(*node);
      node = next;
    }
  }
  void Clear() {
    root_ = nullptr;
    size_ = maximum_size_ = 0;
  }

 private:
  // The smallest size that a subtree with a path of this length may have: 1.5 to its power, rounded
  // up. The table ends where 64 bits do, deeper than any memory can make a tree.
  static constexpr size_t kDepthLimit = 110;
  static constexpr std::array<uint64_t, kDepthLimit> kSmallestSize = [] {
    std::array<uint64_t, kDepthLimit> sizes{};
    long double power = 1;
    for (uint64_t& size : sizes) {
      size = static_cast<uint64_t>(power);
      if (static_cast<long double>(size) < power) ++size;
      power *= 1.5L;
    }
    return sizes;
  }();

  // From the root down, the links that lead to a node; each points at what hangs there.
  using Path = std::array<Node**, kDepthLimit>;

  template <typename A, typename B>
  static bool Less(const A& a, const B& b) {
    return Compare()(a, b);
  }

  // The node at the end of `path` is too deep: rebuilds the smallest subtree around it that is out
  // of balance.
  void RebuildAbove(const Path& path, size_t depth) {
    size_t count = 1;
    for (size_t height = 1; height < depth; ++height) {
      const Node* ancestor = *path[depth - height];
      const bool came_from_left = path[depth - height + 1] == &ancestor->left_;
      count += 1 + Count(came_from_left ? ancestor->right_ : ancestor->left_);
      if (count < kSmallestSize[height]) return Rebuild(path[depth - height], count);
    }
    RebuildAll();
  }

  void RebuildAll() {
    Rebuild(&root_, size_);
    maximum_size_ = size_;
  }

  Node* Unlink(Node** link) {
    Node* node = *link;
    if (!node->right_) {
      *link = node->left_;
    } else {
      // The next node in order takes its place.
      Node** next = &node->right_;
      while ((*next)->left_) next = &(*next)->left_;
      Node* successor = *next;
      *next = successor->right_;
      successor->left_ = node->left_;
      successor->right_ = node->right_;
      *link = successor;
    }
    --size_;
    if (size_ > 0 && size_ <= maximum_size_ / 2) RebuildAll();
    return node;
  }

  // The recursions below go as deep as the tree, which is never deep.
  static size_t Count(const Node* node) {
    size_t count = 0;
    for (; node; node = node->right_) count += 1 + Count(node->left_);
    return count;
  }

  template <typename Visitor>
  static void Visit(Node* node, Visitor& visit) {
    for (; node; node = node->right_) {
      Visit(node->left_, visit);
      visit(*node);
    }
  }

  // Makes the subtree a list along the left links, its last node first.
  static void Flatten(Node** link) {
    while (Node* node = *link) {
      if (Node* right = node->right_) {
        node->right_ = right->left_;
        right->left_ = node;
        *link = right;
      } else {
        link = &node->left_;
      }
    }
  }

  // Moves every other node of such a list, `count` times from its start, below the next one.
  static void Fold(Node** link, size_t count) {
    for (; count > 0; --count) {
      Node* node = *link;
      Node* next = node->left_;
      node->left_ = next->right_;
      next->right_ = node;
      *link = next;
      link = &next->left_;
    }
  }

  // Gives a subtree of `count` nodes its flattest shape: every level full but the lowest.
  static void Rebuild(Node** link, size_t count) {
    Flatten(link);
    size_t full = std::bit_floor(count + 1) - 1;
    Fold(link, count - full);
    while (full > 1) {
      full /= 2;
      Fold(link, full);
    }
  }

  Node* root_ = nullptr;
  size_t size_ = 0;
  size_t maximum_size_ = 0;  // since the last rebuild of everything
};
