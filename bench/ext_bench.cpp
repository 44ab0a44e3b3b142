// An ext4 volume of 500,000 files analysed, beside e2fsck.
#include <benchmark/benchmark.h>

#include <stdexcept>

#include "partition_bench.h"

namespace {

// Made by the first benchmark that wants it; takes some minutes.
struct ManyFiles : fixtures::DiskImage {
  ManyFiles() : DiskImage(uint64_t{3} << 30) {
    const bool made = Run(
        "for i in $(seq 1000); do mkdir -p tree/$i && echo $i > tree/$i/1 &&"
        "(cd tree/$i && touch $(seq -f 'file-with-a-name-%g' 499)); done &&"
        "mke2fs -q -F -t ext4 -N 600000 -O ^metadata_csum,uninit_bg -d tree $img && rm -r tree");
    if (!made) throw std::runtime_error(output());
  }
};

ManyFiles& Image() {
  static ManyFiles image;
  return image;
}

void Analyze(benchmark::State& state) { MeasureAnalysis(state, Image()); }
BENCHMARK(Analyze)->Unit(benchmark::kMillisecond)->UseRealTime();

void E2fsck(benchmark::State& state) {
  Image();
  for (auto _ : state) {
    if (!Image().Run("e2fsck -fn $img")) state.SkipWithError("found faults");
  }
}
BENCHMARK(E2fsck)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
