/*
 * Shows the files of a filled NTFS image to a filter, and checks what its verdicts, a new label
 * and damaged sectors do to the volume. Select opens a processor, lets TraverseFiles ask the
 * PathFilter about the entries, and takes the resulting bitmap, in which a set bit means that
 * something is kept. FixupPartitionWithExclusions then applies such a bitmap to the disk.
 * Afterwards the NTFS programs and the file list of NtfsImage judge the image independently of the
 * tested code.
 */
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "fs_processors/errors.h"
#include "fs_processors/ntfs/ntfs_processor.h"
#include "tests/fixtures/code_of.h"
#include "tests/fs_processors/ntfs_image.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;
using Verdict = FileFilter::Verdict;

// Decides by paths and remembers what it was shown.
class PathFilter : public FileFilter {
 public:
  explicit PathFilter(std::function<Verdict(const std::u16string&)> judge)
      : judge_(std::move(judge)) {}

  // Checks the entry before the judge decides. The number 77 is the one that Select hands to
  // TraverseFiles, and the name must be the part of the path behind its last slash.
  Verdict Filter(BackupFileInfo& entry) override {
    const std::u16string path(entry.GetEntryPath());
    shown.insert(path);
    EXPECT_EQ(entry.GetEntryNumber(), 77u);
    EXPECT_EQ(entry.name(), path.substr(path.rfind(u'/') + 1));
    if (path == u"/plain.bin") {
      EXPECT_EQ(entry.size(), 300'000u);
      EXPECT_EQ(entry.link_count(), 2u);
      EXPECT_EQ(entry.kind(), object_kind::file);
      EXPECT_GT(entry.created_time(), 1'600'000'000'000);
    }
    // This holds in both directions: a folder that is not named here fails the test, so a new one
    // in the image must be added.
    EXPECT_EQ(entry.kind() == object_kind::folder,
              path == u"/folder" || path == u"/folder/inner" || path == u"/packed");
    return judge_(path);
  }

  std::set<std::u16string> shown;

 private:
  std::function<Verdict(const std::u16string&)> judge_;
};

// The bitmap is the result of the traversal, so it can be taken only after TraverseFiles has
// returned. A verdict that cancels leaves by an exception, without a bitmap.
Bitmap Select(RecordingDisk& disk, PathFilter& filter) {
  const auto processor = OpenProcessor(Place(disk), FileSystemKind::kNtfs);
  processor->TraverseFiles(filter, 77, false);
  return processor->TakeExclusions();
}

// A selection leaves exactly its files, and the volume sound; the freed clusters are free.
TEST(NtfsFiles, FixupKeepsOnlyASelection) {
  for (const uint32_t cluster : {512, 65536}) {
    SCOPED_TRACE(cluster);
    const auto image = NtfsImage::Filled(cluster, 1000);
    const std::string files = image->List();
    uint64_t free_before = 0;
    {
      // The inner block closes the disk before other programs read the image.
      RecordingDisk disk(image->path());
      PathFilter filter([](const std::u16string& path) {
        // Every other file of the large folder, and some of the root.
        if (path.starts_with(u"/folder/file")) {
          // The code of the last character decides: a name that ends in '4' (52) stays, one in '7'
          // (55) goes. The expected list below repeats this rule and must change with it.
          return path.back() % 2 == 0 ? Verdict::kKeep : Verdict::kLeaveOut;
        }
        if (path == u"/holes.bin" || path == u"/packed") return Verdict::kLeaveOut;
        return Verdict::kKeep;
      });
      const Bitmap kept = Select(disk, filter);
      EXPECT_TRUE(filter.shown.contains(u"/folder/inner/deep.bin"));
      // What lies in a folder that is left out is not shown to the filter at all.
      EXPECT_FALSE(filter.shown.contains(u"/packed/text"));
      EXPECT_TRUE(disk.writes().empty());
      PartitionInfo info = Place(disk);
      AnalyzePartition(info);
      free_before = info.free_blocks;
      FixupPartitionWithExclusions(Place(disk), ForMount(FileSystemKind::kNtfs), kept);

      // The earlier description tells of the volume before the fix-up, so a new one is analyzed.
      info = Place(disk);
      AnalyzePartition(info);
      EXPECT_EQ(info.analysis_flags, 0u);
      EXPECT_GT(info.free_blocks, free_before);
    }
    EXPECT_EQ(image->FindFaults(), "");
    std::string expected;
    std::istringstream lines(files);
    for (std::string line; std::getline(lines, line);) {
      // A line is a path, a size and a hash. The inner search finds the blank before the hash, the
      // outer one the blank before the size, so a path with blanks stays whole: "/a b 300 9f"
      // gives "/a b".
      const std::string path = line.substr(0, line.find_last_of(' ', line.find_last_of(' ') - 1));
      const bool left_out = path.starts_with("/folder/file")
                                ? path.back() % 2 != 0
                                : path.starts_with("/holes") || path.starts_with("/packed");
      if (!left_out) expected += line + "\n";
    }
    EXPECT_EQ(image->List(), expected);
  }
}

TEST(NtfsFiles, VerdictsOfFolders) {
  const auto image = NtfsImage::Filled(4096);
  RecordingDisk disk(image->path());
  // Counts what stays when /folder and /folder/inner get verdicts of their own and all other
  // entries share a third.
  const auto count = [&](Verdict folder, Verdict inner, Verdict rest) {
    PathFilter filter([&](const std::u16string& path) {
      return path == u"/folder" ? folder : path == u"/folder/inner" ? inner : rest;
    });
    return Select(disk, filter).CountSetBits(64);
  };
  const uint64_t all = count(Verdict::kKeepWhole, Verdict::kKeep, Verdict::kKeep);
  EXPECT_GT(all, 200u);
  EXPECT_EQ(count(Verdict::kKeep, Verdict::kKeep, Verdict::kKeep), all);
  // What stays even now is the base for the counts below.
  const uint64_t none = count(Verdict::kLeaveOut, Verdict::kKeep, Verdict::kLeaveOut);
  // The folder's own entry is the one more; the verdict for the folder inside it has no effect.
  EXPECT_EQ(count(Verdict::kKeepOnlyEntry, Verdict::kKeep, Verdict::kLeaveOut), none + 1);
  EXPECT_EQ(count(Verdict::kKeepIfNotEmpty, Verdict::kKeepIfNotEmpty, Verdict::kLeaveOut), none);
  // Three more stay: /folder, /folder/inner and the one file in it. That file stays against its
  // own verdict, because kKeepWhole covers the contents, and it makes the outer folder count as
  // not empty.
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
  // The line break belongs to the search, so a longer label that merely begins like this one does
  // not pass.
  EXPECT_NE(image->output().find("another name\n"), std::string::npos);
  EXPECT_EQ(image->Run("ntfsinfo -f -m $img"), "");
  EXPECT_NE(image->output().find("DIRTY"), std::string::npos) << image->output();
}

// Any damage to the structures is told, or does not matter: never a crash, a hang, or a write by
// what only reads.
TEST(NtfsFiles, SurvivesDamage) {
  const auto image = NtfsImage::Filled(4096);
  RecordingDisk disk(image->path());
  PathFilter all([](const std::u16string&) { return Verdict::kKeep; });
  Bitmap half = Select(disk, all);
  for (uint64_t i = 70; i < half.count(); i += 2) half.Clear(i);
  // Cluster 4, with 8 sectors to a cluster, is sector 32; the damage falls on sectors 32 to 431.
  const uint64_t mft = 4 * 8;
  std::mt19937 random(11);
  uint32_t refused = 0;
  for (int round = 0; round < 150; ++round) {
    // File records, or the indexes and bitmaps behind them.
    const uint64_t sector = mft + random() % 400;
    const std::vector<uint8_t> sound = disk.Read(sector, 1);
    std::vector<uint8_t> damaged = sound;
    // Offsets stay below 500, so the last two bytes, by which NTFS checks a sector of its records,
    // keep their values.
    for (int i = 0; i < 2; ++i) damaged[random() % 500] = random();
    disk.Write(sector, damaged);
    // Errors of the library are counted; an exception of another type gets through and fails the
    // test.
    const auto attempt = [&](auto action) {
      try {
        action();
      } catch (const Common::Error&) {
        ++refused;
      }
    };
    disk.ForgetWrites();
    attempt([&] {
      PartitionInfo info = Place(disk);
      AnalyzePartition(info);
    });
    attempt([&] { Select(disk, all); });
    EXPECT_TRUE(disk.writes().empty());
    // Each round starts from a sound volume, so that damage does not pile up.
    disk.Write(sector, sound);
  }
  // Without some refusals the damage would have missed whatever is read.
  EXPECT_GT(refused, 10u);
}

}  // namespace
}  // namespace resizer
