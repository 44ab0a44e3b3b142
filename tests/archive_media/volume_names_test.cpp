#include "archive_media/volume_names.h"

#include <gtest/gtest.h>

#include "tests/fixtures/memory_dir.h"

namespace backupmedia {
namespace {

TEST(ArchiveNameGenerator, PutsNumbersBeforeTheExtension) {
  struct Case {
    std::u16string_view name;
    uint32_t number;
    std::u16string_view expected;
  };
  for (const Case& c : {
           Case{u"D:\\b\\arc.ext", 0, u"D:\\b\\arc.ext"},
           Case{u"D:\\b\\arc.ext", 12, u"D:\\b\\arc12.ext"},
           Case{u"arc.ext", ArchiveNameGenerator::kReservedData, u"arc$1.ext"},
           Case{u"arc.ext", ArchiveNameGenerator::kReservedDataTemporary, u"arc$2.ext"},
           Case{u"dir.v\\arc", 2, u"dir.v\\arc2"},
           Case{u".ext", 2, u"2.ext"},
           Case{u"a.b.ext", 3, u"a.b3.ext"},
           // What Linux allows at a name's end and Windows drops.
           Case{u"arc\uf02e", 0, u"arc\uf02e"},
           Case{u"arc\uf02e", 2, u"arc2\uf02e"},
           Case{u"a.b\uf020", 2, u"a2.b\uf020"},
           Case{u"arc\uf020", 2, u"arc 2"},
           Case{u"arc.", 2, u"arc2."},
       }) {
    EXPECT_EQ(ArchiveNameGenerator(c.name).GenerateName(c.number), c.expected);
  }
}

TEST(ArchiveNameGenerator, StripsOnlyItsOwnNumber) {
  ArchiveNameGenerator names(u"arc3.ext");
  EXPECT_FALSE(names.StripSuffix(4, nullptr));
  EXPECT_EQ(names.GenerateName(0), u"arc3.ext");
  EXPECT_TRUE(names.StripSuffix(3, nullptr));
  EXPECT_EQ(names.GenerateName(0), u"arc.ext");
  EXPECT_EQ(names.GenerateName(4), u"arc4.ext");

  names.SetName(u"arc 2");
  EXPECT_TRUE(names.StripSuffix(2, nullptr));
  EXPECT_EQ(names.GenerateName(0), u"arc\uf020");

  // A file that is named by the number alone keeps it.
  fixtures::MemoryDir folder;
  EXPECT_FALSE(ArchiveNameGenerator(u"3.ext").StripSuffix(3, nullptr));
  EXPECT_FALSE(ArchiveNameGenerator(u"D:\\b\\3.ext").StripSuffix(3, &folder));
}

}  // namespace
}  // namespace backupmedia
