#include "fs_processors/block_remap_disk.h"

#include <gtest/gtest.h>

#include <cstring>

#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"
#include "tests/fixtures/recording_disk.h"

namespace resizer {
namespace {

using Fdisk::IoOperation;
using fixtures::RecordingDisk;

constexpr uint64_t kStart = 50;
constexpr uint32_t kBlock = 8;  // sectors

// Its journal replaces the first byte of escaped blocks by 0.
class TestRemapDisk : public BlockRemapDisk {
 public:
  using BlockRemapDisk::BlockRemapDisk;
  int finished = 0;

 protected:
  void UnescapeBlock(uint8_t* block) override { block[0] = block[1]; }
  void FinishReplay() override { ++finished; }
};

// Every sector of block b holds the byte b, but for the first byte of an escaped copy.
void FillBlocks(RecordingDisk& disk) {
  for (uint8_t block = 0; block < 100; ++block) {
    disk.Write(kStart + block * kBlock, std::vector<uint8_t>(kBlock * 512, block));
  }
  std::vector<uint8_t> escaped(512, 91);
  escaped[0] = 0;
  disk.Write(kStart + 91 * kBlock, escaped);
}

RemapTable Journal() {
  RemapTable table;
  table.Add(10, {90});
  table.Add(11, {91, true});
  table.Add(20, {92});
  table.Add(30, {93});
  table.MergePending();
  table.Add(10, {94});
  table.Add(10, {95});  // the later copy holds
  table.Revoke(20);     // drops the copies of both transactions
  table.Add(20, {96});
  table.Revoke(40);
  table.MergePending();
  table.Add(30, {97});  // of a transaction that was never completed
  table.DropPending();
  return table;
}

uint8_t Replayed(uint64_t block) {
  return block == 10 ? 95 : block == 11 ? 91 : block == 30 ? 93 : block;
}

void ExpectReplayed(Fdisk::SimpleDisk& disk) {
  AlignedBuffer buffer(45 * kBlock * 512);
  // Every start and many lengths: reads begin and end within copies, next to them, far from them.
  for (uint64_t first = 9 * kBlock; first < 32 * kBlock; ++first) {
    for (const uint64_t count : {1, 3, 8, 21, 100}) {
      Common::Error status;
      disk.Io(status, IoOperation::kRead, kStart + first, buffer.data(), count);
      ASSERT_FALSE(status);
      for (uint64_t i = 0; i < count; ++i) {
        const uint8_t expected = Replayed((first + i) / kBlock);
        ASSERT_EQ(buffer.data()[i * 512], expected) << first << " + " << i;
        ASSERT_EQ(buffer.data()[i * 512 + 511], expected) << first << " + " << i;
      }
    }
  }
}

TEST(BlockRemapDisk, ReadsAsReplayedAndWritesOnlyOnCommit) {
  RecordingDisk disk(1000);
  FillBlocks(disk);
  disk.ForgetWrites();
  TestRemapDisk replay(disk, kStart, kBlock, Journal());
  ExpectReplayed(replay);
  EXPECT_TRUE(disk.writes().empty());

  disk.Fail(IoOperation::kWrite, 1);
  EXPECT_EQ(replay.CommitReplay().Code(), resizer_errors::kWriteFailed.code);
  EXPECT_EQ(replay.finished, 0);
  ExpectReplayed(replay);

  EXPECT_FALSE(replay.CommitReplay());
  EXPECT_FALSE(replay.CommitReplay());
  EXPECT_EQ(replay.finished, 1);
  ExpectReplayed(replay);
  ExpectReplayed(disk);
  EXPECT_TRUE(
      disk.WroteOnlyWithin({{kStart + 10 * kBlock, 2 * kBlock}, {kStart + 30 * kBlock, kBlock}}));
}

TEST(BlockRemapDisk, RefusesWhatItCannotDo) {
  RecordingDisk disk(1000);
  FillBlocks(disk);
  BlockRemapDisk replay(disk, kStart, kBlock, Journal());
  AlignedBuffer block(kBlock * 512);
  Common::Error status;
  replay.Io(status, IoOperation::kWrite, kStart, block.data(), 1);
  EXPECT_TRUE(status);
  replay.Io(status, IoOperation::kRead, kStart - 1, block.data(), 1);
  EXPECT_TRUE(status);
  replay.Io(status, IoOperation::kRead, kStart + 11 * kBlock, block.data(), 1);  // escaped
  EXPECT_TRUE(status);
  replay.Io(status, IoOperation::kRead, kStart, block.data(), 1);
  EXPECT_FALSE(status);
}

}  // namespace
}  // namespace resizer
