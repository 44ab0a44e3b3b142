/*
 * Turns stored numbers into error statuses: 0 gives no error, a known number n gives 0x70000 + n,
 * and others fall back to 0x70001.
 */
#include "fs_processors/errors.h"

#include <gtest/gtest.h>

#include <set>

// Archives hold these numbers.
TEST(MakeResizerStatus, NumbersAreCodes) {
  EXPECT_FALSE(resizer::MakeResizerStatus(0));
  const std::set<uint32_t> unknown = {1, 12, 13, 36, 40};
  for (uint32_t number = 1; number <= 45; ++number) {
    EXPECT_EQ(resizer::MakeResizerStatus(number).Code(),
              unknown.contains(number) ? 0x70001 : 0x70000 + number);
  }
  EXPECT_EQ(resizer::MakeResizerStatus(46).Code(), 0x70001u);
}
