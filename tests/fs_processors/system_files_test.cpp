/*
 * Checks which names are taken for excluded system files, and where the second argument decides.
 */
#include "fs_processors/system_files.h"

#include <gtest/gtest.h>

TEST(IsExcludedSystemFile, DependsOnTheFolder) {
  using resizer::IsExcludedSystemFile;
  EXPECT_TRUE(IsExcludedSystemFile(u"pagefile.sys", true));
  EXPECT_FALSE(IsExcludedSystemFile(u"pagefile.sys", false));
  EXPECT_TRUE(IsExcludedSystemFile(u"Win386.swp", true));
  EXPECT_TRUE(IsExcludedSystemFile(u"Win386.swp", false));
  EXPECT_FALSE(IsExcludedSystemFile(u"pagefile.sys.old", true));
  // A dotless i is another letter and must not be folded into a plain one.
  EXPECT_FALSE(IsExcludedSystemFile(u"pagef\u0131le.sys", true));
  EXPECT_FALSE(IsExcludedSystemFile(u"", true));
}
