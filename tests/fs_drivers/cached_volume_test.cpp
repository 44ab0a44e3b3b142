/*
 * Checks a cache of disk blocks by comparing what the volume shows (Seen) with what has reached
 * the recording disk (OnDisk). The tests change blocks through Fill, let the disk fail after a
 * chosen number of writes, flush, and look at the state that is left. Much of this is about order:
 * which change may be on the device before which other, and how a change that failed is taken
 * back. A block must be prepared before its bytes are changed and marked dirty afterwards, as Fill
 * does.
 */
#include "fs_drivers/cached_volume.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/fixtures/code_of.h"
#include "tests/fixtures/recording_disk.h"

namespace {

using fixtures::CodeOf;
using fixtures::SectorRange;

// The start is not 0, so mixing up sectors of the volume with those of the disk would show.
constexpr uint64_t kStart = 10;  // of the volume on its disk
// Counted in sectors: 2048 of 512 bytes.
constexpr uint64_t kMegabyte = 2048;

// Covers the disk from kStart to its end and makes SetUnits public, so that tests can choose the
// unit size.
struct Volume : CachedVolume {
  explicit Volume(fixtures::RecordingDisk& disk)
      : CachedVolume(disk, kStart, Fdisk::SectorCount(disk) - kStart, 16) {}
  using CachedVolume::SetUnits;
};

class CachedVolumeTest : public testing::Test {
 protected:
  // Puts `value` into every byte of a cached block.
  BlockRef Fill(uint64_t first, uint64_t count, uint8_t value) {
    BlockRef block = volume.GetBlock(first, count);
    volume.PrepareBlockWrite(block);
    std::ranges::fill(block.bytes(), value);
    block.MarkDirty();
    return block;
  }

  // Fill gives the bytes of a block one value, so the last byte of a sector stands for the whole
  // of it.
  uint8_t OnDisk(uint64_t sector) { return disk.Read(kStart + sector, 1)[511]; }

  uint8_t Seen(uint64_t sector) {
    std::vector<uint8_t> bytes(512);
    volume.ReadSectors(bytes.data(), sector, 1);
    return bytes[511];
  }

  fixtures::RecordingDisk disk{64 * kMegabyte};
  Volume volume{disk};
};

TEST_F(CachedVolumeTest, SectorRunsSeeBlocksAndGoThroughThem) {
  Fill(4, 4, 1);
  std::vector<uint8_t> run(512 * 8, 9);
  volume.ReadSectors(run.data(), 2, 8);  // 2 before the block, the block, 2 behind
  EXPECT_EQ(run[2 * 512 - 1], 0);
  EXPECT_EQ(run[2 * 512], 1);
  EXPECT_EQ(run[6 * 512 - 1], 1);
  EXPECT_EQ(run[6 * 512], 0);

  // Sectors 6 to 9 are written. 6 and 7 belong to the cached block 4 to 7 and change only there,
  // while 8 and 9 go straight to the disk.
  volume.WriteSectors(std::vector<uint8_t>(512 * 4, 2).data(), 6, 4);
  EXPECT_EQ(OnDisk(7), 0) << "cached sectors wait for the flush";
  EXPECT_EQ(OnDisk(8), 2);
  volume.FlushCache();
  EXPECT_EQ(OnDisk(5), 1);
  EXPECT_EQ(OnDisk(7), 2);
}

// Whatever begins or ends within a sector or a unit, the bytes beside it stay as they are.
TEST_F(CachedVolumeTest, BytesAreReadAndWrittenFromAnywhere) {
  // Units begin at sector 3 and have 2048 bytes. The longest write ends at 3000 + 8000 = 11000,
  // within the 12288 bytes of the six units.
  constexpr uint64_t kUnits = 3, kUnit = 4 * 512, kSize = 6 * kUnit;
  volume.SetUnits(4, kUnits);
  std::vector<uint8_t> expected(kSize);
  uint8_t value = 0;
  for (const uint64_t from : {0, 1, 512, 700, 2048, 3000}) {
    for (const uint64_t size : {1, 512, 600, 1500, 2048, 2049, 5120, 8000}) {
      const std::vector<uint8_t> bytes(size, ++value);
      volume.WriteBytes(kUnits * 512 + from, bytes);
      std::ranges::copy(bytes, expected.begin() + from);
      std::vector<uint8_t> seen(kSize - from);
      volume.ReadBytes(kUnits * 512 + from, seen);
      ASSERT_TRUE(std::ranges::equal(seen, std::span(expected).subspan(from)))
          << from << " " << size;
      // Flushing only after each third write lets the others meet blocks that still hold unwritten
      // changes.
      if (value % 3 == 0) volume.FlushCache();
    }
  }
  volume.FlushCache();
  EXPECT_EQ(disk.Read(kStart + kUnits, kSize / 512), expected);
}

// What grows by small pieces is neither read nor written for each of them.
TEST_F(CachedVolumeTest, PartsOfNewUnitsWaitInTheirBlock) {
  volume.SetUnits(8);
  Fill(0, 1, 1);  // the volume takes writes
  volume.FlushCache();
  disk.ForgetWrites();
  // If a part of a unit were completed by reading the rest from the disk, it would fail from here
  // on.
  disk.FailForGood(Fdisk::IoOperation::kRead);
  const std::vector<uint8_t> bytes(100, 2);
  // 40 writes of 100 bytes fill 4000 of the unit's 4096 bytes, so it never becomes full and has to
  // wait for the flush.
  for (uint64_t done = 0; done < 8 * 512 - 100; done += 100) {
    volume.WriteBytes(8 * 512 + done, bytes, CachedVolume::Fill::kNone);
  }
  EXPECT_TRUE(disk.writes().empty());
  volume.FlushCache();
  EXPECT_THAT(disk.writes(), testing::ElementsAre(SectorRange{kStart + 8, 8}));
}

TEST_F(CachedVolumeTest, BlocksNeverOverlap) {
  Fill(0, 1, 1);
  // A longer block with the same start replaces the short one, which nobody holds any more.
  const BlockRef cluster = volume.GetBlock(0, 8);
  EXPECT_EQ(cluster.bytes().size(), 8 * 512u);
  EXPECT_EQ(cluster.bytes()[0], 1) << "the short block was written before it left";
  // A shorter request with the same start gets the larger block that is there.
  EXPECT_EQ(volume.GetBlock(0, 1).bytes().data(), cluster.bytes().data());
  // A start inside a cached block is refused, and so is growing a block while `cluster` still
  // refers to it.
  EXPECT_EQ(CodeOf([&] { volume.GetBlock(4, 1); }), file_errors::kFileCorrupted.code);
  EXPECT_EQ(CodeOf([&] { volume.GetBlock(0, 16); }), file_errors::kFileCorrupted.code);
}

TEST_F(CachedVolumeTest, DroppedBlockIsForgottenUnlessUsed) {
  BlockRef block = Fill(8, 4, 1);
  // The block is still held, so dropping it does nothing. Once it is released, the change that was
  // never written is lost and the disk's 0 is seen.
  volume.DropBlock(8);
  EXPECT_EQ(Seen(8), 1);
  block = {};
  volume.DropBlock(8);
  EXPECT_EQ(Seen(8), 0);
}

TEST_F(CachedVolumeTest, ReadOnlyDeviceRefusesTheFirstChange) {
  const BlockRef block = volume.GetBlock(8, 4);
  disk.Fail(Fdisk::IoOperation::kWrite);
  // The failure shows before a byte is changed, so preparing the first change must already try a
  // write on the device.
  EXPECT_EQ(CodeOf([&] { volume.PrepareBlockWrite(block); }), file_errors::kReadOnly.code);
  disk.Fail(Fdisk::IoOperation::kWrite);
  EXPECT_EQ(CodeOf([&] { volume.WriteSectors(block.bytes().data(), 50, 4); }),
            file_errors::kReadOnly.code);
}

TEST_F(CachedVolumeTest, FailedWriteIsReportedAndTriedAgain) {
  for (uint64_t sector : {8, 16, 24}) Fill(sector, 1, 1);
  // One write passes and the next fails: that is sector 16, as the three are not neighbours and go
  // out one by one.
  disk.Fail(Fdisk::IoOperation::kWrite, 1);
  EXPECT_EQ(CodeOf([&] { volume.FlushCache(); }), file_errors::kWriteFailed.code);
  EXPECT_EQ(OnDisk(8), 1);
  EXPECT_EQ(OnDisk(16), 0);
  EXPECT_EQ(OnDisk(24), 1) << "the others are written all the same";
  volume.FlushCache();
  EXPECT_EQ(OnDisk(16), 1);
}

// Wherever the writes end, nothing refers to a unit that counts as free.
TEST_F(CachedVolumeTest, AllocationMapsAreNeverBehind) {
  constexpr uint64_t kMap = 100;
  // The other block lies once behind the map and once before it, so sorting by sector alone would
  // break one of the two cases.
  for (const bool is_before : {false, true}) {
    const uint64_t other = is_before ? kMap - 1 : kMap + 1;
    Fill(kMap, 1, 0b0011).MarkAsAllocationMap();
    Fill(other, 1, 1);
    volume.FlushCache();

    // A set bit is a unit in use. From 0b0011 to 0b0110, bit 0 is freed and bit 2 is taken. The
    // map goes out first as 0b0111 with both, then the other block, and only then the map without
    // bit 0.
    Fill(kMap, 1, 0b0110);
    Fill(other, 1, 2);
    disk.FailForGood(Fdisk::IoOperation::kWrite, 1);
    EXPECT_EQ(CodeOf([&] { volume.FlushCache(); }), file_errors::kWriteFailed.code);
    EXPECT_EQ(OnDisk(other), 1);
    EXPECT_EQ(OnDisk(kMap), 0b0111);
    disk.FailForGood(Fdisk::IoOperation::kWrite, 1);
    EXPECT_EQ(CodeOf([&] { volume.FlushCache(); }), file_errors::kWriteFailed.code);
    EXPECT_EQ(OnDisk(other), 2);
    EXPECT_EQ(OnDisk(kMap), 0b0111);
    disk.Heal();
    volume.FlushCache();
    EXPECT_EQ(OnDisk(kMap), 0b0110);
  }
}

TEST_F(CachedVolumeTest, ChangesAreWholeOrUndone) {
  Fill(8, 1, 1);
  const uint64_t undone = volume.undone();
  volume.Change([&] {
    Fill(8, 1, 2);
    // The inner change is undone by itself: sector 8 returns to the outer change's 2, and sector
    // 16 to 0.
    EXPECT_THROW(volume.Change([&] {
      Fill(8, 1, 3);
      Fill(16, 1, 3);
      throw Common::Error(Here(), file_errors::kDiskFull);
    }),
                 Common::Error);
    EXPECT_EQ(Seen(8), 2);
    EXPECT_EQ(Seen(16), 0);
    // The count grows with an undone change, which lets others notice that what they read may no
    // longer hold.
    EXPECT_GT(volume.undone(), undone);
    volume.FlushCache();
    EXPECT_EQ(OnDisk(8), 1) << "what was there before the change";
  });
  volume.FlushCache();
  EXPECT_EQ(OnDisk(8), 2);
  EXPECT_EQ(OnDisk(16), 0);
}

// Until then, the device may lead to what the next change takes.
TEST_F(CachedVolumeTest, WhatWasUndoneGoesBackBeforeTheNextChange) {
  Fill(4, 1, 1);
  volume.FlushCache();
  const auto failing = [&] {
    volume.Change([&] {
      Fill(4, 1, 2);
      // This brings the changes so far to the device in the middle of a change, so undoing them in
      // memory is not enough.
      volume.StoreSteps();
      throw Common::Error(Here(), file_errors::kDiskFull);
    });
  };
  EXPECT_EQ(CodeOf(failing), file_errors::kDiskFull.code);
  EXPECT_EQ(OnDisk(4), 2);
  // This change does not touch sector 4, yet the old value 1 must be on the device before it is
  // over.
  volume.Change([&] { Fill(8, 1, 3); });
  EXPECT_EQ(OnDisk(4), 1);
}

// Neither of the two blocks could go first: each state on the device is one that was there before.
TEST_F(CachedVolumeTest, WhatWasUndoneGoesBackTheWayItCame) {
  using State = std::pair<uint8_t, uint8_t>;
  // The way back is {2,1}, {1,1}, {1,0}, {0,0}. Writing the final 0 to either block at once would
  // give {0,1} or {2,0}, and neither was there before.
  const std::vector<State> states = {{0, 0}, {1, 0}, {1, 1}, {2, 1}};
  Fill(0, 1, 1);  // the volume takes writes
  for (uint64_t last = 0; last < 4; ++last) {
    const auto failing = [&] {
      volume.Change([&] {
        for (const auto& [one, other] : states) {
          Fill(4, 1, one);
          Fill(8, 1, other);
          volume.StoreSteps();
        }
        throw Common::Error(Here(), file_errors::kDiskFull);
      });
    };
    EXPECT_EQ(CodeOf(failing), file_errors::kDiskFull.code);
    // Going back takes three writes, so `last` stops it before each of them and finally lets it
    // finish.
    disk.FailForGood(Fdisk::IoOperation::kWrite, last);
    CodeOf([&] { volume.FlushCache(); });
    EXPECT_THAT(states, testing::Contains(State(OnDisk(4), OnDisk(8)))) << last;
    disk.Heal();
    volume.FlushCache();
    EXPECT_EQ(State(OnDisk(4), OnDisk(8)), State(0, 0));
  }
}

// A name leads to an inode. Whichever write is the last, no state that must not be is on the disk.
TEST_F(CachedVolumeTest, StepsReachTheDeviceInTheirOrder) {
  constexpr uint64_t kInode = 100, kName = 8;
  disk.ForgetWrites();
  // Each round lets one more write through, so the disk stops at a different point on the way
  // there and back.
  for (uint64_t last = 0; last < 12; ++last) {
    Fill(kInode, 1, 0);
    Fill(kName, 1, 0);
    volume.FlushCache();
    disk.FailForGood(Fdisk::IoOperation::kWrite, last);
    try {
      volume.Change([&] {
        Fill(kInode, 1, 1);
        // What was changed before this call must reach the device before what is changed after it.
        // The inode comes first when the name is made and last when it goes.
        volume.KeepOrder();
        Fill(kName, 1, 1);
      });
      volume.Change([&] {  // and back
        Fill(kName, 1, 0);
        volume.KeepOrder();
        Fill(kInode, 1, 0);
        // In even rounds the way back is itself undone, which must keep to the same rule.
        if (last % 2 == 0) throw Common::Error(Here(), file_errors::kDiskFull);
      });
    } catch (const Common::Error&) {
    }
    // A name of 1 with an inode of 0 would lead to nothing, so the inode's value must never be the
    // smaller one.
    EXPECT_GE(OnDisk(kInode), OnDisk(kName)) << last;
    EXPECT_GE(Seen(kInode), Seen(kName)) << last;
    try {
      volume.FlushCache();
    } catch (const Common::Error&) {
    }
    EXPECT_GE(OnDisk(kInode), OnDisk(kName)) << last;
    disk.Heal();
    volume.FlushCache();
    EXPECT_EQ(OnDisk(kInode), Seen(kInode)) << last;
    EXPECT_EQ(OnDisk(kName), Seen(kName)) << last;
  }
}

TEST_F(CachedVolumeTest, NeighboursGoOutInOneWrite) {
  // 13 is next to 12 but was changed after 20. It goes out behind 20 in a write of its own, so the
  // order of the changes is kept.
  for (uint64_t sector : {10, 11, 12, 20, 13}) Fill(sector, 1, 1);
  disk.ForgetWrites();
  volume.FlushCache();
  EXPECT_THAT(disk.writes(),
              testing::ElementsAre(SectorRange{kStart + 10, 3}, SectorRange{kStart + 20, 1},
                                   SectorRange{kStart + 13, 1}));
}

TEST_F(CachedVolumeTest, SectorsThatWereGivenUpWaitForTheWayThereToGo) {
  constexpr uint64_t kWay = 8, kThing = 100;
  Fill(kWay, 1, 1);
  volume.FlushCache();
  volume.Change([&] {
    Fill(kWay, 1, 0);
    // Gives up sectors 100 to 107, to which the way on the disk still leads until the change is
    // written.
    volume.ReleaseSectors(kThing, 8);
  });
  const std::vector<uint8_t> sector(512, 1);
  volume.WriteSectors(sector.data(), kThing + 8, 1);
  EXPECT_EQ(OnDisk(kWay), 1);
  // Sector 107 is one of those given up, so the cleared way must be written first. Sector 108
  // above was not, and caused no flush.
  volume.WriteSectors(sector.data(), kThing + 7, 1);
  EXPECT_EQ(OnDisk(kWay), 0);
}

TEST_F(CachedVolumeTest, SectorsOutsideTheVolumeAreRefused) {
  const uint64_t size = volume.SectorCount();
  std::vector<uint8_t> sectors(2 * 512);
  // The first run ends one sector too far and the second begins there. With the third, first + 2
  // overflows; with the last, adding kStart gives exactly 0 and would reach the start of the disk.
  for (uint64_t first : {size - 1, size, ~uint64_t{0}, ~uint64_t{0} - kStart + 1}) {
    EXPECT_EQ(CodeOf([&] { volume.GetBlock(first, 2); }), file_errors::kFileCorrupted.code);
    EXPECT_EQ(CodeOf([&] { volume.ReadSectors(sectors.data(), first, 2); }),
              file_errors::kFileCorrupted.code);
    EXPECT_EQ(CodeOf([&] { volume.WriteSectors(sectors.data(), first, 2); }),
              file_errors::kFileCorrupted.code);
  }
  EXPECT_TRUE(disk.writes().empty());
}

TEST_F(CachedVolumeTest, ChangesLeaveMemoryWhenTheBudgetIsSpent) {
  constexpr uint64_t kBlock = 128;
  // 128 blocks of 64 KiB make 8 MiB, more than the cache keeps, so the first ones are written
  // without a flush.
  for (uint64_t first = 0; first < 8 * kMegabyte; first += kBlock) Fill(first, kBlock, 1);
  EXPECT_EQ(OnDisk(0), 1);
  for (uint64_t first = 0; first < 8 * kMegabyte; first += kBlock) ASSERT_EQ(Seen(first), 1);

  // When that fails, nobody is there to hear it: the next flush tells.
  for (uint64_t first = 0; first < 8 * kMegabyte; first += kBlock) {
    // The failure happens while Fill makes room, and Fill does not throw for it.
    if (first == 2 * kMegabyte) disk.Fail(Fdisk::IoOperation::kWrite, 3);
    Fill(first, kBlock, 2);
  }
  EXPECT_EQ(CodeOf([&] { volume.FlushCache(); }), file_errors::kWriteFailed.code);
  // The flush reported the error but also wrote again what had failed. The flush after it must not
  // throw, as the error is told once.
  for (uint64_t first = 0; first < 8 * kMegabyte; first += kBlock) ASSERT_EQ(OnDisk(first), 2);
  volume.FlushCache();
}

}  // namespace
