// A partition copied sector by sector, beside the plain loop that a user would otherwise write: on
// drives of so many MB/s, 0 for drives that the system's cache holds.
#include <benchmark/benchmark.h>

#include <chrono>
#include <thread>

#include "tests/fixtures/recording_disk.h"
#include "fs_processors/partition_operation.h"
#include "kernel/aligned_buffer.h"

namespace {

using Fdisk::IoOperation;

// Compares resizer::CopyPartition with a loop that reads a megabyte, then writes it. Both run
// between two Drives, which fill themselves before the clock starts and stretch their calls to the
// speed given as the benchmark's argument. Throughput is reported over kSectors, the same amount
// for both.
constexpr uint64_t kSectors = 256 << 11;  // 256 MiB

class Drive : public fixtures::RecordingDisk {
 public:
  explicit Drive(uint64_t speed) : RecordingDisk(kSectors), speed_(speed) {
    const std::vector<uint8_t> megabyte(1 << 20, 0x5a);
    for (uint64_t sector = 0; sector < kSectors; sector += 2048) Write(sector, megabyte);
  }

  void Io(Common::Error& status, IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override {
    const auto start = std::chrono::steady_clock::now();
    RecordingDisk::Io(status, operation, position, buffer, count);
    if (speed_ == 0) return;
    // 1 MB/s is one byte per microsecond, so bytes divided by speed give microseconds: 2048
    // sectors at 500 MB/s take 2097. Counted from the start, so that the real transfer's time is
    // part of it, not added.
    std::this_thread::sleep_until(start + std::chrono::microseconds(count * 512 / speed_));
  }

  // A slowed drive must refuse parallel calls: they would sleep side by side and together exceed
  // its speed.
  bool TakesCallsAtOnce() const override { return speed_ == 0; }

 private:
  const uint64_t speed_;
};

PartitionInfo WholeDrive(Drive& drive) {
  PartitionInfo info;
  info.drive = &drive;
  info.sector_count = info.file_system_sectors = kSectors;
  info.sector_size = 512;
  return info;
}

void CopyPartition(benchmark::State& state) {
  Drive from(state.range(0));
  Drive to(state.range(0));
  for (auto _ : state) {
    // Made anew so that nothing the last copy left in it carries over.
    PartitionInfo target = WholeDrive(to);
    resizer::CopyPartition(target, WholeDrive(from), {});
  }
  state.SetBytesProcessed(state.iterations() * kSectors * 512);
}
BENCHMARK(CopyPartition)->Arg(0)->Arg(500)->Unit(benchmark::kMillisecond)->UseRealTime();

void ReadAndWriteInTurn(benchmark::State& state) {
  Drive from(state.range(0));
  Drive to(state.range(0));
  AlignedBuffer buffer(1 << 20);
  for (auto _ : state) {
    Common::Error status;
    for (uint64_t sector = 0; sector < kSectors; sector += 2048) {
      // One buffer serves both calls, so the waits add up: at 500 MB/s about 4.2 ms per MiB, or
      // 1.07 s for the whole drive.
      from.Io(status, IoOperation::kRead, sector, buffer.data(), 2048);
      to.Io(status, IoOperation::kWrite, sector, buffer.data(), 2048);
    }
  }
  state.SetBytesProcessed(state.iterations() * kSectors * 512);
}
BENCHMARK(ReadAndWriteInTurn)->Arg(0)->Arg(500)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
