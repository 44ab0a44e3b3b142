// Files chosen, left out, and compared with those of an earlier backup.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "tests/fs_processors/fat/fat_image.h"
#include "tests/fs_processors/snapshot_on_disk.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;
using Verdict = FileFilter::Verdict;

constexpr uint64_t kMiB = 1 << 20;

// Keeps what has no verdict of its own.
struct ListedFilter : FileFilter {
  // Records an entry before looking up its verdict. A path missing from `seen` therefore proves
  // that the traversal never asked about it, which is how the tests tell that a folder was not
  // entered.
  Verdict Filter(BackupFileInfo& entry) override {
    const std::u16string path(entry.GetEntryPath());
    seen[path] = {entry.size(), entry.short_name().size(), entry.kind()};
    const auto verdict = verdicts.find(path);
    return verdict == verdicts.end() ? Verdict::kKeep : verdict->second;
  }

  // Of the short name only the length counts: 0 for a name that is short already, such as f1, and
  // 12 for a long one whose alias has eight characters, a dot and three more.
  struct Entry {
    uint64_t size;
    size_t short_name_length;
    object_kind kind;
    bool operator==(const Entry&) const = default;
  };
  std::map<std::u16string, Verdict> verdicts;
  std::map<std::u16string, Entry> seen;
};

BackupData Collect(RecordingDisk& disk, PartitionInfo& info, FileFilter* filter,
                   IncrementalHash previous = {}, const BackupOptions& options = {}) {
  SnapshotOnDisk volume(disk);
  BackupData data;
  // Must come before the collecting, which compares the clusters with these digests and leaves the
  // new ones in the same place.
  data.hash = std::move(previous);
  info.probe_mask = ~0u;
  CollectBackupData(volume, info, filter, options, data);
  // The snapshot ends with this function, but callers go on using `info`, so it gets the disk that
  // outlives it.
  info.drive = &disk;
  return data;
}

// What a backup stores of a partition, and zeros for the rest.
void KeepOnly(const Bitmap& clusters, const PartitionInfo& info, RecordingDisk& disk) {
  // One cluster of zeros: the block size counts sectors, the sector size bytes.
  const std::vector<uint8_t> zeros(info.block_size * info.sector_size);
  for (uint64_t cluster = 0; cluster < info.block_count; ++cluster) {
    if (!clusters.Test(cluster)) {
      // Bit 0 stands for the first cluster of the data area, not for cluster number 2 as the table
      // counts. With 2 sectors to a cluster, bit 5 lies 10 sectors behind the start. Whatever lies
      // before the data area stays as it is.
      disk.Write(GetFatDataStart(info) + cluster * info.block_size, zeros);
    }
  }
}

TEST(FatSelection, ExactlyTheKeptFilesAreListedAndWhole) {
  // The sizes suit the cluster limits of each format: 3 MiB in clusters of 1024 bytes stay below
  // 4085, 7 MiB in clusters of 512 bytes make about 14,000, and 36 MiB make more than 65,525.
  for (const auto& [format, size] : std::map<const char*, uint64_t>{
           {"-F 12 -s 2", 3 * kMiB}, {"-F 16 -s 1", 7 * kMiB}, {"-F 32 -s 1", 36 * kMiB}}) {
    SCOPED_TRACE(format);
    FatImage image(size);
    image.Make(format);
    image.Fill();
    const std::string before = image.Contents();
    RecordingDisk disk(image.path());

    ListedFilter filter;
    // The two folders with kKeepIfNotEmpty part ways: /empty has nothing in it and goes, while
    // /folder stays for the sake of /folder/inner, although files beside that are left out.
    filter.verdicts = {{u"/f1", Verdict::kLeaveOut},
                       {u"/empty", Verdict::kKeepIfNotEmpty},
                       {u"/folder", Verdict::kKeepIfNotEmpty},
                       {u"/folder/big", Verdict::kLeaveOut},
                       {u"/folder/none", Verdict::kLeaveOut},
                       {u"/folder/A file with a long name.data", Verdict::kKeepIfNotEmpty},
                       {u"/folder/inner", Verdict::kKeepWhole},
                       {u"/A long name for a folder", Verdict::kKeepOnlyEntry}};
    PartitionInfo info;
    const BackupData data = Collect(disk, info, &filter);
    EXPECT_EQ(filter.seen[u"/f1"], (ListedFilter::Entry{3333, 0, object_kind::file}));
    EXPECT_EQ(filter.seen[u"/folder/A file with a long name.data"],
              (ListedFilter::Entry{50000, 12, object_kind::file}));
    // Neither a folder kept whole nor one kept as a bare entry has its contents put to the filter.
    EXPECT_FALSE(filter.seen.contains(u"/folder/inner/one"));
    EXPECT_FALSE(filter.seen.contains(u"/A long name for a folder/number 1"));

    // Clears all clusters that a backup would not hold before the fixup runs. A kept file with a
    // cluster missing from the bitmap would then show up with other contents below.
    KeepOnly(data.used_blocks, info, disk);
    FixupPartitionWithExclusions(info, ForMount(info.kind), data.kept_files);
    EXPECT_TRUE(image.Run("fsck.fat -n $img")) << image.output();
    const std::string after = image.Contents();
    for (const char* name :
         {"/f3\n", "/f5\n", "/f7\n", "/f9\n", "/inner/one\n", "/deep/sector\n"}) {
      // Takes the whole line that ends in the name, so that more than the name is compared. For
      // the first line rfind finds nothing and returns npos, and adding 1 wraps that to 0, the
      // start of the text.
      const size_t line = before.rfind('\n', before.find(name)) + 1;
      const std::string file = before.substr(line, before.find('\n', line) - line);
      EXPECT_NE(after.find(file), std::string::npos) << file;
    }
    EXPECT_EQ(std::ranges::count(after, '\n'), 7) << after;  // and an empty file
    ASSERT_TRUE(image.Run("find out -type d | sort"));
    EXPECT_EQ(image.output(),
              "out\nout/A long name for a folder\nout/folder\nout/folder/inner\n"
              "out/folder/inner/deep\n");
  }
}

TEST(FatSelection, ACopyTakesOnlyWhatIsKept) {
  FatImage from(7 * kMiB), to(7 * kMiB);
  from.Make("-F 16 -s 1");
  from.Fill();
  RecordingDisk disk(from.path()), target(to.path());
  ListedFilter filter;
  filter.verdicts = {{u"/folder", Verdict::kLeaveOut}, {u"/f1", Verdict::kLeaveOut}};
  PartitionInfo info;
  const BackupData data = Collect(disk, info, &filter);
  // The source loses what was left out, so the copy cannot get by on clusters that the bitmap does
  // not name.
  KeepOnly(data.used_blocks, info, disk);

  PartitionInfo copy = Place(target);
  CopyPartition(copy, Place(disk), {.kind = info.kind}, data.kept_files);
  to.ExpectSound();
  ASSERT_TRUE(to.Run("mdir -b -i $img"));
  // Here /empty has no verdict of its own and is kept, unlike in the test above.
  EXPECT_EQ(to.output(), "::/A long name for a folder/\n::/empty/\n::/f3\n::/f5\n::/f7\n::/f9\n");
}

TEST(FatSelection, UnchangedFilesAreFoundAgain) {
  FatImage image(7 * kMiB);
  image.Make("-F 16 -s 1");
  image.Fill();
  RecordingDisk disk(image.path());
  PartitionInfo info;
  BackupData first = Collect(disk, info, nullptr, {}, {.hash_chunk_size = 8});
  // With no earlier digests there is nothing to compare with, so no cluster counts as unchanged.
  EXPECT_EQ(first.hash.unchanged_blocks.CountSetBits(), 0u);
  // Each hashed cluster has a digest of 16 bytes.
  EXPECT_EQ(first.hash.digests.size(), 16 * first.hash.previous_hashed.CountSetBits());
  EXPECT_EQ(first.bitmaps.metadata.CountSetBits(), 6u);
  const uint64_t used = first.used_blocks.CountSetBits();
  EXPECT_EQ(used, info.block_count - info.free_blocks);

  const BackupData same = Collect(disk, info, nullptr, first.hash);
  EXPECT_EQ(same.hash.unchanged_blocks.CountSetBits(), used);
  EXPECT_EQ(same.hash.digests, first.hash.digests);

  // A file of 20 clusters and its folder, of 1.
  ASSERT_TRUE(image.Run("head -c 10000 /dev/zero > new; mcopy -o -i $img new ::/folder/inner/one"));
  const BackupData changed = Collect(disk, info, nullptr, first.hash);
  // With clusters of 512 bytes, 10,000 bytes take 20. The file replaced had one, so 19 more are in
  // use. Of the earlier clusters two no longer match: that of the file and that of its folder,
  // whose entry has changed.
  EXPECT_EQ(changed.hash.unchanged_blocks.CountSetBits(), used - 2);
  EXPECT_EQ(changed.used_blocks.CountSetBits(), used + 19);

  // One byte short, the digests no longer fit the clusters they belong to. All are then
  // disregarded, not just the last.
  first.hash.digests.pop_back();
  EXPECT_EQ(Collect(disk, info, nullptr, first.hash).hash.unchanged_blocks.CountSetBits(), 0u);
}

TEST(FatSelection, AFilterMayEndTheTraversal) {
  FatImage image(2 * kMiB);
  image.Make("-F 12");
  ASSERT_TRUE(image.Run("echo 1 > file; mcopy -i $img file ::/"));
  RecordingDisk disk(image.path());
  ListedFilter filter;
  // A number in place of a named verdict: the traversal answers with Canceled instead of going on
  // to keep the file.
  filter.verdicts = {{u"/file", static_cast<Verdict>(5)}};
  EXPECT_THROW(FilterFiles(Place(disk), filter, 0), Canceled);
}

TEST(FatSelection, ASnapshotLearnsWhatWillBeRead) {
  FatImage image(7 * kMiB);
  image.Make("-F 16 -s 1");
  image.Fill();
  RecordingDisk disk(image.path());
  SnapshotOnDisk volume(disk);
  PartitionInfo info = Place(disk);
  const Bitmap used = AnalyzeSnapshot(volume, info);
  EXPECT_EQ(used.CountSetBits(), info.block_count - info.free_blocks);
  const uint64_t behind_entries = 1;  // none, in a table that fits exactly
  // Everything in front of the data area except one of the two copies of the table. The clusters
  // in use can be added to it as they are, since one sector makes a cluster here.
  const uint64_t metadata = GetFatDataStart(info) - info.fat.sectors_per_fat;
  EXPECT_GE(volume.announced_sectors, metadata + info.block_count - info.free_blocks);
  EXPECT_LE(volume.announced_sectors,
            metadata + info.block_count - info.free_blocks + behind_entries);
}

TEST(FatSelection, PageFilesAreNotNeeded) {
  FatImage image(2 * kMiB);
  image.Make("-F 12 -s 1");
  ASSERT_TRUE(
      image.Run("head -c 5120 /dev/zero > pagefile.sys; mmd -i $img ::/sub;"
                "mcopy -i $img pagefile.sys ::/; mcopy -i $img pagefile.sys ::/sub/"))
      << image.output();
  RecordingDisk disk(image.path());
  PartitionInfo info;
  const BackupData data = Collect(disk, info, nullptr, {}, {.exclude_page_files = true});
  // The page file in the root is left out, the one of the same name in /sub is not: its 5120 bytes
  // take 10 clusters, and the folder itself takes 1. The root of a FAT12 volume lies outside the
  // clusters.
  EXPECT_EQ(data.used_blocks.CountSetBits(), 1 + 10u);
}

}  // namespace
}  // namespace resizer
