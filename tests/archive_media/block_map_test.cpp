#include "archive_media/container/block_map.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "archive_media/container/extent_list.h"
#include "kernel/errors/error.h"

namespace backupmedia {
namespace {

using Bytes = std::vector<uint8_t>;
using Extents = std::vector<BlockExtent>;

constexpr uint32_t kBlockSize = 512;
constexpr uint32_t kRegionSize = 64;

// Hands out every block once and never lets one be written twice.
class PageStore : public BlockMap::Source, public BlockMap::Store {
 public:
  void ReadBlock(uint64_t block, std::span<uint8_t> page) override {
    std::ranges::copy(pages.at(block), page.begin());
  }
  void WriteBlock(uint64_t block, std::span<const uint8_t> page) override {
    ASSERT_TRUE(used.contains(block));
    ASSERT_TRUE(pages.emplace(block, Bytes(page.begin(), page.end())).second);
  }
  uint64_t AllocateBlock() override {
    used.insert(next);
    return next++;
  }
  void ReleaseBlock(uint64_t block) override { ASSERT_EQ(used.erase(block), 1u); }

  std::map<uint64_t, Bytes> pages;
  std::set<uint64_t> used;
  uint64_t next = 1'000'000;
};

Bytes Stored(BlockMap& map, PageStore& store) {
  map.Flush(store);
  Bytes region(kRegionSize);
  map.StoreRoot(region);
  return region;
}

using Model = std::map<uint64_t, uint64_t>;

// Reads the whole map in runs and compares it with `model`.
void ExpectHolds(BlockMap& map, const Model& model, uint64_t end) {
  for (uint64_t block = 0; block < end;) {
    const BlockMap::Run run = map.Lookup(block, end - block);
    ASSERT_GT(run.count, 0u);
    for (uint64_t i = 0; i < run.count; ++i) {
      const auto found = model.find(block + i);
      const uint64_t expected = found == model.end() ? 0 : found->second;
      ASSERT_EQ(run.physical == 0 ? 0 : run.physical + i, expected) << "block " << block + i;
    }
    block += run.count;
  }
}

TEST(EnterExtent, CutsAndMerges) {
  Extents extents;
  const auto enter = [&](BlockExtent added) { return EnterExtent(extents, added); };
  EXPECT_FALSE(enter({5, 0, 3}));
  EXPECT_TRUE(enter({10, 500, 4}));
  EXPECT_TRUE(enter({14, 504, 2}));
  EXPECT_EQ(extents, (Extents{{10, 500, 6}}));
  EXPECT_TRUE(enter({12, 0, 1}));
  EXPECT_EQ(extents, (Extents{{10, 500, 2}, {13, 503, 3}}));
  EXPECT_TRUE(enter({12, 700, 1}));
  EXPECT_EQ(extents, (Extents{{10, 500, 2}, {12, 700, 1}, {13, 503, 3}}));
  EXPECT_TRUE(enter({12, 502, 1}));
  EXPECT_EQ(extents, (Extents{{10, 500, 6}}));
  EXPECT_TRUE(enter({8, 900, 4}));
  EXPECT_EQ(extents, (Extents{{8, 900, 4}, {12, 502, 4}}));
  EXPECT_TRUE(enter({0, 0, 100}));
  EXPECT_TRUE(extents.empty());
}

TEST(BlockMap, TellsHowFarARunGoes) {
  PageStore store;
  BlockMap map(store, kBlockSize, Bytes(kRegionSize));
  map.MapRange(10, 500, 6);
  const BlockMap::Run mapped = map.Lookup(11, 100);
  EXPECT_EQ(mapped.physical, 501u);
  EXPECT_EQ(mapped.count, 5u);
  const BlockMap::Run hole = map.Lookup(9, 100);
  EXPECT_EQ(hole.physical, 0u);
  EXPECT_EQ(hole.count, 1u);
}

// Grows a tree of several levels and takes it down again. Each stored root must lead to the state
// of its time for good.
TEST(BlockMap, KeepsEveryStoredState) {
  constexpr uint64_t kEnd = 20'000;
  std::mt19937 random(2);
  PageStore store;
  Model model;
  std::vector<std::pair<Bytes, Model>> states;
  BlockMap map(store, kBlockSize, Bytes(kRegionSize));

  int highest_level = 0;
  uint64_t places = 0;
  for (int round = 0; round < 24; ++round) {
    const bool growing = round < 12;
    for (int i = 0; i < 700; ++i) {
      const uint64_t first = random() % kEnd;
      const uint64_t count = std::min<uint64_t>(1 + random() % (growing ? 8 : 64), kEnd - first);
      const uint64_t place = growing ? 2'000'000 + 64 * places++ : 0;  // never used before
      map.MapRange(first, place, count);
      for (uint64_t k = 0; k < count; ++k) {
        if (place == 0) {
          model.erase(first + k);
        } else {
          model[first + k] = place + k;
        }
      }
    }
    states.emplace_back(Stored(map, store), model);
    highest_level = std::max<int>(highest_level, states.back().first[0]);
    ASSERT_NO_FATAL_FAILURE(ExpectHolds(map, model, kEnd));
  }
  EXPECT_GE(highest_level, 2);
  for (const auto& [root, expected] : states) {
    BlockMap loaded(store, kBlockSize, root);
    ASSERT_NO_FATAL_FAILURE(ExpectHolds(loaded, expected, kEnd));
  }

  // Changes go on in a map that was loaded; an empty one needs no pages.
  BlockMap loaded(store, kBlockSize, states.back().first);
  loaded.MapRange(0, 0, kEnd);
  EXPECT_EQ(Stored(loaded, store), Bytes(kRegionSize));
  EXPECT_TRUE(store.used.empty());
}

TEST(BlockMap, RefusesRootsAndPagesThatLeadNowhere) {
  PageStore store;
  EXPECT_THROW(BlockMap(store, kBlockSize, Bytes(31)), Common::Error);

  // A page that is its own first child, 255 levels down, and takes 12 MB each time it is read.
  constexpr uint32_t kLargeBlock = 65536;
  Extents large;
  for (uint64_t i = 0; i < 500'000; ++i) large.push_back({i, 7 + i, 1});
  store.pages[7].resize(kLargeBlock);
  EncodePage(large, store.pages[7]);
  Bytes region(kRegionSize);
  region[0] = 255;
  EncodePage(std::span(large).first(1), std::span(region).subspan(1));
  BlockMap circular(store, kLargeBlock, region);
  EXPECT_THROW(circular.Lookup(0, 1), Common::Error);

  // Nothing covers the blocks before the first child.
  const Extents late{{5, 7, 1}};
  region[0] = 1;
  EncodePage(late, std::span(region).subspan(1));
  BlockMap gap(store, kBlockSize, region);
  EXPECT_THROW(gap.Lookup(0, 1), Common::Error);
}

}  // namespace
}  // namespace backupmedia
