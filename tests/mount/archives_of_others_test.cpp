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
  // The empty default is a shell command that does nothing and succeeds, so archives without such
  // a file need no case of their own.
  const char* beside = "";     // a shell command that puts a file beside its three volumes
};

std::ostream& operator<<(std::ostream& out, const Archive& archive) { return out << archive.name; }

constexpr char kFat[] = "truncate -s 1M part && mkfs.fat part";
// -F makes mke2fs work on a plain file, which it creates with the given size.
#define MAKE_EXT(options) "mke2fs -q -F " options " part 8M"

// Numbers matter in some rows: 3000320 bytes are exactly 5860 sectors of 512 bytes, and the large
// NTFS partition is one sector longer than 64 MiB. The name backup4.zar is the one that a set of
// three volumes would give its next volume.
const Archive kArchives[] = {
    // Partitions that no processor takes.
    {"AnotherFileSystem", "head -c 3000320 /dev/urandom >part", "--kind 8"},
    {"Ext4AsMadeToday", MAKE_EXT("-t ext4"), ""},
    {"Ext3WithQuota", MAKE_EXT("-t ext3 -O quota"), "--kind 5"},
    {"Ext3WithItsJournalElsewhere",
     MAKE_EXT("-t ext3") " && printf 'ssv journal_inum 0\nssv journal_dev 0x811\n' |"
                         "debugfs -w -f - part",
     ""},
    {"Ext2WithLargeBlocks", MAKE_EXT("-t ext2 -b 16384"), ""},
    {"Ext2OfAnotherSystem", MAKE_EXT("-t ext2 -o hurd"), ""},
    {"NtfsWithLargeClusters",
     "truncate -s $(((64 << 20) + 512)) part && mkntfs -FQ -p 2048 -H 16 -S 63 -c 131072 part", ""},

    {"SpareEntryOfChunks", kFat, "--spare-entries 1"},
    {"SpareEntriesOfChunks", kFat, "--spare-entries 100"},
    {"ChunksBehindTheFileSystem", "truncate -s 1M part && mkfs.fat part && truncate -s 2M part",
     "--sector-by-sector --keep-zeros"},
    {"TextBehindTheLastVolume", kFat, "", "echo text >archive/backup4.zar"},
    {"ZipBehindTheLastVolume", kFat, "", "zip -q part.zip part && mv part.zip archive/backup4.zar"},
    {"UnfinishedAppend", kFat, "",
     "mkdir -p longer && \"$fixtures/archive.py\" --volumes 5 longer/backup.zar part &&"
     "mv longer/backup4.zar archive"},
};

class EveryArchive : public testing::TestWithParam<Archive> {};

INSTANTIATE_TEST_SUITE_P(OfOthers, EveryArchive, testing::ValuesIn(kArchives),
                         testing::PrintToStringParamName());

TEST_P(EveryArchive, IsPrepared) {
  Backup backup;
  ASSERT_TRUE(backup.Run(GetParam().make_partition)) << backup.output();
  // Once as a single file and once as a set of volumes. The leading space separates the option
  // from those of the archive.
  for (const char* way : {"", " --volumes 3"}) {
    SCOPED_TRACE(way);
    // Files of the round before would otherwise be taken for part of this archive or its mount
    // folder.
    ASSERT_TRUE(backup.Run("rm -f archive/* mount/*"));
    ASSERT_TRUE(backup.Pack(std::string(GetParam().options) + way, "part")) << backup.output();
    ASSERT_TRUE(backup.Run(GetParam().beside)) << backup.output();
    // Taken after the extra file was put there, so that file must survive unchanged as well.
    const auto archive = backup.FilesIn("archive");
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    ASSERT_EQ(backup.Prepare(items), 0u);
    EXPECT_TRUE(backup.FilesIn("archive") == archive);
    prepared_partition::Save(
        prepared_partition::Open(backup.Path("archive"), backup.Path("mount"), "backup.zar"), {},
        items[0].value, backup.Path("read"));
    // If the value is still the partition's number, Save has read the state that was packed, and
    // the side file has yet to be applied. Otherwise the value already names the prepared state.
    if (items[0].value == Backup::kFirstPartition) {
      EXPECT_TRUE(backup.Run("\"$fixtures/mount_file.py\" read mount/backup.zar.2.mount"));
    }
    // Byte for byte the same: preparing must leave such a partition as it was.
    EXPECT_TRUE(backup.Run("cmp read part")) << backup.output();
  }
}

// Nobody could take away the names of files that were left out.
TEST(PartitionThatNoProcessorTakes, IsRefusedWhenItIsDamagedOrLacksFiles) {
  // In the second case the superblock contradicts itself: with blocks of 1024 bytes, the first
  // data block of an ext2 is 1, not 0.
  const Archive archives[] = {
      {"FilesLeftOut", MAKE_EXT("-t ext4"), "--kept '0 1 2'"},
      {"Damaged",
       MAKE_EXT("-t ext2 -b 1024") " && printf 'ssv first_data_block 0' | debugfs -w -f - part",
       ""}};
  for (const Archive& archive : archives) {
    for (const char* way : {"", " --volumes 3"}) {
      SCOPED_TRACE(std::string(archive.name) + way);
      // A new Backup each time, so that no archive or mount file of an earlier case plays a part.
      Backup backup;
      ASSERT_TRUE(backup.Run(archive.make_partition)) << backup.output();
      ASSERT_TRUE(backup.Pack(std::string(archive.options) + way, "part")) << backup.output();
      std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
      EXPECT_EQ(backup.Prepare(items), 31u);
    }
  }
}

}  // namespace
