// Whole calls of the exported function. Archives come from an independent writer, partitions from
// the system's own tools, which also judge what a mounter would see.
#include <gtest/gtest.h>

#include "tests/mount/backup.h"
#include "tests/mount/prepared_partition.h"

namespace {

// A partition, written to the file "part". The folder "tree" holds files for it.
struct Partition {
  const char* name;
  const char* make;
  const char* spoil;  // takes something away that the call brings back; may be empty
  const char* judge;  // succeeds when the partition is sound and holds the files
  // Prints the file records that an archive keeps without the file "noise"; null when it cannot.
  const char* select = nullptr;
};

std::ostream& operator<<(std::ostream& out, const Partition& partition) {
  return out << partition.name;
}

// The first sector of the second allocation table.
constexpr char kSpoilFat[] = R"(
    size=$(od -An -tu2 -j11 -N2 part); reserved=$(od -An -tu2 -j14 -N2 part)
    fat=$(od -An -tu2 -j22 -N2 part); [ $fat -gt 0 ] || fat=$(od -An -tu4 -j36 -N4 part)
    dd if=/dev/urandom of=part bs=$((size)) seek=$((reserved + fat)) count=1 conv=notrunc)";
// fsck.fat -n changes nothing and fails when the two tables differ. The folder "out" must not
// exist yet, or mcopy would put the tree inside it instead of giving it that name.
constexpr char kJudgeFat[] = "fsck.fat -n part && mcopy -s -i part ::/tree out && diff -r tree out";

// Prints 0, then the first cluster of the folder "tree" and of the two files that are kept. FAT
// numbers its data clusters from 2, so cluster 5 becomes record 3.
constexpr char kSelectFat[] = R"(
    echo 0; for name in / /numbers.txt /greeting; do
      mshowfat -i part ::/tree$name | sed 's/.*<\([0-9]*\).*/\1/'
    done | while read cluster; do echo $((cluster - 2)); done)";

// The copy of the boot sector behind the volume.
constexpr char kSpoilNtfs[] = "dd if=/dev/zero of=part bs=512 seek=8192 count=1 conv=notrunc";
// The volume has 8193 sectors, so the copy of the boot sector is the last one, at byte 8192 * 512
// = 4194304. cmp holds it against the first sector, and the files are then read out one by one.
constexpr char kJudgeNtfs[] = R"(
    cmp -n 512 part part 0 $((8192 * 512)) && ntfsfix -n part && ntfsresize -if part && mkdir out &&
    for name in $(ls tree); do ntfscat -f part $name >out/$name; done && diff -r tree out)";
// NTFS sets the first 24 records aside for itself, so they are always kept. ntfsls prints the
// record number first, which awk passes on for the two files.
constexpr char kSelectNtfs[] =
    "seq 0 23; ntfsls -asi part | awk '$2 ~ /numbers|greeting/ { print $1 }'";

// The copy of the superblock in the second group.
constexpr char kSpoilExt[] = "dd if=/dev/zero of=part bs=1k seek=8193 count=1 conv=notrunc";
// With blocks of 1 KiB a group has 8192 blocks and the first begins at block 1, so the second
// begins at 8193. dumpe2fs is told to read the superblock there, as e2fsck may be content with the
// first. mke2fs makes lost+found itself, so it goes before the comparison.
constexpr char kJudgeExt[] = R"(
    e2fsck -fn part && dumpe2fs -o superblock=8193 -o blocksize=1024 part && mkdir out &&
    debugfs -R 'rdump / out' part && rm -r out/lost+found && diff -r tree out)";
// Inodes count from 1 and records from 0, so inode 12 becomes 11. The records 0 to 10 are the
// reserved inodes and lost+found.
constexpr char kSelectExt[] = R"(
    seq 0 10; for name in numbers.txt greeting; do debugfs -R "stat $name" part 2>/dev/null; done |
      awk '/^Inode:/ { print $2 - 1 }')";

// A new row needs a judge that fails once its spoil has run, or SetUp stops. Raw and ReiserFs take
// nothing away and have no select, so they only show that the call does no harm, and they skip the
// last test.
const Partition kPartitions[] = {
    {"Raw", "head -c 1500160 /dev/urandom >part && cp part raw", "", "cmp part raw"},
    {"Fat12", "truncate -s 3M part && mkfs.fat -F12 part && mcopy -s -i part tree ::", kSpoilFat,
     kJudgeFat, kSelectFat},
    {"Fat16", "truncate -s 20M part && mkfs.fat -F16 -s2 part && mcopy -s -i part tree ::",
     kSpoilFat, kJudgeFat, kSelectFat},
    {"Fat16OnLargeSectors",
     "truncate -s 40M part && mkfs.fat -F16 -S4096 -s1 part && mcopy -s -i part tree ::", kSpoilFat,
     kJudgeFat, kSelectFat},
    {"Fat32", "truncate -s 34M part && mkfs.fat -F32 -s1 part && mcopy -s -i part tree ::",
     kSpoilFat, kJudgeFat, kSelectFat},
    {"Ntfs",
     "truncate -s $((8193 * 512)) part && mkntfs -FQ -p 2048 -H 16 -S 63 part &&"
     " for name in $(ls tree); do ntfscp -f part tree/$name $name || exit; done",
     kSpoilNtfs, kJudgeNtfs, kSelectNtfs},
    {"Ext2", "truncate -s 16M part && mke2fs -q -t ext2 -b 1024 -d tree part", kSpoilExt, kJudgeExt,
     kSelectExt},
    {"Ext3", "truncate -s 16M part && mke2fs -q -t ext3 -b 1024 -d tree part", kSpoilExt, kJudgeExt,
     kSelectExt},
    {"Ext4",
     "truncate -s 16M part && mke2fs -q -t ext4 -b 1024 -O ^metadata_csum,^orphan_file,uninit_bg"
     " -d tree part",
     kSpoilExt, kJudgeExt, kSelectExt},
    {"ReiserFs",
     "truncate -s 12M part && mkreiserfs -q -f -b 1024 part &&"
     " python3 -I \"$fixtures/reiserfs.py\" part 100 && cp part filled",
     "",  // the checker notes the time of its visit
     "cmp part filled && cp part judged &&"
     " reiserfsck --check -y -q judged 2>&1 | grep 'No corruptions found'"},
};

class EveryPartition : public testing::TestWithParam<Partition> {
 protected:
  // The order matters: the tree must exist before it is copied into the partition, and the judge
  // must first accept the partition and then reject it spoiled. Only so does a later success prove
  // that the call brought back what was missing.
  void SetUp() override {
    const Partition& partition = GetParam();
    ASSERT_TRUE(
        backup_.Run("mkdir tree; seq 30000 >tree/numbers.txt; echo hi >tree/greeting;"
                    "head -c 300000 /dev/urandom >tree/noise"));
    ASSERT_TRUE(backup_.Run(partition.make)) << backup_.output();
    ASSERT_TRUE(IsSound()) << backup_.output();
    if (partition.spoil[0] == '\0') return;
    ASSERT_TRUE(backup_.Run(partition.spoil)) << backup_.output();
    ASSERT_FALSE(IsSound());
  }

  // Some judges make the folder "out" with mkdir, which would fail on one left by an earlier run.
  bool IsSound() { return backup_.Run(std::string("rm -rf out; ") + GetParam().judge); }

  Backup backup_;
};

INSTANTIATE_TEST_SUITE_P(Prepare, EveryPartition, testing::ValuesIn(kPartitions),
                         testing::PrintToStringParamName());

TEST_P(EveryPartition, IsSoundWithTheSideFileOfAnArchiveOfOneFile) {
  ASSERT_TRUE(backup_.Pack("", "part")) << backup_.output();
  const auto archive = backup_.FilesIn("archive");

  std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
  ASSERT_EQ(backup_.Prepare(items), 0u);

  EXPECT_EQ(items[0].value, Backup::kFirstPartition);
  EXPECT_TRUE(backup_.FilesIn("archive") == archive);
  // Applies the side file to "part", which is still spoiled. The 2 in the name is the item's
  // value, kFirstPartition.
  ASSERT_TRUE(backup_.Run("\"$fixtures/mount_file.py\" part mount/backup.zar.2.mount"))
      << backup_.output();
  EXPECT_TRUE(IsSound()) << backup_.output();
}

TEST_P(EveryPartition, IsSoundInTheNewVolumeOfAnArchiveOfSeveral) {
  ASSERT_TRUE(backup_.Pack("--volumes 3", "part")) << backup_.output();
  const auto archive = backup_.FilesIn("archive");

  std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
  ASSERT_EQ(backup_.Prepare(items), 0u);

  EXPECT_TRUE(backup_.FilesIn("archive") == archive);
  EXPECT_EQ(backup_.FilesIn("mount").size(), 1u);
  // The partition now has a new number, under which the new volume describes it; the old number
  // still leads to the archive's own records.
  EXPECT_GT(items[0].value, Backup::kFirstPartition);
  // Overwrites the spoiled "part" with what the archive and the new volume give together, so the
  // judge sees nothing of the old file.
  prepared_partition::Save(
      prepared_partition::Open(backup_.Path("archive"), backup_.Path("mount"), "backup.zar"), {},
      items[0].value, backup_.Path("part"));
  EXPECT_TRUE(IsSound()) << backup_.output();
}

// The archive has no data of the others.
TEST_P(EveryPartition, ListsOnlyTheFilesThatWereStored) {
  if (!GetParam().select) GTEST_SKIP() << "has no files";
  ASSERT_TRUE(backup_.Run(GetParam().select)) << backup_.output();
  // Must be read before the next command replaces the output. The quotes keep its many lines one
  // argument.
  const std::string kept = "--kept '" + backup_.output() + "' ";
  // Without "noise" in the tree, the judge expects the kept files alone. "original" holds the
  // spoiled partition, since the first round changes "part" and the second must start from the
  // same state.
  ASSERT_TRUE(backup_.Run("rm tree/noise && cp part original"));
  for (const bool container : {true, false}) {
    SCOPED_TRACE(container);
    // Empties both folders, so that the second round cannot pick up files of the first.
    ASSERT_TRUE(backup_.Run("cp original part && rm -f archive/* mount/*"));
    ASSERT_TRUE(backup_.Pack(kept + (container ? "" : "--volumes 3"), "part")) << backup_.output();
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    ASSERT_EQ(backup_.Prepare(items), 0u);
    if (container) {
      ASSERT_TRUE(backup_.Run("\"$fixtures/mount_file.py\" part mount/backup.zar.2.mount"));
    } else {
      prepared_partition::Save(
          prepared_partition::Open(backup_.Path("archive"), backup_.Path("mount"), "backup.zar"),
          {}, items[0].value, backup_.Path("part"));
    }
    // For FAT and ext, diff -r would name "noise" if the partition still listed it.
    EXPECT_TRUE(IsSound()) << backup_.output();
  }
}

}  // namespace
