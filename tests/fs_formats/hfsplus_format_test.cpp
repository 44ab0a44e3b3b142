/*
 * Checks the ordering of HFS+ catalog keys and the handling of fork extents. Names are compared
 * under one parent, so the result depends on the names alone, once with folded case and once by
 * exact code units. The extent test keeps changing a single fork, so each step relies on the ones
 * before it, and finally copies it group by group into a second one.
 */
#include <gtest/gtest.h>

#include "fs_formats/hfsplus/extents.h"
#include "fs_formats/hfsplus/keys.h"

namespace {

using namespace hfsplus;

TEST(HfsPlusNames, ComeInTheOrderOfTheFormat) {
  const auto compare = [](const KeyOrder& order, std::u16string_view a, std::u16string_view b) {
    return order.compare(catalog_key::Make(1, a), catalog_key::Make(1, b));
  };
  // The length is given because a view made from the pointer alone would end at the zero and be
  // empty.
  const std::u16string_view nul(u"\0", 1);
  const struct {
    std::u16string_view a, b;
    std::strong_ordering folded, exact;
  } pairs[] = {
      {u"ReadMe", u"README", std::strong_ordering::equal, std::strong_ordering::greater},
      {u"ab", u"ABC", std::strong_ordering::less, std::strong_ordering::greater},
      {u"a", u"B", std::strong_ordering::less, std::strong_ordering::greater},
      {nul, u"z", std::strong_ordering::greater, std::strong_ordering::less},
      {u"a\ufeff\u200db", u"ab", std::strong_ordering::equal, std::strong_ordering::greater},
      // Only letters that cannot be decomposed have two cases.
      {u"\u00c6", u"\u00e6", std::strong_ordering::equal, std::strong_ordering::less},
      {u"\u00c9", u"\u00e9", std::strong_ordering::less, std::strong_ordering::less},
      {u"\u0391\u0416\u0531\u2160", u"\u03b1\u0436\u0561\u2170", std::strong_ordering::equal,
       std::strong_ordering::less},
      {u"\u01c4\u01c5", u"\u01c6\u01c6", std::strong_ordering::equal, std::strong_ordering::less},
      {u"\u01c3", u"\u01c5", std::strong_ordering::less, std::strong_ordering::less},
  };
  // Folding ignores U+FEFF and U+200D, so that pair is equal; exactly, 0xfeff is greater than b.
  for (const auto& pair : pairs) {
    EXPECT_EQ(compare(catalog_key::kFolded, pair.a, pair.b), pair.folded) << pair.a.size();
    EXPECT_EQ(compare(catalog_key::kExact, pair.a, pair.b), pair.exact) << pair.a.size();
  }
}

TEST(HfsPlusExtents, AreMappedCutAndStoredInGroups) {
  ExtentsDescriptorArray fork;
  fork.Append({100, 10});
  fork.Append({300, 20});
  // Block 12 is the third of the second extent, so 18 of its 20 blocks remain from 302 on.
  EXPECT_EQ(fork.Map(12), (Extent{302, 18}));
  EXPECT_EQ(fork.Map(30), std::nullopt);
  fork.Append({320, 5});
  EXPECT_EQ(fork.extents().size(), 2);
  // The extent at 320 was joined to the one at 300. Cutting 35 blocks to 9 gives back the freed
  // pieces from the end forward and leaves {100, 9}.
  EXPECT_EQ(fork.Truncate(9), (std::vector<Extent>{{300, 25}, {109, 1}}));

  for (uint32_t i = 1; i < 9; ++i) fork.Append({1000 * i, i});
  ASSERT_EQ(fork.GroupCount(), 2);
  // Nine extents need a second group of eight slots; it holds just the last extent, which has 8
  // blocks.
  EXPECT_EQ(fork.GroupStart(1), fork.total() - 8);
  ExtentsDescriptorArray again;
  EXPECT_TRUE(again.AppendGroup(fork.Group(0).data(), 9000));
  EXPECT_TRUE(again.AppendGroup(fork.Group(1).data(), 9000));
  EXPECT_TRUE(std::ranges::equal(again.extents(), fork.extents()));
  // The extent covers 8000 to 8007, so a volume of 8007 blocks is one too small.
  EXPECT_FALSE(again.AppendGroup(fork.Group(1).data(), 8007)) << "leaves the volume";
}

}  // namespace
