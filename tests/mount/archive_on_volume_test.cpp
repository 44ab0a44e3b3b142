// Whole calls of the exported function for an archive inside a file system that nobody has mounted.
#include <gtest/gtest.h>

#include "tests/mount/backup.h"
#include "tests/mount/prepared_partition.h"

namespace {

// A file system, in the file "volume". The folder "files" holds what lies on it from the start: the
// archive, in the folder "backups", and files of the user.
struct FileSystem {
  const char* name;
  const char* make;
  const char* check;    // succeeds when the volume is sound
  const char* extract;  // copies all files to the folder "out"
};

// The test names are made from this output, so a name may hold only letters, digits and
// underscores and must be unique in its table.
std::ostream& operator<<(std::ostream& out, const FileSystem& system) { return out << system.name; }

// With -n the tool repairs nothing, so a fault shows as a failure instead of being mended on the
// way. e2fsck gets the same option below, and -f so that it looks even at a volume marked clean.
constexpr char kCheckFat[] = "fsck.fat -n volume";
constexpr char kExtractFat[] = "mcopy -s -i volume '::/*' out";
constexpr char kCheckExt[] = "e2fsck -fn volume";
// mke2fs makes lost+found by itself. It is removed because the folder "files" has none and the
// comparison of the two would report it.
constexpr char kExtractExt[] = "debugfs -R 'rdump / out' volume && rm -r out/lost+found";

// The archive's first block stands only in the journal, which nobody has replayed.
#define MAKE_UNCLEAN_EXT4(features, journal)                               \
  "truncate -s 24M volume && mke2fs -q -t ext4 -b 1024 -O " features       \
  " -d files volume &&"                                                    \
  "block=$(debugfs -R 'bmap /backups/backup.zar 0' volume 2>/dev/null) &&" \
  "dd if=volume of=saved bs=1024 skip=$block count=1 &&"                   \
  "printf 'jo " journal                                                    \
  "\\njw -b %s saved\\njc\\n' $block | debugfs -w -f - volume &&"          \
  "dd if=/dev/zero of=volume bs=1024 seek=$block count=1 conv=notrunc"

// The cluster size has to be a string literal, as it is joined to its neighbours. -F makes mkntfs
// accept a plain file, and the geometry is given because a file has none to ask for.
#define MAKE_NTFS(cluster_size)                                                        \
  "truncate -s 16M volume && mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " cluster_size \
  " volume &&"                                                                         \
  "python3 \"$fixtures/ntfs_files.py\" store volume files"
constexpr char kCheckNtfs[] = "ntfsresize --info --force volume && ntfsfix -n volume";
constexpr char kExtractNtfs[] = "python3 \"$fixtures/ntfs_files.py\" extract volume out";

// The number of clusters decides which FAT it is, so sizes and cluster sizes belong together. 12
// MiB in clusters of 2 KiB are 6144, above the 4084 where FAT12 ends; 40 MiB in clusters of 512
// bytes are 81920, above the 65524 where FAT16 ends.
const FileSystem kFileSystems[] = {
    {"Fat16", "truncate -s 12M volume && mkfs.fat -F16 -s4 volume && mcopy -s -i volume files/* ::",
     kCheckFat, kExtractFat},
    {"Fat32", "truncate -s 40M volume && mkfs.fat -F32 -s1 volume && mcopy -s -i volume files/* ::",
     kCheckFat, kExtractFat},
    {"FatOfLargeSectors",
     "truncate -s 24M volume && mkfs.fat -F16 -S4096 -s1 volume && mcopy -s -i volume files/* ::",
     kCheckFat, kExtractFat},
    {"Ntfs512", MAKE_NTFS("512"), kCheckNtfs, kExtractNtfs},
    {"Ntfs4096", MAKE_NTFS("4096"), kCheckNtfs, kExtractNtfs},
    {"Ntfs65536", MAKE_NTFS("65536"), kCheckNtfs, kExtractNtfs},
    {"Ext2", "mke2fs -t ext2 -b 1024 -d files volume 12M", kCheckExt, kExtractExt},
    {"Ext3", "mke2fs -t ext3 -b 1024 -d files volume 12M", kCheckExt, kExtractExt},
    {"Ext4", "mke2fs -t ext4 -b 4096 -O ^metadata_csum -d files volume 24M", kCheckExt,
     kExtractExt},
    {"Ext4Unclean", MAKE_UNCLEAN_EXT4("^metadata_csum", ""), kCheckExt, kExtractExt},
    {"HfsPlus",
     "truncate -s 20M volume && \"$fixtures/hfsplus.py\" format volume --node 8192 --files files",
     "\"$fixtures/hfsplus.py\" check volume", "tsk_recover -a -f hfs volume out && rm out/\\$*"},
};

class ArchiveOnVolume : public testing::TestWithParam<FileSystem> {
 protected:
  ArchiveOnVolume() {
    // An ASSERT would have to return from the constructor, which C++ does not allow it to do with
    // a value-less return of its own kind here, so this is an EXPECT.
    EXPECT_TRUE(
        backup_.Run("truncate -s 3M part && mkfs.fat part && seq 30000 >numbers &&"
                    "mcopy -i part numbers ::"));
  }

  // Puts the archive on the volume; the host then finds it nowhere else.
  void Store(const std::string& options) {
    ASSERT_TRUE(backup_.Pack(options, "part")) << backup_.output();
    ASSERT_TRUE(
        backup_.Run("mkdir -p files/holiday && seq 9999 >files/holiday/sea.txt &&"
                    "cp numbers files/ && mv archive files/backups"));
    ASSERT_TRUE(backup_.Run(GetParam().make)) << backup_.output();
    // Taken before the first preparation; IsUnchanged compares the whole volume with this sum.
    ASSERT_TRUE(backup_.Run("sha256sum volume >before"));
    backup_.volume = backup_.Path("volume");
    for (std::string& name : backup_.archive_names) {
      // Keeps what follows the last slash: a host path ending in "/backup.zar" becomes
      // "/backups/backup.zar".
      name = "/backups/" + name.substr(name.rfind('/') + 1);
    }
  }

  bool IsUnchanged() { return backup_.Run("sha256sum -c before"); }
  bool IsSound() {
    // Judges the partition by its FAT and by the one file that the constructor put there. -n lets
    // mcopy replace an older "seen" without asking.
    return backup_.Run("fsck.fat -n part && mcopy -n -i part ::/numbers seen && cmp numbers seen");
  }

  Backup backup_;
};

INSTANTIATE_TEST_SUITE_P(Prepare, ArchiveOnVolume, testing::ValuesIn(kFileSystems),
                         testing::PrintToStringParamName());

TEST_P(ArchiveOnVolume, OfOneFileGetsItsSideFileInTheMountFolder) {
  Store("");
  // The value goes in as the number of the partition, and Prepare may replace it with the item
  // that holds the prepared state. The flag 1 asks for new files in the mount folder, 0 for new
  // files beside the archive.
  std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
  ASSERT_EQ(backup_.Prepare(items), 0u);
  EXPECT_TRUE(IsUnchanged());
  ASSERT_TRUE(backup_.Run("\"$fixtures/mount_file.py\" part mount/backup.zar.2.mount"));
  EXPECT_TRUE(IsSound()) << backup_.output();
}

TEST_P(ArchiveOnVolume, OfSeveralVolumesGrowsIntoTheMountFolder) {
  Store("--volumes 3");
  std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
  ASSERT_EQ(backup_.Prepare(items), 0u);
  EXPECT_TRUE(IsUnchanged());
  EXPECT_EQ(backup_.FilesIn("mount").size(), 1u);
  // The volume is unchanged, so the host's copy in "files" can stand in for the three old volumes,
  // and the mount folder adds the new one. Saving over "part" makes IsSound look at the prepared
  // state, not at the partition that was packed.
  prepared_partition::Save(
      prepared_partition::Open(backup_.Path("files/backups"), backup_.Path("mount"), "backup.zar"),
      {}, items[0].value, backup_.Path("part"));
  EXPECT_TRUE(IsSound()) << backup_.output();
}

TEST_P(ArchiveOnVolume, GrowsOnTheVolumeWhenAFlagIsClear) {
  Store("--volumes 3");
  std::vector<MountItem> items = {{Backup::kFirstPartition, 0}};
  ASSERT_EQ(backup_.Prepare(items), 0u);
  EXPECT_TRUE(backup_.FilesIn("mount").empty());
  // The check comes before the files are copied out, so that it sees the volume just as Prepare
  // left it.
  ASSERT_TRUE(backup_.Run(GetParam().check)) << backup_.output();

  ASSERT_TRUE(backup_.Run(std::string("mkdir out && ") + GetParam().extract)) << backup_.output();
  // The three volumes of the archive and the one that Prepare added.
  EXPECT_EQ(backup_.FilesIn("out/backups").size(), 4u);
  prepared_partition::Save(
      prepared_partition::Open(backup_.Path("out/backups"), backup_.Path("mount"), "backup.zar"),
      {}, items[0].value, backup_.Path("part"));
  EXPECT_TRUE(IsSound()) << backup_.output();
  // Nothing but the new volume differs.
  EXPECT_FALSE(backup_.Run("diff -r files out"));
  // grep drops the line about the new volume and counts the others. A user's file that was
  // changed, lost or added would make the count more than 0.
  EXPECT_TRUE(backup_.Run("[ $(diff -r files out | grep -vc '^Only in out/backups: ') = 0 ]"))
      << backup_.output();
}

// On Windows volumes in any letter case, on others with any character.
TEST_P(ArchiveOnVolume, OfSeveralVolumesHasTheNamesOfItsFileSystem) {
  const std::string system = GetParam().name;
  const bool is_windows = system.starts_with("Fat") || system.starts_with("Ntfs");
  const std::string name = is_windows ? "SET.ZAR" : "at 12:30 *?.";
  ASSERT_TRUE(backup_.Run("mkdir other && \"$fixtures/archive.py\" --volumes 3 '" +
                          (is_windows ? "other/set.zar" : "other/" + name) + "' part"));
  // The folder takes the place of the empty one, and Store then packs its usual archive into it
  // too. The set thus lies beside a stranger.
  ASSERT_TRUE(backup_.Run("rmdir archive && mv other archive"));
  Store("");
  // This has to follow Store, which sets the names to those of its own archive.
  backup_.archive_names = {(is_windows ? "/BACKUPS/" : "/backups/") + name};
  // A second preparation adds a file and keeps the first one, so the mount folder holds as many as
  // there were calls.
  for (const size_t volumes : {1, 2}) {
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    ASSERT_EQ(backup_.Prepare(items), 0u);
    EXPECT_EQ(backup_.FilesIn("mount").size(), volumes);
  }
  EXPECT_TRUE(IsUnchanged());
  // The clear flag makes Prepare write to the volume, so this comes after the check that nothing
  // changed there.
  std::vector<MountItem> items = {{Backup::kFirstPartition, 0}};
  EXPECT_EQ(backup_.Prepare(items), 0u);
}

TEST_P(ArchiveOnVolume, IsToldApartFromWhatIsMissing) {
  Store("");
  std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
  // The folder exists and the file does not, which gives 2; with the folder missing as well, the
  // answer below is 3.
  backup_.archive_names = {"backups/other.zar"};
  EXPECT_EQ(backup_.Prepare(items), 2u);
  backup_.archive_names = {"other/backup.zar"};
  EXPECT_EQ(backup_.Prepare(items), 3u);
  // This destroys the volume, so the look-ups that need its file system come first.
  ASSERT_TRUE(backup_.Run("head -c 1M /dev/zero >volume"));
  EXPECT_EQ(backup_.Prepare(items), 31u) << "no file system is known there";
  backup_.volume += ".missing";
  EXPECT_EQ(backup_.Prepare(items), 20u);
}

// With checksums that the library does not keep.
const FileSystem kReadOnlyExt4[] = {
    {"Ext4WithChecksums", "mke2fs -t ext4 -O metadata_csum -d files volume 12M", kCheckExt,
     kExtractExt},
    {"UncleanExt4WithChecksums",
     MAKE_UNCLEAN_EXT4("metadata_csum,metadata_csum_seed,orphan_file", "-c -v 3"), kCheckExt,
     kExtractExt},
};

// A class of its own keeps the tests of ArchiveOnVolume, some of which write to the volume, from
// running with these file systems.
class ArchiveOnReadOnlyVolume : public ArchiveOnVolume {};

INSTANTIATE_TEST_SUITE_P(Prepare, ArchiveOnReadOnlyVolume, testing::ValuesIn(kReadOnlyExt4),
                         testing::PrintToStringParamName());

TEST_P(ArchiveOnReadOnlyVolume, IsPreparedInTheMountFolderOnly) {
  Store("--volumes 3");
  std::vector<MountItem> items = {{Backup::kFirstPartition, 0}};
  EXPECT_EQ(backup_.Prepare(items), 31u);
  items = {{Backup::kFirstPartition, 1}};
  EXPECT_EQ(backup_.Prepare(items), 0u);
  // Covers both calls: the refused one must not have written anything to the volume either.
  EXPECT_TRUE(IsUnchanged());
}

}  // namespace
