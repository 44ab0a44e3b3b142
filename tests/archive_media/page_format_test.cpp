#include "archive_media/container/page_format.h"

#include <gtest/gtest.h>

#include <random>

#include "kernel/errors/error.h"
#include "tests/fixtures/hex.h"

namespace backupmedia {
namespace {

using fixtures::FromHex;

using Bytes = std::vector<uint8_t>;
using Extents = std::vector<BlockExtent>;

template <typename Steps>
uint32_t ThrownCode(Steps steps) {
  try {
    steps();
  } catch (const Common::Error& error) {
    return error.Code();
  }
  return 0;
}

TEST(PageFormat, HasTheseBytes) {
  struct Case {
    Extents extents;
    Bytes bytes;
  };
  for (const Case& c : {
           Case{{{1, 100, 4}, {7, 90, 2}}, FromHex("87 b0 10 02 e4 bd 01")},
           Case{{{3, 200, 1}, {10, 210, 5}}, FromHex("c8 80 18 06 90 61 25 00")},
           Case{{}, Bytes(8)},
       }) {
    Bytes page(c.bytes.size(), 0xff);
    EncodePage(c.extents, page);
    EXPECT_EQ(page, c.bytes);
    EXPECT_EQ(DecodePage(c.bytes), c.extents);
  }
}

// Sorted extents with small and large distances, some of them backward.
Extents RandomExtents(std::mt19937& random, size_t count) {
  Extents extents;
  const uint64_t spread = uint64_t{1} << (random() % 40);
  uint64_t next = random() % spread;
  for (size_t i = 0; i < count; ++i) {
    const uint64_t first = next + random() % spread;
    const uint64_t length = 1 + random() % 100;
    const uint64_t place = i % 3 == 0 ? 2 * count - i : 2 * count + i;
    extents.push_back({first, 1 + place * 100, length});
    next = first + length;
  }
  return extents;
}

TEST(PageFormat, KeepsEveryExtentAndSplitsWhatDoesNotFit) {
  std::mt19937 random(1);
  for (int round = 0; round < 300; ++round) {
    const Extents extents = RandomExtents(random, 1 + random() % 400);
    const uint64_t pieces = PiecesNeeded(extents, 512);
    for (uint64_t i = 0; i < pieces; ++i) {
      const auto from = extents.begin() + extents.size() * i / pieces;
      const auto to = extents.begin() + extents.size() * (i + 1) / pieces;
      Bytes page(512);
      ASSERT_NO_THROW(EncodePage({from, to}, page));
      ASSERT_EQ(DecodePage(page), Extents(from, to));
    }
    if (pieces > 1) {
      Bytes page(512);
      EXPECT_EQ(ThrownCode([&] { EncodePage(extents, page); }), file_errors::kInvalidUsage.code);
    }
  }
}

TEST(PageFormat, RefusesImpossibleNumbers) {
  // Widths of 63 bits for everything, and all numbers as large as they go: sums would wrap.
  Bytes all_ones(64, 0xff);
  EXPECT_EQ(ThrownCode([&] { DecodePage(all_ones); }), file_errors::kFileCorrupted.code);
  // A page that maps blocks to block 0: widths 4, 0, 0, 0, 0, then first = 5 and physical = 0.
  EXPECT_EQ(ThrownCode([&] { DecodePage(FromHex("04 00 00 0a 00 00")); }),
            file_errors::kFileCorrupted.code);
}

}  // namespace
}  // namespace backupmedia
