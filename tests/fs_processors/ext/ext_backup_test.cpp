// What a backup asks of an ext partition, and what is made of it when some files were left out.
#include <gtest/gtest.h>

#include <functional>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "tests/fs_processors/ext/ext_images.h"
#include "tests/fs_processors/partition_on_disk.h"
#include "tests/fs_processors/snapshot_on_disk.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;
using Verdict = FileFilter::Verdict;

// Some tests pick a format by its index, so the order matters: the last one has blocks of 4096
// bytes, on which the numbers in those tests rest.
constexpr const char* kFormats[] = {
    "-t ext2 -b 1024 -O ^sparse_super,^resize_inode",
    "-t ext4 -b 1024 -J size=1 -O ^64bit,^metadata_csum,uninit_bg",
    "-t ext4 -b 4096 -J size=4 -O 64bit,^metadata_csum,uninit_bg",
};

// Lets a test decide about each entry with a function. The path is noted before the function is
// asked, so even an entry whose verdict ends the traversal is in the list.
class Chooser : public FileFilter {
 public:
  explicit Chooser(std::function<Verdict(BackupFileInfo&)> choose) : choose_(std::move(choose)) {}
  Verdict Filter(BackupFileInfo& entry) override {
    seen.emplace_back(entry.GetEntryPath());
    return choose_(entry);
  }
  std::vector<std::u16string> seen;

 private:
  const std::function<Verdict(BackupFileInfo&)> choose_;
};

// Only what a backup stores comes back; the rest is something else.
void FillOthers(RecordingDisk& disk, const Bitmap& stored, uint32_t block_size, uint8_t value) {
  // The block size is counted in sectors: blocks of 4096 bytes have a size of 8, and 8 * 512 gives
  // one block of filler. The same factor turns a block number into its sector below.
  const std::vector<uint8_t> filler(size_t{block_size} * 512, value);
  for (uint64_t block = 0; block < stored.count(); ++block) {
    if (!stored.Test(block)) disk.Write(block * block_size, filler);
  }
}

// Plays a backup and its restore on one disk: choose files, wipe what would not be stored, fix up,
// then spoil whatever was neither stored nor written. The kept files must read as before and the
// left out ones must be gone.
TEST(ExtBackup, KeepsExactlyTheChosenFiles) {
  for (const char* format : kFormats) {
    SCOPED_TRACE(format);
    ExtImage image(12 * kMiB, format);
    const std::string stay = "/sub /sub/deep /sub/deep/sparse /short /pipe /hard";
    image.Run(
        "for path in /sub/deep/sparse /hard; do echo \"cat $path\"; done | debugfs -f - $img");
    // Kept as a copy, because later commands put their own output in its place.
    const std::string contents = image.output();

    RecordingDisk disk(image.path());
    const auto processor = DetectProcessor(Place(disk));
    Chooser chooser([](BackupFileInfo& entry) {
      const std::u16string_view path = entry.GetEntryPath();
      if (path == u"/out" || path == u"/sub/long" || path == u"/sub/big") return Verdict::kLeaveOut;
      return path == u"/many" ? Verdict::kKeepOnlyEntry : Verdict::kKeep;
    });
    processor->TraverseFiles(chooser, 5, false);
    EXPECT_TRUE(std::ranges::count(chooser.seen, u"/sub/deep/sparse") == 1);
    // A folder that is left out takes its contents along without the filter being asked about
    // them.
    EXPECT_TRUE(std::ranges::count(chooser.seen, u"/out/file") == 0);
    const Bitmap kept = processor->TakeExclusions();
    const uint32_t block_size = processor->info().block_size;
    Bitmap stored = processor->GetUsedBlocks();
    FillOthers(disk, stored, block_size, 0);
    // Drops the writes of the filling, so that the list below holds only what the fixup wrote.
    disk.ForgetWrites();

    FixupPartitionWithExclusions(Place(disk), ForMount(processor->GetKind()), kept);
    // Restored onto a used disk, the archive brings only blocks that somebody wrote.
    for (const fixtures::SectorRange& write : disk.writes()) {
      // Turns sectors into blocks, with the end excluded: at 8 sectors a block, 16 sectors from
      // sector 80 on mark blocks 10 and 11.
      stored.SetRange(write.position / block_size, (write.position + write.count) / block_size,
                      true);
    }
    // The first filling was zeros, which could pass for an empty table. Other bytes reveal a block
    // that the fixup relies on but neither found in the backup nor wrote.
    FillOthers(disk, stored, block_size, 0xa5);
    EXPECT_TRUE(image.IsClean()) << image.output();
    image.Run(
        "for path in /sub/deep/sparse /hard; do echo \"cat $path\"; done | debugfs -f - $img");
    EXPECT_EQ(image.output(), contents);
    image.Run(
        "for path in /out /sub/big /sub/long /many/a-rather-long-name-7; do"
        " echo \"stat $path\"; done | debugfs -f - $img 2>&1 | grep -c 'File not found'");
    // Missing are /out, /sub/long and the file in /many, of which only the folder's entry was
    // kept. /sub/big was left out too, but is still found because /hard names the same file.
    EXPECT_EQ(image.output(), "3\n");
    // A file that is kept under one name keeps the others in folders that are kept.
    EXPECT_TRUE(image.Run("debugfs -R 'stat /hard' $img | grep 'Links: 2 '")) << image.output();
  }
}

// A volume that was frozen for the backup may know better what is in use.
TEST(ExtBackup, AsksAFrozenVolumeForItsBlocks) {
  for (const char* format : kFormats) {
    SCOPED_TRACE(format);
    ExtImage image(12 * kMiB, format);
    RecordingDisk disk(image.path());
    const Bitmap expected = DetectProcessor(Place(disk))->GetUsedBlocks();
    SnapshotOnDisk volume(disk);
    PartitionInfo place = Place(disk);
    place.drive = &volume;
    const auto processor = DetectProcessor(place);
    // The volume has no bitmap to give yet, and the processor must say so instead of quietly
    // falling back on its own.
    EXPECT_THROW(processor->GetUsedBlocksWithSnapshot(), SnapshotError);

    volume.used_blocks = Bitmap(expected.count());
    // Claims that every block is in use, far more than the file system itself says.
    volume.used_blocks.SetRange(0, expected.count(), true);
    const Bitmap all = processor->GetUsedBlocksWithSnapshot();
    EXPECT_GT(all.CountSetBits(), expected.CountSetBits());
    const bool has_unwritten_tables =
        std::string_view(format).find("uninit_bg") != std::string::npos;
    // With uninit_bg, some blocks remain unset although the volume claims them all; without it the
    // bitmap comes back full.
    EXPECT_EQ(all.CountSetBits() < all.count(), has_unwritten_tables);
    volume.used_blocks.Clear(1);  // a superblock or descriptors
    EXPECT_THROW(processor->GetUsedBlocksWithSnapshot(), CorruptBlockBitmap);
  }
}

TEST(ExtBackup, StoresAllThatIsInUse) {
  for (const char* format : kFormats) {
    SCOPED_TRACE(format);
    ExtImage image(12 * kMiB, format);
    const std::string files = image.Describe();
    RecordingDisk disk(image.path());
    const auto processor = DetectProcessor(Place(disk));
    // Spoils every block that the backup would not store. If one of them mattered, the description
    // below would differ or the analysis would throw.
    FillOthers(disk, processor->GetUsedBlocks(), processor->info().block_size, 0xa5);
    FixupPartition(Record(disk), ForMount(processor->GetKind()));
    EXPECT_EQ(image.Describe(), files);
    // The analysis needs an info that it can change; this one lives until the end of the
    // statement.
    AnalyzePartition(*std::make_unique<PartitionInfo>(Place(disk)));
  }
}

// A selection from an archive may be anything.
TEST(ExtBackup, RefusesASelectionBeforeItWrites) {
  ExtImage image(12 * kMiB, kFormats[2]);
  RecordingDisk disk(image.path());
  const PartitionInfo info = Record(disk);
  const auto try_with = [&](const Bitmap& kept) {
    EXPECT_THROW(FixupPartitionWithExclusions(Place(disk), ForMount(info.kind), kept),
                 Common::Error);
    // The disk may not have been touched by the time the error arrives, or a bad selection would
    // cost the restored data.
    EXPECT_TRUE(disk.writes().empty());
  };
  // Eight records too short for this file system.
  try_with(Bitmap(info.record_count - 8));
  // This one has the right length but holds a single file and none of the folders that lead to it.
  Bitmap without_parents(info.record_count);
  image.Run(
      "debugfs -R 'stat /sub/deep/sparse' $img 2>/dev/null | sed -n 's/^Inode: "
      "\\([0-9]*\\).*/\\1/p'");
  // Inodes are numbered from 1 and bits from 0, so inode 12 has bit 11.
  without_parents.Set(std::stoull(image.output()) - 1);
  try_with(without_parents);
}

TEST(ExtBackup, TellsWhatAFilterMayAsk) {
  ExtImage image(12 * kMiB, kFormats[2]);
  RecordingDisk disk(image.path());
  Chooser chooser([](BackupFileInfo& entry) {
    // The number that was handed to FilterFiles below comes back with each entry.
    EXPECT_EQ(entry.GetEntryNumber(), 77u);
    if (entry.GetEntryPath() == u"/sub/big") {
      EXPECT_EQ(entry.name(), u"big");
      EXPECT_EQ(entry.kind(), object_kind::file);
      // The output of seq 60000: 9 numbers of 2 bytes with their line ends, 90 of 3, 900 of 4,
      // 9000 of 5 and 50001 of 6.
      EXPECT_EQ(entry.size(), 348894u);
      // The bits of a regular file, 0100000, together with the 4751 that chmod set.
      EXPECT_EQ(entry.mode(), 0104751u);
      // Neither this id nor the group's fits in 16 bits, so the upper halves must be read as well.
      EXPECT_EQ(entry.owner_id(), 70000u);
      EXPECT_EQ(entry.group_id(), 80000u);
      EXPECT_EQ(entry.link_count(), 3u);
      EXPECT_EQ(entry.allocated_size() % 4096, 0u);
      EXPECT_GE(entry.allocated_size(), entry.size());
    }
    // A verdict outside the known ones, given for /pipe, must end the traversal as a cancel does.
    return entry.kind() == object_kind::fifo ? static_cast<Verdict>(-1) : Verdict::kKeepWhole;
  });
  EXPECT_THROW(FilterFiles(Place(disk), chooser, 77), Canceled);
  EXPECT_EQ(std::ranges::count(chooser.seen, u"/lost+found"), 0);
}

TEST(ExtBackup, FindsUnchangedFilesByTheirDigests) {
  ExtImage image(12 * kMiB, kFormats[2]);
  RecordingDisk disk(image.path());
  // Each call starts with a new processor, so what one run knows of the run before comes through
  // the state alone.
  const auto hash = [&](IncrementalHash& state) {
    const auto processor = DetectProcessor(Place(disk));
    processor->SetHashChunkSize(8);
    processor->GetIncrementalHash(state);
    return processor->TakeMetadataBitmaps();
  };
  const auto block_of = [&](const std::string& path) {
    image.Run("debugfs -R 'bmap " + path + " 0' $img 2>/dev/null");
    return std::stoull(image.output());
  };
  IncrementalHash state;
  const MetadataBitmaps bitmaps = hash(state);
  // A digest takes 16 bytes, and there is one for each bit that is set in the bitmap of what was
  // hashed.
  EXPECT_EQ(state.digests.size(), 16 * state.previous_hashed.CountSetBits());
  // The first run has nothing to compare with.
  EXPECT_EQ(state.unchanged_blocks.CountSetBits(), 0u);
  EXPECT_TRUE(bitmaps.metadata.Test(block_of("/many")));
  EXPECT_FALSE(bitmaps.metadata.Test(block_of("/sub/big")));
  // Chunks are 8 blocks long, so the file's first block starts one, the next does not, and the one
  // 8 further on does again.
  EXPECT_TRUE(bitmaps.chunk_starts.Test(block_of("/sub/big")));
  EXPECT_FALSE(bitmaps.chunk_starts.Test(block_of("/sub/big") + 1));
  EXPECT_TRUE(bitmaps.chunk_starts.Test(block_of("/sub/big") + 8));

  // A new modification time makes a file count as changed; a new access time does not.
  ASSERT_TRUE(
      image.Run("printf 'sif /out/file mtime @5\\nsif /sub/big atime @5\\n' |"
                "debugfs -w -f - $img"));
  hash(state);
  EXPECT_TRUE(state.unchanged_blocks.Test(block_of("/sub/big")));
  EXPECT_FALSE(state.unchanged_blocks.Test(block_of("/out/file")));

  // One byte less and the length no longer fits the bitmap, so the state is not used for
  // comparing.
  state.digests.pop_back();  // no longer of use
  hash(state);
  EXPECT_EQ(state.unchanged_blocks.CountSetBits(), 0u);
}

}  // namespace
}  // namespace resizer
