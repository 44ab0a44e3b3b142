// An NTFS volume of 200,000 files analysed, beside ntfsresize, which looks at file records and
// clusters only; and copied, beside cp of a file that has as many bytes as its clusters in use.
#include <benchmark/benchmark.h>

#include <stdexcept>

#include "../tests/fixtures/disk_image.h"
#include "../tests/fixtures/recording_disk.h"
#include "fs_processors/partition_operation.h"

namespace {

using fixtures::RecordingDisk;

constexpr uint64_t kSize = uint64_t{600} << 20;

// Made by the first benchmark that wants it; takes a minute.
struct ManyFiles : fixtures::DiskImage {
  ManyFiles() : DiskImage(kSize) {
    const bool made = Run("mkntfs -F -Q -q -c 4096 $img && python3 " ZAR_TESTS
                          "/fixtures/ntfs_files.py fill $img 4096 200000");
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

void Ntfsresize(benchmark::State& state) {
  Image();
  for (auto _ : state) {
    if (!Image().Run("ntfsresize --info --force $img")) state.SkipWithError("found faults");
  }
}
BENCHMARK(Ntfsresize)->Unit(benchmark::kMillisecond)->UseRealTime();

void Copy(benchmark::State& state) {
  RecordingDisk from(Image().path());
  for (auto _ : state) {
    state.PauseTiming();
    RecordingDisk to(kSize / 512);
    state.ResumeTiming();
    PartitionInfo info = WholeDisk(to);
    resizer::CopyPartition(info, WholeDisk(from),
                           {.kind = FileSystemKind::kNtfs,
                            .cluster_size = static_cast<uint32_t>(state.range(0)) / 512});
  }
}
BENCHMARK(Copy)->Arg(4096)->Arg(512)->Arg(8192)->Unit(benchmark::kMillisecond)->UseRealTime();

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
