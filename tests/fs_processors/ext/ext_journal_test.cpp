// Journals that wait to be replayed, against what the system's own checker makes of them.
#include <gtest/gtest.h>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "kernel/aligned_buffer.h"
#include "tests/fs_processors/ext/ext_images.h"
#include "tests/fs_processors/partition_on_disk.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;

// A log of eight transactions in blocks of 1 KiB: copies, one that looks like a block of the log,
// blocks that are revoked and written again.
class DirtyImage : public ExtImage {
 public:
  DirtyImage(const std::string& format, const std::string& journal)
      : ExtImage(16 * kMiB, "-b 1024 -J size=1 " + format) {
    // The tool's oldest kind of checksum is wrong where a transaction only revokes.
    const std::string and_then = journal == "-c" ? " " : "; echo jw ";
    const bool made = Run(
        "seq 9999 | head -c 8192 > eight && tr 0-9 a-j < eight | head -c 1024 > one &&"
        "{ printf '\\300\\073\\071\\230'; tail -c 1020 one; } > escaped &&"
        "b=$(debugfs -R 'bmap /sub/big 0' $img 2>/dev/null) && { echo jo " +
        journal +
        "; echo jw -b $b-$((b+7)) eight; echo jw -b $((b+20)) escaped; echo jw -b $((b+21)) one;"
        "echo jw -r $((b+21)),$((b+2))" +
        and_then + "-b $((b+23)) one; echo jw -b $((b+2)) one; echo jw -r $((b+24))" + and_then +
        "-b $((b+25)) escaped; echo jc; } > log &&"
        "debugfs -w -f log $img");
    if (!made) throw std::runtime_error(output());
    RunChecker();
    Run("debugfs -w -R 'feature -metadata_csum' $img && debugfs -R 'bmap <8> 0' $img 2>/dev/null");
    journal_ = std::stoull(output().substr(output().rfind('\n', output().size() - 2) + 1));
  }

  // Makes what ExpectSameAsChecker expects. File systems with metadata_csum are none for this
  // library, but only they can have the newer checksums; so the feature goes afterwards.
  void RunChecker() {
    Run("cp $img expected.img && e2fsck -y -E journal_only expected.img;"
        "debugfs -w -R 'feature -metadata_csum' expected.img");
  }

  // Block `block` of the journal, which lies in one piece.
  uint64_t Find(uint64_t block) const { return (journal_ + block) * 2; }

  // Everything but the superblock, which the checker leaves its own marks in.
  static std::vector<uint8_t> Contents(const std::string& path) {
    RecordingDisk disk(path);
    std::vector<uint8_t> contents = disk.Read(0, SectorCount(disk));
    std::fill_n(contents.begin() + 1024, 1024, 0);
    return contents;
  }

  static size_t CountDifferentBlocks(std::span<const uint8_t> a, std::span<const uint8_t> b) {
    size_t count = 0;
    for (size_t at = 0; at < a.size(); at += 1024) {
      count += !std::ranges::equal(a.subspan(at, 1024), b.subspan(at, 1024));
    }
    return count;
  }

  void ExpectSameAsChecker() {
    RecordingDisk disk(path());
    const auto replay = GetJournalReplayDisk(Place(disk));
    ASSERT_NE(replay, nullptr);
    Common::Error status;
    AlignedBuffer buffer(SectorCount(disk) * 512);
    replay->Io(status, Fdisk::IoOperation::kRead, 0, buffer.data(), SectorCount(disk));
    EXPECT_FALSE(status);
    EXPECT_TRUE(disk.writes().empty());
    EXPECT_FALSE(replay->CommitReplay());
    const std::string expected = path().substr(0, path().rfind('/')) + "/expected.img";
    EXPECT_EQ(Contents(path()), Contents(expected));
    // The journal's own superblock still told of the log.
    std::fill_n(buffer.data() + 1024, 1024, 0);
    EXPECT_EQ(CountDifferentBlocks(buffer, Contents(expected)), 1u);
    EXPECT_EQ(GetJournalReplayDisk(Place(disk)), nullptr);
  }

 private:
  uint64_t journal_ = 0;
};

TEST(ExtJournal, IsReplayedAsTheCheckerDoes) {
  const std::string plain = "-t ext4 -O ^64bit,^metadata_csum,uninit_bg";
  const std::string checked = "-t ext4 -O 64bit,metadata_csum";
  for (const auto& [format, journal] :
       {std::pair(plain, ""), std::pair(plain, "-c"), std::pair(checked, "-c -v 2"),
        std::pair(checked, "-c -v 3"), std::pair(std::string("-t ext3"), "")}) {
    SCOPED_TRACE(format + " " + journal);
    DirtyImage(format, journal).ExpectSameAsChecker();
  }
}

// A host that stops within a commit leaves blocks of it that were never written, or not to the end.
TEST(ExtJournal, AnUnfinishedTransactionIsDropped) {
  constexpr uint64_t kLastDescriptor = 27, kLastCopy = 28, kLastCommit = 29;
  for (const uint64_t torn : {kLastDescriptor, kLastCopy, kLastCommit}) {
    SCOPED_TRACE(torn);
    DirtyImage image("-t ext4 -O 64bit,metadata_csum", "-c -v 3");
    RecordingDisk disk(image.path());
    std::vector<uint8_t> block = disk.Read(image.Find(torn), 2);
    std::ranges::fill(std::span(block).subspan(512), 0x55);
    disk.Write(image.Find(torn), block);
    if (torn != kLastCommit) {
      EXPECT_THROW(GetJournalReplayDisk(Place(disk)), UnfinishedTransactions) << "it is complete";
      disk.Write(image.Find(kLastCommit), std::vector<uint8_t>(1024));
    }
    image.Run("debugfs -w -R 'feature metadata_csum' $img");
    image.RunChecker();
    image.Run("debugfs -w -R 'feature -metadata_csum' $img");
    image.ExpectSameAsChecker();
  }
}

// The log begins near the end of the journal and goes on at its start; the last commit is missing.
TEST(ExtJournal, IsReplayedAroundItsEnd) {
  DirtyImage image("-t ext4 -O ^metadata_csum,uninit_bg", "");
  RecordingDisk disk(image.path());
  constexpr uint64_t kLength = 1024;
  constexpr uint64_t kLog = 28;
  constexpr uint64_t kStart = kLength - 12;
  std::vector<std::vector<uint8_t>> log;
  for (uint64_t block = 1; block <= kLog; ++block) log.push_back(disk.Read(image.Find(block), 2));
  for (uint64_t i = 0; i < kLog; ++i) {
    disk.Write(image.Find(1 + (kStart - 1 + i) % (kLength - 1)), log[i]);
  }
  std::vector<uint8_t> superblock = disk.Read(image.Find(0), 2);
  superblock[30] = kStart >> 8;
  superblock[31] = kStart & 0xff;
  disk.Write(image.Find(0), superblock);
  image.RunChecker();
  image.ExpectSameAsChecker();
}

TEST(ExtJournal, IsRefusedWhenItCannotBeTrusted) {
  struct Damage {
    const char* name;
    uint64_t block;
    size_t offset;
    uint8_t value;
  };
  const Damage damages[] = {
      {"start behind the end", 0, 29, 1},
      {"length", 0, 17, 1},
      {"unknown feature", 0, 43, 0x40},
      {"copy for a block that is none", 1, 12, 0x7f},
      {"contents of a checked copy", 2, 100, 0xff},
  };
  DirtyImage image("-t ext4 -O ^64bit,^metadata_csum,uninit_bg", "-c");
  RecordingDisk disk(image.path());
  for (const Damage& damage : damages) {
    SCOPED_TRACE(damage.name);
    const std::vector<uint8_t> sound = disk.Read(image.Find(damage.block), 2);
    std::vector<uint8_t> block = sound;
    block[damage.offset] = damage.value;
    disk.Write(image.Find(damage.block), block);
    EXPECT_THROW(GetJournalReplayDisk(Place(disk)), UnfinishedTransactions);
    disk.Write(image.Find(damage.block), sound);
  }
  EXPECT_NE(GetJournalReplayDisk(Place(disk)), nullptr);
  EXPECT_TRUE(disk.writes().empty());
}

// Blocks that only revoke, all of one transaction, all around the ring.
TEST(ExtJournal, MayNotGoOnForEver) {
  DirtyImage image("-t ext4 -O ^metadata_csum,uninit_bg", "");
  RecordingDisk disk(image.path());
  std::vector<uint8_t> revoke = disk.Read(image.Find(1), 2);
  revoke[7] = 5;
  for (uint64_t block = 1; block < 1024; ++block) disk.Write(image.Find(block), revoke);
  EXPECT_THROW(GetJournalReplayDisk(Place(disk)), UnfinishedTransactions);
}

// A copy holds what the journal knows, and its own journal is empty.
TEST(ExtJournal, IsReplayedIntoACopy) {
  DirtyImage image("-t ext3", "");
  RecordingDisk disk(image.path());
  ExtImage copy(24 * kMiB);
  RecordingDisk to(copy.path());
  PartitionInfo target = Place(to);
  ResizeParameters parameters;
  parameters.kind = FileSystemKind::kExt3;
  CopyPartition(target, Place(disk), parameters);
  EXPECT_TRUE(disk.writes().empty());
  EXPECT_TRUE(copy.IsClean()) << copy.output();
  image.Run("e2fsck -y -E journal_only $img");
  EXPECT_EQ(copy.Describe("/sub/big"), image.Describe("/sub/big"));
}

// Who takes unchanged files from this backup would get their older blocks.
TEST(ExtJournal, FilesWithNewerBlocksInItHaveNoDigest) {
  DirtyImage image("-t ext3", "");
  RecordingDisk disk(image.path());
  const auto number_of = [&](const std::string& path) {
    image.Run("debugfs -R 'stat " + path + "' $img 2>/dev/null | sed -n 's/^Inode: *//p'");
    return std::stoull(image.output()) - 1;
  };
  IncrementalHash state;
  DetectProcessor(Place(disk))->GetIncrementalHash(state);
  EXPECT_FALSE(state.previous_hashed.Test(number_of("/sub/big")));
  EXPECT_TRUE(state.previous_hashed.Test(number_of("/out/file")));
}

}  // namespace
}  // namespace resizer
