#include "fs_drivers/cached_volume.h"

#include <gtest/gtest.h>

#include <thread>

#include "tests/fixtures/code_of.h"
#include "tests/fixtures/recording_disk.h"

namespace {

using fixtures::CodeOf;
using fixtures::SectorRange;

constexpr uint64_t kStart = 10;  // of the volume on its disk
constexpr uint64_t kMegabyte = 2048;

struct Volume : CachedVolume {
  explicit Volume(fixtures::RecordingDisk& disk)
      : CachedVolume(disk, kStart, Fdisk::SectorCount(disk) - kStart, 16) {}
};

class CachedVolumeTest : public testing::Test {
 protected:
  // Puts `value` into every byte of a cached block.
  BlockRef Change(uint64_t first, uint64_t count, uint8_t value) {
    BlockRef block = volume.GetBlock(first, count);
    volume.PrepareBlockWrite(block);
    std::ranges::fill(block.bytes(), value);
    block.MarkDirty();
    return block;
  }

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
  Change(4, 4, 1);
  std::vector<uint8_t> run(512 * 8, 9);
  volume.ReadSectors(run.data(), 2, 8);  // 2 before the block, the block, 2 behind
  EXPECT_EQ(run[2 * 512 - 1], 0);
  EXPECT_EQ(run[2 * 512], 1);
  EXPECT_EQ(run[6 * 512 - 1], 1);
  EXPECT_EQ(run[6 * 512], 0);

  volume.WriteSectors(std::vector<uint8_t>(512 * 4, 2).data(), 6, 4);
  EXPECT_EQ(OnDisk(7), 0) << "cached sectors wait for the flush";
  EXPECT_EQ(OnDisk(8), 2);
  volume.FlushCache();
  EXPECT_EQ(OnDisk(5), 1);
  EXPECT_EQ(OnDisk(7), 2);
}

TEST_F(CachedVolumeTest, BlocksNeverOverlap) {
  Change(0, 1, 1);
  const BlockRef cluster = volume.GetBlock(0, 8);
  EXPECT_EQ(cluster.bytes().size(), 8 * 512u);
  EXPECT_EQ(cluster.bytes()[0], 1) << "the short block was written before it left";
  EXPECT_EQ(volume.GetBlock(0, 1).bytes().data(), cluster.bytes().data());
  EXPECT_EQ(CodeOf([&] { volume.GetBlock(4, 1); }), file_errors::kFileCorrupted.code);
  EXPECT_EQ(CodeOf([&] { volume.GetBlock(0, 16); }), file_errors::kFileCorrupted.code);
}

TEST_F(CachedVolumeTest, RekeyedBlockIsWrittenToItsNewPlaceOnly) {
  const BlockRef moved = Change(8, 4, 1);
  Change(100, 4, 7);
  volume.RekeyBlock(moved, 100);
  volume.FlushCache();
  EXPECT_EQ(OnDisk(8), 0);
  EXPECT_EQ(OnDisk(100), 1);

  const BlockRef used = volume.GetBlock(200, 4);
  EXPECT_EQ(CodeOf([&] { volume.RekeyBlock(moved, 200); }), file_errors::kFileCorrupted.code);
}

TEST_F(CachedVolumeTest, DroppedBlockIsForgottenUnlessUsed) {
  BlockRef block = Change(8, 4, 1);
  volume.DropBlock(8);
  EXPECT_EQ(Seen(8), 1);
  block = {};
  volume.DropBlock(8);
  EXPECT_EQ(Seen(8), 0);
}

TEST_F(CachedVolumeTest, ReadOnlyDeviceRefusesTheFirstChange) {
  const BlockRef block = volume.GetBlock(8, 4);
  disk.Fail(Fdisk::IoOperation::kWrite);
  EXPECT_EQ(CodeOf([&] { volume.PrepareBlockWrite(block); }), file_errors::kReadOnly.code);
  disk.Fail(Fdisk::IoOperation::kWrite);
  EXPECT_EQ(CodeOf([&] { volume.WriteSectors(block.bytes().data(), 50, 4); }),
            file_errors::kReadOnly.code);
}

TEST_F(CachedVolumeTest, FailedWriteIsReportedAndTriedAgain) {
  for (uint64_t sector : {8, 16, 24}) Change(sector, 1, 1);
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
  for (const bool is_before : {false, true}) {
    const uint64_t other = is_before ? kMap - 1 : kMap + 1;
    Change(kMap, 1, 0b0011).MarkAsAllocationMap();
    Change(other, 1, 1);
    volume.FlushCache();

    Change(kMap, 1, 0b0110);
    Change(other, 1, 2);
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

TEST_F(CachedVolumeTest, SectorsOutsideTheVolumeAreRefused) {
  const uint64_t size = volume.SectorCount();
  std::vector<uint8_t> sectors(2 * 512);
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
  for (uint64_t first = 0; first < 8 * kMegabyte; first += kBlock) Change(first, kBlock, 1);
  EXPECT_EQ(OnDisk(0), 1);
  for (uint64_t first = 0; first < 8 * kMegabyte; first += kBlock) ASSERT_EQ(Seen(first), 1);

  // When that fails, nobody is there to hear it: the next flush tells.
  for (uint64_t first = 0; first < 8 * kMegabyte; first += kBlock) {
    if (first == 2 * kMegabyte) disk.Fail(Fdisk::IoOperation::kWrite, 3);
    Change(first, kBlock, 2);
  }
  EXPECT_EQ(CodeOf([&] { volume.FlushCache(); }), file_errors::kWriteFailed.code);
  for (uint64_t first = 0; first < 8 * kMegabyte; first += kBlock) ASSERT_EQ(OnDisk(first), 2);
  volume.FlushCache();
}

// Several volumes fight for the one budget, each on its own thread.
TEST(CachedVolumesTest, ShareTheirMemoryWithoutHarm) {
  const auto work = [](uint8_t seed) {
    fixtures::RecordingDisk disk(8 * kMegabyte);
    Volume volume(disk);
    uint32_t random = seed;
    std::vector<uint8_t> expected(1000);
    for (int step = 0; step < 4000; ++step) {
      random = random * 1664525 + 1013904223;
      const uint64_t index = (random >> 8) % expected.size();
      const BlockRef block = volume.GetBlock(index * 8, 8);
      ASSERT_EQ(block.bytes()[4095], expected[index]);
      volume.PrepareBlockWrite(block);
      block.bytes()[4095] = expected[index] = static_cast<uint8_t>(random >> 24);
      block.MarkDirty();
    }
    volume.FlushCache();
    for (size_t i = 0; i < expected.size(); ++i) {
      ASSERT_EQ(disk.Read(kStart + i * 8 + 7, 1)[511], expected[i]);
    }
  };
  std::vector<std::thread> threads;
  for (uint8_t seed = 1; seed <= 3; ++seed) threads.emplace_back(work, seed);
  for (std::thread& thread : threads) thread.join();
}

}  // namespace
