// An NTFS volume of 200,000 files analysed, beside ntfsresize, which looks at file records and
// clusters only; and copied, beside cp of a file that has as many bytes as its clusters in use.
#include <benchmark/benchmark.h>

#include <stdexcept>

#include "partition_bench.h"

namespace {

constexpr uint64_t kSize = uint64_t{600} << 20;

// Made by the first benchmark that wants it; takes a minute.
struct ManyFiles : fixtures::DiskImage {
  ManyFiles() : DiskImage(kSize) {
    const bool made = Run("mkntfs -F -Q -q -c 4096 $img && python3 " ZAR_TESTS
                          "/fixtures/ntfs_files.py fill $img 4096 200000");
    if (!made) throw std::runtime_error(output());
    CacheInLargePieces(*this);
  }
};

ManyFiles& Image() {
  static ManyFiles image;
  return image;
}

void Analyze(benchmark::State& state) { MeasureAnalysis(state, Image()); }
BENCHMARK(Analyze)->Unit(benchmark::kMillisecond)->UseRealTime();

void Ntfsresize(benchmark::State& state) {
  Image();
  for (auto _ : state) {
    if (!Image().Run("ntfsresize --info --force $img")) state.SkipWithError("found faults");
  }
}
BENCHMARK(Ntfsresize)->Unit(benchmark::kMillisecond)->UseRealTime();

void Copy(benchmark::State& state) {
  MeasureCopy(
      state, Image(),
      {.kind = FileSystemKind::kNtfs, .cluster_size = static_cast<uint32_t>(state.range(0)) / 512});
}
BENCHMARK(Copy)->Arg(4096)->Arg(512)->Arg(8192)->Unit(benchmark::kMillisecond)->UseRealTime();

void Cp(benchmark::State& state) { MeasureCp(state, Image()); }
BENCHMARK(Cp)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
