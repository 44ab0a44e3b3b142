/*
 * Puts the ReiserFS support through analysis, journal replay, copies, moves, formatting, refusals
 * and damage. Volumes are mostly made by mkreiserfs and filled by a script; the library works on
 * them through a RecordingDisk, which also shows whether a source was written to. Results are
 * judged by the file system's own checker, and files are read back by an independent reader. The
 * checker replays a pending journal in the image itself, so a test that needs the journal pending
 * must do its work, or read the sectors, before it calls ExpectSound on that image.
 */
#include <gtest/gtest.h>

#include <random>

#include "fs_formats/reiserfs/superblock.h"
#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fs_processors/partition_on_disk.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;

constexpr uint64_t kMiB = 1 << 20;
constexpr ResizeParameters kAsItIs{.kind = FileSystemKind::kReiserFs};

// Judged by reiserfsck, its files read by grub-fstest.
struct ReiserImage : fixtures::DiskImage {
  explicit ReiserImage(uint64_t size) : DiskImage(size) {}

  void Make(const std::string& options) {
    ASSERT_TRUE(Run("mkreiserfs -q -f " + options + " $img")) << output();
  }
  void Fill(int files, const std::string& form = {}) {
    ASSERT_TRUE(Run("python3 -I '" ZAR_TESTS "/fixtures/reiserfs.py' $img " +
                    std::to_string(files) + " " + form))
        << output();
  }
  // Asks for the checker's words besides its exit status. The output stays behind for callers that
  // search it for more, and the image may be changed by a replay.
  void ExpectSound() {
    EXPECT_TRUE(Run("reiserfsck --check -y -q $img")) << output();
    EXPECT_NE(output().find("No corruptions found"), std::string::npos) << output();
  }
  // The names, and checksums of some files: short, long, and with a hole.
  std::string Contents() {
    // Each file goes through `content` rather than a pipe, where the status of md5sum would hide a
    // failed read. The text serves only for comparison with that of another image.
    EXPECT_TRUE(
        Run("grub-fstest \"$PWD/$img\" ls '(loop0)/' '(loop0)/folder/' || exit;"
            "for f in file1 file3 file13 folder/file0 folder/file2; do "
            "grub-fstest \"$PWD/$img\" cat \"(loop0)/$f\" >content || exit; md5sum content; done"))
        << output();
    return output();
  }
};

TEST(ReiserFS, AnalysisCountsWhatIsThere) {
  for (const char* form : {"", "journal"}) {
    SCOPED_TRACE(form);
    ReiserImage image(20 * kMiB);
    image.Make("-l LABEL -b 1024");
    image.Fill(200, form);
    RecordingDisk disk(image.path());
    PartitionInfo info = Place(disk);
    // Comes before the checker, so that with "journal" the counts have to be right while the
    // journal is still pending.
    AnalyzePartition(info);
    EXPECT_EQ(info.kind, FileSystemKind::kReiserFs);
    EXPECT_EQ(info.label, u"LABEL");
    EXPECT_EQ(info.file_count, 200u);
    // The root counts as a folder, so that it and `folder` make two.
    EXPECT_EQ(info.directory_count, 2u);
    image.ExpectSound();
    // Runs after the checker's replay, so its count of free blocks is that of the volume with the
    // journal applied, which the analysis had to foresee.
    ASSERT_TRUE(image.Run("debugreiserfs $img"));
    EXPECT_NE(image.output().find("blocks): " + std::to_string(info.free_blocks)),
              std::string::npos)
        << info.free_blocks << image.output();
  }
}

TEST(ReiserFS, ReplaysTheJournal) {
  ReiserImage image(40 * kMiB);
  image.Make("");
  image.Fill(200, "journal");
  RecordingDisk disk(image.path());
  const PartitionInfo place = Place(disk);
  // The view shows the volume as a replay would leave it, and the disk stays untouched until
  // CommitReplay.
  const std::unique_ptr<BlockRemapDisk> view = GetJournalReplayDisk(place);
  ASSERT_TRUE(view);
  const uint64_t sectors = SectorCount(disk);
  std::vector<uint8_t> contents(sectors * 512);
  Common::Error status;
  view->Io(status, Fdisk::IoOperation::kRead, 0, contents.data(), sectors);
  EXPECT_FALSE(status);
  EXPECT_TRUE(disk.writes().empty());

  // A header that tells nothing: the whole journal is looked through.
  constexpr uint64_t kHeader = (18 + 8192) * 4096;
  const std::vector<uint8_t> told = disk.Read(kHeader / 512, 1);
  disk.Write(kHeader / 512, std::vector<uint8_t>(512));
  const std::unique_ptr<BlockRemapDisk> found = GetJournalReplayDisk(place);
  ASSERT_TRUE(found);
  std::vector<uint8_t> same(contents.size());
  found->Io(status, Fdisk::IoOperation::kRead, 0, same.data(), sectors);
  // The header is put back before the commit, so that the disk is again the one `view` was made
  // from. The second reading saw zeros there, so this sector is mended in it too before the two
  // are compared.
  disk.Write(kHeader / 512, told);
  std::copy_n(told.begin(), told.size(), same.begin() + kHeader);
  EXPECT_TRUE(same == contents);

  // An empty error means success. After the commit there is nothing left to replay, hence no view.
  EXPECT_FALSE(view->CommitReplay());
  EXPECT_EQ(GetJournalReplayDisk(place), nullptr);
  // But for the journal's header nothing differs from the view.
  const std::vector<uint8_t> now = disk.Read(0, sectors);
  EXPECT_TRUE(std::equal(now.begin(), now.begin() + kHeader, contents.begin()));
  EXPECT_TRUE(
      std::equal(now.begin() + kHeader + 4096, now.end(), contents.begin() + kHeader + 4096));
  image.ExpectSound();
  // Had the commit left transactions pending, the checker would have replayed them and said so.
  EXPECT_EQ(image.output().find("Trans replayed"), std::string::npos) << image.output();
}

TEST(ReiserFS, CopiesKeepEveryFile) {
  struct Case {
    const char* options;
    const char* form;
    uint64_t to_size;
  };
  // A smaller target, a much larger one with a pending journal, and blocks of 1024 bytes.
  for (const Case& each :
       {Case{"", "", 38 * kMiB}, Case{"", "journal", 200 * kMiB}, Case{"-b 1024", "", 50 * kMiB}}) {
    SCOPED_TRACE(each.options);
    ReiserImage from(40 * kMiB), to(each.to_size);
    from.Make(each.options);
    from.Fill(400, each.form);
    RecordingDisk source(from.path()), target(to.path());
    PartitionInfo info = Place(target);
    CopyPartition(info, Place(source), kAsItIs);
    // Even a pending journal is not replayed on the source: the copy has to apply it on its way to
    // the target.
    EXPECT_TRUE(source.writes().empty());
    to.ExpectSound();
    from.ExpectSound();  // replays its journal
    EXPECT_EQ(to.Contents(), from.Contents());
    PartitionInfo found = Place(target);
    AnalyzePartition(found);
    // What CopyPartition reports in `info` must be what a fresh analysis finds on the target.
    EXPECT_EQ(found.free_blocks, info.free_blocks);
    EXPECT_EQ(found.smallest_sector_count, info.smallest_sector_count);
  }
}

// Blocks that a disk cannot read any more stay behind; those of the target are sound.
TEST(ReiserFS, LeavesBadBlocksOut) {
  ReiserImage from(40 * kMiB), to(50 * kMiB);
  ASSERT_TRUE(from.Run("seq 9000 9003 > bad; echo 10001 >> bad"));
  from.Make("-B bad");
  struct WornDisk : RecordingDisk {
    using RecordingDisk::RecordingDisk;
    void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
            uint64_t count) override {
      for (const uint64_t bad : {9000, 9001, 9002, 9003, 10001}) {
        // Blocks have 8 sectors, so block 9000 covers sectors 72000 to 72007. A request for 10
        // sectors at 71990 ends just before it and passes; one for 11 fails.
        if (position < (bad + 1) * 8 && position + count > bad * 8) Fail(operation);
      }
      RecordingDisk::Io(status, operation, position, buffer, count);
    }
  } source(from.path());
  RecordingDisk target(to.path());
  PartitionInfo known = Place(source);
  AnalyzePartition(known);
  EXPECT_EQ(known.bad_blocks, 5u);
  PartitionInfo older = known;
  older.bad_blocks = 0;
  // The copy must cope with a place not analysed yet, with one that knows its bad blocks, and with
  // one whose count wrongly says zero.
  for (const PartitionInfo& place : {Place(source), known, older}) {
    PartitionInfo copy = Place(target);
    CopyPartition(copy, place, kAsItIs);
    to.ExpectSound();
    PartitionInfo found = Place(target);
    AnalyzePartition(found);
    EXPECT_EQ(found.bad_blocks, 0u);
    EXPECT_EQ(found.free_blocks, copy.free_blocks);
    // Bad blocks count as used in the source, so the copy uses exactly five fewer. The sizes do
    // not disturb this: one bitmap block covers 32768 blocks, and both volumes have fewer.
    EXPECT_EQ(found.block_count - found.free_blocks, known.block_count - known.free_blocks - 5);
  }
  // From here on only what the refused move writes would be recorded.
  source.ForgetWrites();
  PartitionInfo smaller = known;
  smaller.sector_count -= 800;
  // Source and target are on the same disk here, so the bad blocks cannot be left behind. The
  // refusal has to come before the first write.
  EXPECT_THROW(CopyPartition(smaller, known, kAsItIs), BadBlocks);
  EXPECT_TRUE(source.writes().empty());
}

TEST(ReiserFS, MovesWithinOneDrive) {
  constexpr uint64_t kStart = 800, kSectors = 30000;
  ReiserImage from(kSectors * 512);
  from.Make("-b 1024");
  from.Fill(400, "journal");
  // Read before the checker runs, so that the volume that is moved still has its journal pending,
  // while `contents` comes from the replayed one.
  const std::vector<uint8_t> original = RecordingDisk(from.path()).Read(0, kSectors);
  from.ExpectSound();  // replays its journal
  const std::string contents = from.Contents();
  struct Case {
    uint64_t to_start, to_size;  // in sectors
  };
  // Grows and shrinks in place, then moves down and up over itself. The starts 3 and 10001 are
  // odd, while a block has two sectors.
  for (const Case& each : {Case{800, 60000}, Case{800, 26000}, Case{8, 40000}, Case{1600, 30000},
                           Case{3, 30000}, Case{10001, 30000}}) {
    SCOPED_TRACE(each.to_start);
    ReiserImage to(each.to_size * 512);
    // The farthest target ends at 800 + 60000 sectors, which fits into 61000.
    RecordingDisk disk(61000), target(to.path());
    disk.Write(kStart, original);
    PartitionInfo place = Place(disk);
    place.start_sector = kStart;
    place.sector_count = kSectors;
    PartitionInfo info = Place(disk);
    info.start_sector = each.to_start;
    info.sector_count = each.to_size;
    CopyPartition(info, place, kAsItIs);
    // The start may be moved up by one sector at most. A start moved down would wrap to a huge
    // number and fail as well.
    EXPECT_LT(info.start_sector - each.to_start, 2u);
    target.Write(0, disk.Read(info.start_sector, info.sector_count));
    to.ExpectSound();
    EXPECT_EQ(to.Contents(), contents);
  }
}

TEST(ReiserFS, FormatsWhatItsToolsTakeForSound) {
  struct Case {
    uint64_t size;
    ResizeParameters parameters;
  };
  for (auto& [size, parameters] : {Case{40 * kMiB, kAsItIs}, Case{40 * kMiB, {.cluster_size = 2}},
                                   Case{40 * kMiB, {.smallest_size = true}}, Case{30 * kMiB, {}},
                                   Case{10 * kMiB, {}}, Case{4 * kMiB, {}}}) {
    SCOPED_TRACE(testing::Message() << size << " " << parameters.cluster_size);
    ReiserImage image(size);
    RecordingDisk disk(image.path());
    ResizeParameters wanted = parameters;
    // The cases differ in size and cluster wishes only; kind and label are set here for all of
    // them.
    wanted.kind = FileSystemKind::kReiserFs;
    wanted.set_label = true;
    wanted.label = u"NEW";
    PartitionInfo info = Place(disk);
    FormatPartition(info, wanted);
    image.ExpectSound();
    PartitionInfo found = Place(disk);
    AnalyzePartition(found);
    EXPECT_EQ(found.label, u"NEW");
    EXPECT_EQ(found.directory_count, 1u);
    EXPECT_EQ(found.free_blocks, info.free_blocks);
    wanted.label = u"\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4\u00e4";
    SetVolumeLabel(found, wanted);
    // Each of the nine letters takes two bytes in UTF-8, and the field has 16, so eight remain.
    EXPECT_EQ(Record(disk).label, wanted.label.substr(0, 8));
  }
  RecordingDisk tiny(kMiB / 512);
  PartitionInfo info = Place(tiny);
  // A volume of 1 MiB is refused, while the 4 MiB above still have to work.
  EXPECT_THROW(FormatPartition(info, kAsItIs), FormatImpossible);
}

TEST(ReiserFS, TellsWhatItIsNot) {
  struct Case {
    const char* name;
    size_t offset;
    uint16_t value;
    uint32_t error;
  };
  ReiserImage image(39 * kMiB);
  image.Make("-b 1024");
  RecordingDisk disk(image.path());
  // Sector 128 is at 64 KiB, where the superblock lies.
  const std::vector<uint8_t> sound = disk.Read(128, 1);
  for (const Case& each :
       {Case{"newer version", 72, 3, 0x7000a}, Case{"journal of its own", 57, 0x3372, 0x7000a},
        Case{"other magic", 52, 0, 0x70005}, Case{"block size", 44, 3000, 0x70005},
        Case{"root in the journal", 8, 20, 0x70005},
        Case{"more blocks than there are", 0, 40000, 0x70006}}) {
    SCOPED_TRACE(each.name);
    // Starts from the sound sector each time, so that the cases do not add up.
    std::vector<uint8_t> superblock = sound;
    StoreLe(&superblock[each.offset], each.value);
    disk.Write(128, superblock);
    // Stays 0 if the volume is accepted, which then fails the comparison.
    uint32_t error = 0;
    try {
      OpenProcessor(Place(disk), FileSystemKind::kReiserFs);
    } catch (const Common::Error& thrown) {
      error = thrown.Code();
    }
    EXPECT_EQ(error, each.error);
  }
}

TEST(ReiserFS, DamagedVolumesEndInAnErrorOrStayInBounds) {
  // A fixed seed, so that every run does the same damage.
  std::mt19937 random(7);
  ReiserImage image(12 * kMiB);
  image.Make("-b 1024");
  image.Fill(60, "journal");
  RecordingDisk disk(image.path()), target(SectorCount(disk));
  constexpr uint64_t block = 1024;
  constexpr uint64_t journal = 66 * block;
  const struct {
    uint64_t from, length;  // bytes
  } structures[] = {{65536, 76},
                    {journal, 160},
                    {journal + block, 8 * block},
                    {journal + 8125 * block, 12},
                    {65 * block, block}};
  uint32_t copied = 0;
  constexpr int kRounds = 40;
  for (int round = 0; round < kRounds; ++round) {
    std::vector<std::pair<uint64_t, std::vector<uint8_t>>> saved;
    for (uint32_t flips = 1 + random() % 3; flips > 0; --flips) {
      const auto& structure = structures[random() % std::size(structures)];
      const uint64_t byte = structure.from + random() % structure.length;
      // The sector is saved before each change, so a sector hit twice is saved twice, the second
      // time already damaged.
      saved.emplace_back(byte / 512, disk.Read(byte / 512, 1));
      std::vector<uint8_t> sector = saved.back().second;
      sector[byte % 512] = random();
      disk.Write(byte / 512, sector);
    }
    PartitionInfo place = Place(disk);
    place.kind = FileSystemKind::kReiserFs;
    try {
      GetJournalReplayDisk(place);
      PartitionInfo made = Place(target);
      // Either outcome will do, an error or a copy. The result of a copy is not judged, as the
      // damage may have changed its meaning.
      CopyPartition(made, place, kAsItIs);
      ++copied;
    } catch (const Common::Error&) {
    }
    // Restores from the last to the first, so that a sector hit twice ends with its sound
    // contents.
    for (; !saved.empty(); saved.pop_back()) disk.Write(saved.back().first, saved.back().second);
  }
  // More than 4 of the 40 rounds must get through, or the test would hardly reach the copying.
  EXPECT_GT(copied, kRounds / 10u);
  // Covers what the library does to the source; the changes made through Write above are not meant
  // to show here.
  EXPECT_TRUE(disk.writes().empty());
}

}  // namespace
}  // namespace resizer
