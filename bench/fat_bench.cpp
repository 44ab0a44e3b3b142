// A FAT volume of 200,000 files analysed, beside fsck.fat, and copied, beside cp of a file that has
// as many bytes as its clusters in use.
#include <benchmark/benchmark.h>

#include <stdexcept>

#include "../tests/fixtures/disk_image.h"
#include "../tests/fixtures/recording_disk.h"
#include "fs_processors/partition_operation.h"

namespace {

using fixtures::RecordingDisk;

constexpr uint64_t kSize = uint64_t{1200} << 20;

// Made by the first benchmark that wants it.
struct ManyFiles : fixtures::DiskImage {
  ManyFiles() : DiskImage(kSize) {
    const bool made =
        Run("mkdir tree; for d in $(seq 200); do mkdir tree/$d; (cd tree/$d; seq 1000 | split -l 1 "
            "-a 3 -d);"
            "done; mkfs.fat -F 32 -s 8 $img; MTOOLS_SKIP_CHECK=1 mcopy -s -i $img tree/* ::/; rm "
            "-r tree");
    if (!made) throw std::runtime_error(output());
  }
};

ManyFiles& Image() {
  static ManyFiles image;
  return image;
}

PartitionInfo WholeDisk(RecordingDisk& disk) {
  PartitionInfo info;
  info.drive = &disk;
  info.sector_size = 512;
  info.sector_count = SectorCount(disk);
  info.probe_mask = ~0u;
  return info;
}

void Analyze(benchmark::State& state) {
  RecordingDisk disk(Image().path());
  for (auto _ : state) {
    PartitionInfo info = WholeDisk(disk);
    resizer::AnalyzePartition(info);
    state.counters["files"] = info.file_count;
  }
}
BENCHMARK(Analyze)->Unit(benchmark::kMillisecond)->UseRealTime();

void FsckFat(benchmark::State& state) {
  Image();
  for (auto _ : state) {
    if (!Image().Run("fsck.fat -n $img")) state.SkipWithError("fsck.fat found faults");
  }
}
BENCHMARK(FsckFat)->Unit(benchmark::kMillisecond)->UseRealTime();

void Copy(benchmark::State& state) {
  RecordingDisk from(Image().path());
  for (auto _ : state) {
    state.PauseTiming();
    RecordingDisk to(kSize / 512);
    state.ResumeTiming();
    PartitionInfo info = WholeDisk(to);
    resizer::CopyPartition(info, WholeDisk(from), {.kind = FileSystemKind::kFat32});
  }
}
BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();

void Cp(benchmark::State& state) {
  RecordingDisk disk(Image().path());
  PartitionInfo info = WholeDisk(disk);
  resizer::AnalyzePartition(info);
  const uint64_t bytes = (info.block_count - info.free_blocks) * info.block_size * 512;
  Image().Run("head -c " + std::to_string(bytes) + " $img > clusters");
  for (auto _ : state) {
    state.PauseTiming();
    Image().Run("rm -f copy");
    state.ResumeTiming();
    Image().Run("cp clusters copy");
  }
  Image().Run("rm -f copy clusters");
}
BENCHMARK(Cp)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
