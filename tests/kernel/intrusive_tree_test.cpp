/*
 * Runs an intrusive tree beside std::multiset through a long random mix of inserts and erases,
 * comparing size, contents and search depth, then checks the order of equal keys and what Clear
 * hands over. The tree links records that the tests own, so a record must stay at its address
 * while it is in the tree. Depth is measured through one global counter in the comparator, which
 * is set to zero before a look-up and read right after it.
 */
#include "kernel/intrusive_tree.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <set>
#include <vector>

namespace {

size_t comparisons = 0;
struct CountingLess {
  bool operator()(uint32_t a, uint32_t b) const {
    ++comparisons;
    return a < b;
  }
};

struct Record : IntrusiveTreeNode<Record> {
  uint32_t key = 0;
  uint32_t serial = 0;
};
using Tree = IntrusiveTree<Record, &Record::key, CountingLess>;
// On a 64-bit target this is the room of two pointers; any further field in the node base stops
// the build.
static_assert(sizeof(IntrusiveTreeNode<Record>) == 16);

std::vector<uint32_t> Keys(const Tree& tree) {
  std::vector<uint32_t> keys;
  tree.ForEach([&](const Record& record) { keys.push_back(record.key); });
  return keys;
}

// A look-up compares once a level and once at its end, so this is the longest way down plus two.
size_t DeepestSearch(const Tree& tree) {
  size_t deepest = 0;
  for (const uint32_t key : Keys(tree)) {
    comparisons = 0;
    EXPECT_NE(tree.Find(key), nullptr);
    deepest = std::max(deepest, comparisons);
  }
  return deepest;
}

TEST(IntrusiveTree, BehavesLikeAMultisetAndStaysShallow) {
  std::mt19937 random(1);
  // At most one record is used per step, so the vector never has to grow, which would move records
  // that the tree still links to.
  std::vector<Record> records(100'000);
  Tree tree;
  std::multiset<uint32_t> expected;
  size_t used = 0;
  size_t largest = 0;
  for (size_t step = 0; step < records.size(); ++step) {
    const bool growing = step / 20'000 % 2 == 0;
    const uint32_t key = random() % 20'000;
    if (random() % 8 < (growing ? 7 : 1)) {
      records[used].key = step % 3 == 0 ? step : key;  // ascending ones are the worst case
      expected.insert(records[used].key);
      tree.Insert(records[used++]);
    } else if (step % 2 == 0) {
      Record* erased = tree.Erase(key);
      const auto found = expected.find(key);
      ASSERT_EQ(erased != nullptr, found != expected.end());
      if (erased) expected.erase(found);
    } else if (!expected.empty()) {
      ASSERT_EQ(tree.Erase(*expected.begin())->key, *expected.begin());
      expected.erase(expected.begin());
    }
    ASSERT_EQ(tree.size(), expected.size());
    largest = std::max(largest, tree.size());
    if (step % 10'000 == 9'999) {
      EXPECT_EQ(Keys(tree), std::vector(expected.begin(), expected.end()));
      // The bound takes the largest size so far, since erasing need not make the tree shallower at
      // once. With 10,000 as the largest, ln 10000 / ln 1.5 is about 22.7, so up to 25 comparisons
      // pass.
      EXPECT_LE(DeepestSearch(tree), std::log(largest) / std::log(1.5) + 1 + 2);
    }
  }
}

TEST(IntrusiveTree, KeepsEqualKeysInOrderOfInsertion) {
  std::vector<Record> records(1000);
  Tree tree;
  for (uint32_t i = 0; i < records.size(); ++i) {
    records[i].key = i % 3;
    records[i].serial = i;
    tree.Insert(records[i]);
  }
  EXPECT_EQ(tree.Find(1u)->serial, 1u);
  EXPECT_EQ(tree.Erase(1u)->serial, 1u);
  EXPECT_EQ(tree.Find(1u)->serial, 4u);
  EXPECT_EQ(tree.Find(3u), nullptr);

  Record another;
  another.key = 3;
  tree.Insert(another);
  EXPECT_EQ(tree.Find(3u), &another);

  uint32_t last_key = 0, last_serial = 0;
  tree.Erase(3u);
  tree.ForEach([&](const Record& record) {
    EXPECT_GE(std::pair(record.key, record.serial), std::pair(last_key, last_serial));
    last_key = record.key;
    last_serial = record.serial;
  });
}

TEST(IntrusiveTree, ClearingHandsEveryNodeOverForGood) {
  Tree tree;
  for (uint32_t key = 0; key < 1000; ++key) {
    auto* record = new Record;
    // 7919 shares no factor with 1000, so the keys are 0 to 999 once each in a scattered order: 0,
    // 919, 838 and so on.
    record->key = key * 7919 % 1000;
    tree.Insert(*record);
  }
  size_t disposed = 0;
  // The callback frees the record, so Clear must have read a node's links before it hands the node
  // over.
  tree.Clear([&](Record& record) {
    ++disposed;
    delete &record;
  });
  EXPECT_EQ(disposed, 1000u);
  EXPECT_TRUE(tree.empty());
  EXPECT_EQ(tree.Erase(0u), nullptr);
}

}  // namespace
