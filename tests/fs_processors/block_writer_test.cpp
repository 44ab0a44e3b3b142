// Block writers at work in the plainest copy, sector by sector.
#include "fs_processors/block_writer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <vector>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "tests/fixtures/recording_disk.h"

namespace resizer {
namespace {

using Fdisk::IoOperation;

// Counted in sectors of 512 bytes: 10 << 11 is 20480 sectors.
constexpr uint64_t kSectors = 10 << 11;  // 10 MiB

// Watches from inside Io whether calls overlap or go backwards, and can raise a cancel flag on the
// way. The counters are atomic because a drive that takes calls at once may be entered by several
// threads.
class Drive : public fixtures::RecordingDisk {
 public:
  explicit Drive(bool takes_calls_at_once)
      : RecordingDisk(kSectors), takes_calls_at_once_(takes_calls_at_once) {}

  bool TakesCallsAtOnce() const override { return takes_calls_at_once_; }

  void Io(Common::Error& status, IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override {
    // The count stays raised until the disk's own Io is done, so a second call that comes in
    // meanwhile sees 2.
    if (++callers_ > 1) overlapped_ = true;
    const bool has_position = operation != IoOperation::kCommit;
    // The exchange stores the new position and returns the one before in a single step. 100 after
    // 300 counts as going back; the same position twice does not.
    if (has_position && position < last_position_.exchange(position)) went_back_ = true;
    if (cancel && position >= kSectors / 2) *cancel = true;
    RecordingDisk::Io(status, operation, position, buffer, count);
    --callers_;
  }

  // Holds for one copy only: nothing resets the last position, so a second copy that starts again
  // at sector 0 counts as going back.
  bool took_turns() const { return !overlapped_ && !went_back_; }

  CancelFlag* cancel = nullptr;  // set halfway

 private:
  const bool takes_calls_at_once_;
  std::atomic<int> callers_ = 0;
  std::atomic<uint64_t> last_position_ = 0;
  std::atomic<bool> overlapped_ = false;
  std::atomic<bool> went_back_ = false;
};

// With blocks of one sector, the block count and the sector count are the same number. The info
// only points to the drive, which has to outlive it.
PartitionInfo WholeDrive(Drive& drive) {
  PartitionInfo info;
  info.drive = &drive;
  info.sector_size = 512;
  info.sector_count = info.file_system_sectors = info.block_count = kSectors;
  info.block_size = 1;
  return info;
}

// Turns a thrown error into its code, with 0 for success, so that the tests can compare plain
// numbers.
uint32_t Copy(Drive& from, Drive& to, ProgressCallback* progress = nullptr,
              CancelFlag* cancel = nullptr) {
  PartitionInfo source = WholeDrive(from);
  source.cancel = cancel;
  PartitionInfo target = WholeDrive(to);
  ResizeParameters parameters;
  parameters.progress = progress;
  try {
    CopyPartition(target, source, parameters);
  } catch (const Common::Error& error) {
    return error.Code();
  }
  return 0;
}

// By which of the drives take calls at once.
class BlockWriterTest : public testing::TestWithParam<std::tuple<bool, bool>> {
 protected:
  Drive from_{std::get<0>(GetParam())};
  Drive to_{std::get<1>(GetParam())};

  // Takes the number of writes in an undisturbed copy as the number of pieces, then forgets them
  // so that the next count starts at zero.
  uint64_t CountPieces() {
    EXPECT_EQ(Copy(from_, to_), 0u);
    const uint64_t pieces = to_.writes().size();
    to_.ForgetWrites();
    return pieces;
  }
};

TEST_P(BlockWriterTest, CopiesEverythingAndTellsHowFarItIs) {
  struct Positions : ProgressCallback {
    void Report(uint32_t position, uint32_t, uint64_t, uint64_t) override {
      all.push_back(position);
    }
    std::vector<uint32_t> all;
  } positions;
  // Marks sectors 0, 500 and so on up to 20000 with the values 1 to 41. None is zero and no two
  // are alike, so a lost or misplaced sector shows.
  for (uint64_t sector = 0; sector < kSectors; sector += 500) {
    from_.Write(sector, std::vector<uint8_t>(512, sector / 500 + 1));
  }
  EXPECT_EQ(Copy(from_, to_, &positions), 0u);
  EXPECT_EQ(to_.Read(0, kSectors), from_.Read(0, kSectors));
  EXPECT_TRUE(std::ranges::is_sorted(positions.all));
  EXPECT_EQ(positions.all.back(), 1000u);
  // Order is demanded only of a drive that does not take calls at once.
  EXPECT_TRUE(from_.TakesCallsAtOnce() || from_.took_turns());
  EXPECT_TRUE(to_.TakesCallsAtOnce() || to_.took_turns());
}

TEST_P(BlockWriterTest, EndsSoonAfterAFailure) {
  const uint64_t pieces = CountPieces();
  // Of pieces that are read at once, a later one may be the one that fails.
  for (const uint64_t piece : {uint64_t{0}, pieces / 2, pieces - 1}) {
    SCOPED_TRACE(piece);
    to_.ForgetWrites();
    from_.Fail(IoOperation::kRead, piece);
    EXPECT_EQ(Copy(from_, to_), resizer_errors::kReadFailed.code);
    // The piece that failed to be read cannot be written, hence pieces - 1. A target that takes
    // turns stops earlier: of 10 pieces with piece 5 failing, at most 6 are written.
    EXPECT_LE(to_.writes().size(), to_.TakesCallsAtOnce() ? pieces - 1 : piece + 1);

    to_.ForgetWrites();
    to_.Fail(IoOperation::kWrite, piece);
    EXPECT_EQ(Copy(from_, to_), resizer_errors::kWriteFailed.code);
    EXPECT_LE(to_.writes().size(), to_.TakesCallsAtOnce() ? pieces - 1 : piece + 1);
  }
}

TEST_P(BlockWriterTest, EndsSoonAfterACancel) {
  const uint64_t pieces = CountPieces();
  CancelFlag cancel = false;
  // Attached only after the counting, since that copy also passes the middle and would have set
  // the flag.
  to_.cancel = &cancel;
  EXPECT_EQ(Copy(from_, to_, nullptr, &cancel), resizer_errors::kCanceled.code);
  // Leaves room for pieces that were already under way: of 20 pieces, at most 13 are written.
  EXPECT_LE(to_.writes().size(), pieces / 2 + 3);
}

INSTANTIATE_TEST_SUITE_P(Drives, BlockWriterTest,
                         testing::Combine(testing::Bool(), testing::Bool()));

}  // namespace
}  // namespace resizer
