/*
 * Runs the NTFS processor on disk images and compares what is left with listings and with the
 * output of the ntfs tools. Several tests take one path: Select walks a volume with a PathFilter
 * and returns a bitmap of the file records to keep, which then goes to CopyPartition for a second
 * image and to FixupPartitionWithExclusions for the volume itself. The copy has to come first,
 * because the fixup changes the volume that the copy reads. Other tests cover labels, incremental
 * hashes, snapshots and damaged structures. RecordingDisk logs writes, so that a test can prove
 * that reading left the disk alone.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "fs_processors/errors.h"
#include "fs_processors/ntfs/ntfs_processor.h"
#include "tests/fixtures/code_of.h"
#include "tests/fs_processors/ntfs/ntfs_image.h"
#include "tests/fs_processors/snapshot_on_disk.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;
using Verdict = FileFilter::Verdict;

// Decides by paths and remembers what it was shown.
class PathFilter : public FileFilter {
 public:
  explicit PathFilter(std::function<Verdict(const std::u16string&)> judge)
      : judge_(std::move(judge)) {}

  // Checks each entry before it asks the judge, so every test that selects files also tests what
  // the walk reports. The expectations fit the contents of the test images: a change to those
  // needs a change here.
  Verdict Filter(BackupFileInfo& entry) override {
    const std::u16string path(entry.GetEntryPath());
    shown.insert(path);
    // Select passes 77 to TraverseFiles, and it has to come back with each entry.
    EXPECT_EQ(entry.GetEntryNumber(), 77u);
    EXPECT_EQ(entry.name(), path.substr(path.rfind(u'/') + 1));
    if (path == u"/plain.bin") {
      EXPECT_EQ(entry.size(), 300'000u);
      EXPECT_EQ(entry.link_count(), 2u);
      EXPECT_EQ(entry.kind(), object_kind::file);
      EXPECT_GT(entry.created_time(), 1'600'000'000'000);
    }
    // The comparison below works both ways: a listed path must be a folder, and any other path
    // must not be one. A new folder in a test image has to be added here.
    const std::set<std::u16string> folders = {u"/folder", u"/folder/inner", u"/packed", u"/stays",
                                              u"/goes"};
    EXPECT_EQ(entry.kind() == object_kind::folder, folders.contains(path));
    return judge_(path);
  }

  // Holds only paths that the walk came to, so that a test can tell when the contents of a folder
  // were passed over.
  std::set<std::u16string> shown;

 private:
  std::function<Verdict(const std::u16string&)> judge_;
};

// Returns one bit for each file record. In spite of the name TakeExclusions, a set bit means that
// the record is kept, and a cleared one that it is left out.
Bitmap Select(RecordingDisk& disk, PathFilter& filter) {
  const auto processor = OpenProcessor(Place(disk), FileSystemKind::kNtfs);
  processor->TraverseFiles(filter, 77, false);
  return processor->TakeExclusions();
}

// Every other file of the large folder, and most of the rest.
bool IsWanted(const std::string& path) {
  // The codes of digits are even and odd as the digits are: a path that ends in 4 (code 52) stays,
  // one that ends in 7 (code 55) goes.
  if (path.starts_with("/folder/file")) return path.back() % 2 == 0;
  // Comparing only the beginning also drops what lies in /packed, as the walk does when it leaves
  // out the folder.
  return !path.starts_with("/holes") && !path.starts_with("/packed");
}

// Reduces a listing to the lines of wanted files and keeps their order, so that it can be compared
// with a later listing as a whole.
std::string OnlyWanted(const std::string& files) {
  std::string wanted;
  std::istringstream lines(files);
  for (std::string line; std::getline(lines, line);) {
    // Two fields follow the path, and the path may hold spaces itself, so the search runs from the
    // end. In "/a b 12 ff" the last space is at 7 and the one before it at 4, which leaves "/a b".
    const size_t size = line.find_last_of(' ', line.find_last_of(' ') - 1);
    if (IsWanted(line.substr(0, size))) wanted += line + "\n";
  }
  return wanted;
}

// A selection leaves exactly its files, where the volume lies and in a copy, and the volume sound;
// the clusters of the others are free.
TEST(NtfsFiles, OnlyASelectionIsLeft) {
  for (const uint32_t cluster : {512, 65536}) {
    SCOPED_TRACE(cluster);
    const auto image = NtfsImage::Filled(cluster, 1500);
    const std::string expected = OnlyWanted(image->List());
    NtfsImage copy(NtfsImage::kSize * 2);
    {
      RecordingDisk disk(image->path());
      PathFilter filter([](const std::u16string& path) {
        // Makes one char of each UTF-16 unit, which is enough as long as the paths are ASCII.
        return IsWanted({path.begin(), path.end()}) ? Verdict::kKeep : Verdict::kLeaveOut;
      });
      const Bitmap kept = Select(disk, filter);
      EXPECT_TRUE(filter.shown.contains(u"/folder/inner/deep.bin"));
      // The verdict on /packed settles its contents, and the filter is not asked about them.
      EXPECT_FALSE(filter.shown.contains(u"/packed/text"));

      RecordingDisk copy_disk(copy.path());
      PartitionInfo target = Place(copy_disk);
      // Clusters of 8 sectors, 4096 bytes, differ from both sizes of the source: once the clusters
      // grow, once they shrink. This has to run before the fixup below, while the volume still has
      // all its files.
      CopyPartition(target, Place(disk), {.kind = FileSystemKind::kNtfs, .cluster_size = 8}, kept);
      EXPECT_TRUE(disk.writes().empty());

      PartitionInfo before = Place(disk);
      AnalyzePartition(before);
      FixupPartitionWithExclusions(Place(disk), ForMount(FileSystemKind::kNtfs), kept);
      PartitionInfo after = Place(disk);
      AnalyzePartition(after);
      EXPECT_EQ(after.analysis_flags, 0u);
      // Leaving out files must give back their clusters, not just remove their names.
      EXPECT_GT(after.free_blocks, before.free_blocks);
    }
    EXPECT_EQ(image->FindFaults(), "");
    EXPECT_EQ(image->List(), expected);
    EXPECT_EQ(copy.FindFaults(), "");
    EXPECT_EQ(copy.List(), expected);
  }
}

// A kept file loses its names in folders that are left out, whether it has one file record or many:
// nobody could delete it later as long as it counted them.
TEST(NtfsFiles, NamesGoWithTheirFolders) {
  for (const int names : {1, 4, 40}) {
    SCOPED_TRACE(names);
    NtfsImage image(NtfsImage::kSize);
    ASSERT_EQ(image.Run("mkntfs -F -Q -q -c 4096 $img && " + NtfsImage::Script() + " link $img " +
                        std::to_string(names)),
              "");
    NtfsImage same(NtfsImage::kSize * 2), other(NtfsImage::kSize * 2);
    RecordingDisk disk(image.path());
    PathFilter filter([](const std::u16string& path) {
      return path == u"/goes" ? Verdict::kLeaveOut : Verdict::kKeep;
    });
    const Bitmap kept = Select(disk, filter);
    // 8 sectors are the 4096 bytes that mkntfs was given, 16 are twice that. So one copy keeps the
    // cluster size and the other changes it.
    for (const auto& [copy, cluster] : {std::pair{&same, 8u}, {&other, 16u}}) {
      RecordingDisk copy_disk(copy->path());
      PartitionInfo target = Place(copy_disk);
      CopyPartition(target, Place(disk), {.kind = FileSystemKind::kNtfs, .cluster_size = cluster},
                    kept);
    }
    FixupPartitionWithExclusions(Place(disk), ForMount(FileSystemKind::kNtfs), kept);
    for (NtfsImage* each : {&image, &same, &other}) {
      EXPECT_EQ(each->FindFaults(), "");
      RecordingDisk now(each->path());
      PartitionInfo found = Place(now);
      AnalyzePartition(found);
      // The first name of a file is not an extra one. Names left over from the folder that goes
      // would raise this number.
      EXPECT_EQ(found.extra_hard_links, names - 1u);
      // Prints the contents, the link count from the file record, and the number of name
      // attributes found there. The two numbers are stored apart and have to agree. The single
      // quotes keep the shell from replacing $FILE_NAME.
      EXPECT_EQ(each->Run("ntfsinfo -f -F 'stays/name 0' $img >info && ntfscat -f $img "
                          "'stays/name 0' && echo && sed -n 's/.*Hard Links:\\t *//p' info && "
                          "grep -c 'Dumping attribute $FILE_NAME' info"),
                "");
      const std::string count = std::to_string(names);
      // ntfsinfo shows the count in decimal and hexadecimal: "4 (0x4)", but "40 (0x28)". Another
      // number above 9 in the list of this test needs its own hexadecimal form here.
      EXPECT_EQ(each->output(), "contents\n" + count + " (0x" + (names == 40 ? "28" : count) +
                                    ")\n" + count + "\n");
    }
  }
}

// The volume's own tables lead to files by their identifiers and reparse points: to those that are
// left, and to no others.
TEST(NtfsFiles, TablesLeadToWhatIsLeft) {
  for (const int files : {2, 600}) {  // the tables fit their roots; they have several levels
    SCOPED_TRACE(files);
    NtfsImage image(NtfsImage::kSize), copy(NtfsImage::kSize * 2);
    ASSERT_EQ(image.Run("mkntfs -F -Q -q -c 4096 $img && " + NtfsImage::Script() + " mark $img " +
                        std::to_string(files)),
              "");
    // Makes sure that the tables do lead into the folder that goes; otherwise the comparison at
    // the end would prove nothing. The whole list stays in the file "all" for the next command.
    ASSERT_EQ(image.Run(NtfsImage::Script() + " marks $img | tee all | grep /goes/ | wc -l"), "");
    ASSERT_EQ(image.output(), std::to_string(files) + "\n");
    ASSERT_EQ(image.Run("grep /stays/ all"), "");
    const std::string expected = image.output();
    {
      RecordingDisk disk(image.path()), copy_disk(copy.path());
      PathFilter filter([](const std::u16string& path) {
        return path == u"/goes" ? Verdict::kLeaveOut : Verdict::kKeep;
      });
      const Bitmap kept = Select(disk, filter);
      PartitionInfo target = Place(copy_disk);
      CopyPartition(target, Place(disk), {.kind = FileSystemKind::kNtfs, .cluster_size = 16}, kept);
      FixupPartitionWithExclusions(Place(disk), ForMount(FileSystemKind::kNtfs), kept);
    }
    for (NtfsImage* each : {&image, &copy}) {
      EXPECT_EQ(each->FindFaults(), "");
      EXPECT_EQ(each->Run(NtfsImage::Script() + " marks $img"), "");
      // The whole output is compared, so an entry that is missing fails the test as much as one
      // that leads to a file left out.
      EXPECT_EQ(each->output(), expected);
    }
  }
}

// A damaged selection leaves out files without which there is no volume.
TEST(NtfsFiles, ASelectionHoldsTheSystemsFiles) {
  const auto image = NtfsImage::Filled(4096);
  RecordingDisk disk(image->path());
  RecordingDisk other(NtfsImage::kSize / 512);
  PathFilter all([](const std::u16string&) { return Verdict::kKeep; });
  Bitmap kept = Select(disk, all);
  // In NTFS, record 0 is the file table itself, 5 the root folder and 10 the table of upper case
  // letters. Each is cleared alone and set again, so that one missing record must be enough for a
  // refusal.
  for (const uint64_t missing : {0, 5, 10}) {
    SCOPED_TRACE(missing);
    kept.Clear(missing);
    PartitionInfo target = Place(other);
    EXPECT_THROW(CopyPartition(target, Place(disk),
                               {.kind = FileSystemKind::kNtfs, .cluster_size = 8}, kept),
                 Common::Error);
    EXPECT_THROW(FixupPartitionWithExclusions(Place(disk), ForMount(FileSystemKind::kNtfs), kept),
                 CorruptMFTBitmap);
    kept.Set(missing);
  }
  // Both calls have to refuse before their first write, or a bad selection would cost the volume
  // or the target.
  EXPECT_TRUE(other.writes().empty());
  EXPECT_TRUE(disk.writes().empty());
}

TEST(NtfsFiles, VerdictsOfFolders) {
  const auto image = NtfsImage::Filled(4096);
  RecordingDisk disk(image->path());
  // Gives one verdict to /folder, one to /folder/inner and one to all other paths, and counts the
  // records kept. The checks below compare these counts with each other.
  const auto count = [&](Verdict folder, Verdict inner, Verdict rest) {
    PathFilter filter([&](const std::u16string& path) {
      return path == u"/folder" ? folder : path == u"/folder/inner" ? inner : rest;
    });
    return Select(disk, filter).CountSetBits(64);
  };
  const uint64_t all = count(Verdict::kKeepWhole, Verdict::kKeep, Verdict::kKeep);
  EXPECT_GT(all, 200u);
  EXPECT_EQ(count(Verdict::kKeep, Verdict::kKeep, Verdict::kKeep), all);
  const uint64_t none = count(Verdict::kLeaveOut, Verdict::kKeep, Verdict::kLeaveOut);
  // Only the folder itself is added: the kKeep for /folder/inner has no effect, since nothing
  // below the folder is kept.
  EXPECT_EQ(count(Verdict::kKeepOnlyEntry, Verdict::kKeep, Verdict::kLeaveOut), none + 1);
  // A folder that holds only an empty folder is empty too, so both disappear.
  EXPECT_EQ(count(Verdict::kKeepIfNotEmpty, Verdict::kKeepIfNotEmpty, Verdict::kLeaveOut), none);
  // The three are /folder, /folder/inner and the file deep.bin in it. That file is kept although
  // its own verdict would be kLeaveOut, and it makes /folder not empty.
  EXPECT_EQ(count(Verdict::kKeepIfNotEmpty, Verdict::kKeepWhole, Verdict::kLeaveOut), none + 3);
  EXPECT_THROW(count(Verdict{5}, Verdict::kKeep, Verdict::kKeep), Canceled);
}

TEST(NtfsFiles, LabelAndMark) {
  const auto image = NtfsImage::Filled(4096);
  {
    RecordingDisk disk(image->path());
    ResizeParameters parameters;
    parameters.set_label = true;
    parameters.label = u"another name";
    parameters.mark_dirty = true;
    PartitionInfo info = Place(disk);
    SetVolumeLabel(info, parameters);
    EXPECT_EQ(info.label, u"another name");
  }
  EXPECT_EQ(image->Run("ntfslabel -f $img"), "");
  EXPECT_NE(image->output().find("another name\n"), std::string::npos);
  EXPECT_EQ(image->Run("ntfsinfo -f -m $img"), "");
  EXPECT_NE(image->output().find("DIRTY"), std::string::npos) << image->output();
}

// Collects the backup data of the image through a snapshot. With the result of an earlier run, its
// hashes go in first and serve as the base for finding unchanged blocks; without one, no block can
// count as unchanged.
BackupData Collect(NtfsImage& image, const BackupData* previous = nullptr) {
  RecordingDisk disk(image.path());
  SnapshotOnDisk volume(disk);
  PartitionInfo info;
  info.probe_mask = ~0u;
  BackupData data;
  if (previous) data.hash = previous->hash;
  CollectBackupData(volume, info, nullptr, {.hash_chunk_size = 16}, data);
  EXPECT_EQ(data.used_blocks.CountSetBits(), info.block_count - info.free_blocks);
  EXPECT_GT(data.bitmaps.chunk_starts.CountSetBits(), 300u);
  // An NTFS volume begins with its boot sector, so its first cluster is never plain file data.
  EXPECT_TRUE(data.bitmaps.metadata.Test(0));
  EXPECT_TRUE(disk.writes().empty());
  return data;
}

TEST(NtfsFiles, IncrementalHashFindsWhatChanged) {
  const auto image = NtfsImage::Filled(4096);
  const BackupData first = Collect(*image);
  EXPECT_EQ(first.hash.unchanged_blocks.CountSetBits(), 0u);
  const uint64_t hashed = first.hash.previous_hashed.CountSetBits();
  EXPECT_GT(hashed, 5u);  // most files are so small that their records hold them
  // One digest of 16 bytes for each bit set in previous_hashed.
  EXPECT_EQ(first.hash.digests.size(), 16 * hashed);

  // All data of all files: much more than what the change below touches.
  const BackupData second = Collect(*image, &first);
  EXPECT_EQ(second.hash.digests, first.hash.digests);
  const uint64_t unchanged = second.hash.unchanged_blocks.CountSetBits();
  EXPECT_GT(unchanged, 500u);

  // 300,000 bytes and a stream of 70,000 belong to the file that changes.
  EXPECT_EQ(image->Run("head -c 400000 /dev/zero >new && ntfscp -f $img new /plain.bin"), "");
  const BackupData third = Collect(*image, &second);
  // In clusters of 4096 bytes, 300,000 bytes take 74 and 70,000 take 18. The stream counts as
  // changed although ntfscp replaces only the main data. The 400,000 new bytes have no earlier
  // hash to match and add nothing.
  EXPECT_EQ(third.hash.unchanged_blocks.CountSetBits(), unchanged - 74 - 18);

  BackupData spoilt = third;
  // The digests no longer fit the number of hashed files. Such a base must be dropped as a whole,
  // not used in part.
  spoilt.hash.digests.pop_back();
  EXPECT_EQ(Collect(*image, &spoilt).hash.unchanged_blocks.CountSetBits(), 0u);
}

TEST(NtfsFiles, AnalysisFollowsASnapshot) {
  const auto image = NtfsImage::Filled(4096);
  RecordingDisk disk(image->path());
  PartitionInfo expected = Place(disk);
  AnalyzePartition(expected);
  SnapshotOnDisk volume(disk);
  PartitionInfo place = Place(disk);
  place.drive = &volume;
  const auto analyze = [&](std::vector<uint64_t> delivered) {
    volume.to_deliver = std::move(delivered);
    const auto processor = OpenProcessor(place, FileSystemKind::kNtfs);
    processor->AnalyzeWithSnapshot();
    // The lambda returns a copy, which outlives the processor.
    return processor->GetInfo();
  };
  // Records 0, 2 and 60, the last one twice.
  const uint64_t mft = 4 * 8;
  for (const auto& delivered :
       {std::vector<uint64_t>{}, std::vector<uint64_t>{mft + 121, mft + 120, mft + 4, mft}}) {
    // Records that are delivered again, twice or out of order must replace what was counted for
    // them, not add to it, so all totals have to equal those of the plain analysis.
    const PartitionInfo found = analyze(delivered);
    EXPECT_EQ(found.file_count, expected.file_count);
    EXPECT_EQ(found.directory_count, expected.directory_count);
    EXPECT_EQ(found.total_file_bytes, expected.total_file_bytes);
    EXPECT_EQ(found.free_records, expected.free_records);
    EXPECT_EQ(found.ntfs.needed_clusters, expected.ntfs.needed_clusters);
  }
  EXPECT_THROW(analyze({disk.LastSector()}), SnapshotError);
}

// Any damage to the structures is told, or does not matter: never a crash, a hang, or a write by
// what only reads.
TEST(NtfsFiles, SurvivesDamage) {
  const auto image = NtfsImage::Filled(4096);
  RecordingDisk disk(image->path());
  PathFilter all([](const std::u16string&) { return Verdict::kKeep; });
  Bitmap half = Select(disk, all);
  for (uint64_t i = 70; i < half.count(); i += 2) half.Clear(i);
  const uint64_t mft = 4 * 8;
  // The fixed seed gives the same damage in each run, so a failure can be repeated.
  std::mt19937 random(11);
  uint32_t refused = 0;
  for (int round = 0; round < 100; ++round) {
    // File records, or the indexes and bitmaps behind them.
    const uint64_t sector = mft + random() % 400;
    const std::vector<uint8_t> sound = disk.Read(sector, 1);
    std::vector<uint8_t> damaged = sound;
    // Spares the end of the sector, where NTFS keeps in the last two bytes of a record's sector a
    // check against torn writes. Damage there would be refused before the code under test looks at
    // the contents.
    for (int i = 0; i < 2; ++i) damaged[random() % 500] = random();
    disk.Write(sector, damaged);
    // Only Common::Error counts as a refusal. Any other exception leaves the lambda and fails the
    // test.
    const auto attempt = [&](auto action) {
      try {
        action();
      } catch (const Common::Error&) {
        ++refused;
      }
    };
    // The damage itself was written through this disk and must not count as a write by the
    // analysis or the walk.
    disk.ForgetWrites();
    attempt([&] {
      PartitionInfo info = Place(disk);
      AnalyzePartition(info);
    });
    attempt([&] { Select(disk, all); });
    EXPECT_TRUE(disk.writes().empty());
    // Each round starts from a sound volume, so that damage does not add up.
    disk.Write(sector, sound);
  }
  // Many changes hit bytes that do not matter, so only a minimum is expected. It shows that the
  // damage reaches structures that are checked at all.
  EXPECT_GT(refused, 5u);
}

}  // namespace
}  // namespace resizer
