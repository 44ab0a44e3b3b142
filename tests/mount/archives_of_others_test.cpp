// Sound archives that this library's own writers would not make: older versions and other programs
// did, and ordinary computers have such partitions. None of them may be refused.
#include <gtest/gtest.h>

#include "tests/mount/backup.h"
#include "tests/mount/prepared_partition.h"

namespace {

struct Archive {
  const char* name;
  const char* make_partition;  // a shell command that makes the file "part"
  const char* options;         // of archive.py
};

std::ostream& operator<<(std::ostream& out, const Archive& archive) { return out << archive.name; }

constexpr char kFat[] = "truncate -s 1M part && mkfs.fat part";

const Archive kArchives[] = {
    {"SpareEntryOfChunks", kFat, "--spare-entries 1"},
    {"SpareEntriesOfChunks", kFat, "--spare-entries 100"},
    {"ChunksBehindTheFileSystem", "truncate -s 1M part && mkfs.fat part && truncate -s 2M part",
     "--sector-by-sector --keep-zeros"},
};

class EveryArchive : public testing::TestWithParam<Archive> {};

INSTANTIATE_TEST_SUITE_P(OfOthers, EveryArchive, testing::ValuesIn(kArchives),
                         testing::PrintToStringParamName());

TEST_P(EveryArchive, IsPrepared) {
  Backup backup;
  ASSERT_TRUE(backup.Run(GetParam().make_partition)) << backup.output();
  for (const char* way : {"", " --volumes 3"}) {
    SCOPED_TRACE(way);
    ASSERT_TRUE(backup.Run("rm -f archive/* mount/*"));
    ASSERT_TRUE(backup.Pack(std::string(GetParam().options) + way, "part")) << backup.output();
    const auto archive = backup.FilesIn("archive");
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    ASSERT_EQ(backup.Prepare(items), 0u);
    EXPECT_TRUE(backup.FilesIn("archive") == archive);
    prepared_partition::Save(
        prepared_partition::Open(backup.Path("archive"), backup.Path("mount"), "backup.zar"), {},
        items[0].value, backup.Path("read"));
    EXPECT_TRUE(backup.Run("cmp read part")) << backup.output();
  }
}

}  // namespace
