// A FAT volume of 200,000 files analysed, beside fsck.fat, and copied, beside cp of a file that has
// as many bytes as its clusters in use.
#include <benchmark/benchmark.h>

#include <stdexcept>

#include "partition_bench.h"

namespace {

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

void Analyze(benchmark::State& state) { MeasureAnalysis(state, Image()); }
BENCHMARK(Analyze)->Unit(benchmark::kMillisecond)->UseRealTime();

void FsckFat(benchmark::State& state) {
  Image();
  for (auto _ : state) {
    if (!Image().Run("fsck.fat -n $img")) state.SkipWithError("fsck.fat found faults");
  }
}
BENCHMARK(FsckFat)->Unit(benchmark::kMillisecond)->UseRealTime();

void Copy(benchmark::State& state) {
  MeasureCopy(state, Image(), {.kind = FileSystemKind::kFat32});
}
BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();

void Cp(benchmark::State& state) { MeasureCp(state, Image()); }
BENCHMARK(Cp)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
