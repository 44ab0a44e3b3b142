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

constexpr uint64_t kPieces = 40;
constexpr uint64_t kPieceSectors = BlockWriter::kPieceBytes / 512;
constexpr uint64_t kSectors = kPieces * kPieceSectors;

class Drive : public fixtures::RecordingDisk {
 public:
  explicit Drive(bool takes_calls_at_once)
      : RecordingDisk(kSectors), takes_calls_at_once_(takes_calls_at_once) {}

  bool TakesCallsAtOnce() const override { return takes_calls_at_once_; }

  void Io(Common::Error& status, IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override {
    if (++callers_ > 1) overlapped_ = true;
    if (position < last_position_.exchange(position)) went_back_ = true;
    if (cancel && position >= kSectors / 2) *cancel = true;
    RecordingDisk::Io(status, operation, position, buffer, count);
    --callers_;
  }

  bool took_turns() const { return !overlapped_ && !went_back_; }

  CancelFlag* cancel = nullptr;  // set halfway

 private:
  const bool takes_calls_at_once_;
  std::atomic<int> callers_ = 0;
  std::atomic<uint64_t> last_position_ = 0;
  std::atomic<bool> overlapped_ = false;
  std::atomic<bool> went_back_ = false;
};

PartitionInfo WholeDrive(Drive& drive) {
  PartitionInfo info;
  info.drive = &drive;
  info.sector_size = 512;
  info.sector_count = info.file_system_sectors = info.block_count = kSectors;
  info.block_size = 1;
  return info;
}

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

  // When the access for this piece fails. Only drives that see the pieces in turn make it certain
  // that none behind it is written.
  uint64_t MostWrites(uint64_t piece) const {
    return to_.TakesCallsAtOnce() ? kPieces - 1 : piece;
  }
};

TEST_P(BlockWriterTest, CopiesEverythingAndTellsHowFarItIs) {
  struct Positions : ProgressCallback {
    void Report(uint32_t position, uint32_t, uint64_t, uint64_t) override {
      all.push_back(position);
    }
    std::vector<uint32_t> all;
  } positions;
  for (uint64_t piece = 0; piece < kPieces; ++piece) {
    from_.Write(piece * kPieceSectors + piece, std::vector<uint8_t>(512, piece + 1));
  }
  EXPECT_EQ(Copy(from_, to_, &positions), 0u);
  EXPECT_EQ(to_.Read(0, kSectors), from_.Read(0, kSectors));
  EXPECT_TRUE(std::ranges::is_sorted(positions.all));
  EXPECT_EQ(positions.all.back(), 1000u);
  EXPECT_TRUE(from_.TakesCallsAtOnce() || from_.took_turns());
  EXPECT_TRUE(to_.TakesCallsAtOnce() || to_.took_turns());
}

TEST_P(BlockWriterTest, EndsSoonAfterAFailure) {
  for (const uint64_t piece : {uint64_t{0}, kPieces / 2, kPieces - 1}) {
    SCOPED_TRACE(piece);
    to_.ForgetWrites();
    from_.Fail(IoOperation::kRead, piece);
    EXPECT_EQ(Copy(from_, to_), resizer_errors::kReadFailed.code);
    EXPECT_LE(to_.writes().size(), MostWrites(piece));

    to_.ForgetWrites();
    to_.Fail(IoOperation::kWrite, piece);
    EXPECT_EQ(Copy(from_, to_), resizer_errors::kWriteFailed.code);
    EXPECT_LE(to_.writes().size(), MostWrites(piece));
  }
}

TEST_P(BlockWriterTest, EndsSoonAfterACancel) {
  CancelFlag cancel = false;
  to_.cancel = &cancel;
  EXPECT_EQ(Copy(from_, to_, nullptr, &cancel), resizer_errors::kCanceled.code);
  EXPECT_LE(to_.writes().size(), kPieces / 2 + 3);
}

INSTANTIATE_TEST_SUITE_P(Drives, BlockWriterTest,
                         testing::Combine(testing::Bool(), testing::Bool()));

}  // namespace
}  // namespace resizer
