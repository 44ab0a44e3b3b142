// The codecs of an image's data, next to zlib.
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <vector>

#include "image_engine/compressor.h"
#include "image_engine/streams/chunk_index.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr size_t kChunkSize = 256 << 10;

double Seconds(std::clock_t since) {  // of processor time, so that other programs count less
  return static_cast<double>(std::clock() - since) / CLOCKS_PER_SEC;
}

// Files of this machine as a file system keeps them: each begins a block. As much from each
// folder, so that texts and programs both count.
Bytes FileSystemData() {
  constexpr size_t kBlockSize = 4096;
  constexpr size_t kSizeOfEach = 32 << 20;
  Bytes data;
  for (const char* folder : {"/usr/include", "/usr/lib", "/usr/bin", "/usr/share"}) {
    const size_t end = data.size() + kSizeOfEach;
    const auto options = std::filesystem::directory_options::skip_permission_denied;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, options)) {
      // Looked at before each file, so the last one may run over the end by less than 1 MiB.
      if (data.size() >= end) break;
      // is_regular_file follows links, so links are turned away first; else one file could count
      // twice.
      if (entry.is_symlink() || !entry.is_regular_file()) continue;
      std::ifstream file(entry.path(), std::ios::binary);
      Bytes content(std::min<size_t>(entry.file_size(), 1 << 20));
      file.read(reinterpret_cast<char*>(content.data()), content.size());
      // gcount is 0 for a file that can't be opened, which then adds nothing.
      data.insert(data.end(), content.begin(), content.begin() + file.gcount());
      data.resize((data.size() + kBlockSize - 1) / kBlockSize * kBlockSize);
    }
  }
  // CompressChunks takes a full chunk at each step and would read past the end if a part of one
  // were left.
  data.resize(data.size() / kChunkSize * kChunkSize);
  return data;
}

// Compresses all chunks and answers their size.
size_t CompressChunks(resizer::Compressor& compressor, const Bytes& data, Bytes& room) {
  size_t size = 0;
  for (size_t i = 0; i < data.size(); i += kChunkSize) {
    size += compressor.Process({&data[i], kChunkSize}, room);
  }
  return size;
}

void FastDeflate(benchmark::State& state) {
  const Bytes data = FileSystemData();
  const auto fast = resizer::CreateCompressor(resizer::compression::kFast);
  const auto zlib = resizer::CreateCompressor(resizer::compression::kZlib + 1);
  // Both codecs write to this one buffer, each chunk over the one before, so it has to hold the
  // worst case of either.
  Bytes room(std::max(fast->MaxOutputSize(kChunkSize), zlib->MaxOutputSize(kChunkSize)));

  double fast_seconds = 0;
  double zlib_seconds = 0;
  size_t fast_size = 0;
  size_t zlib_size = 0;
  for (auto _ : state) {
    std::clock_t start = std::clock();
    fast_size = CompressChunks(*fast, data, room);
    fast_seconds += Seconds(start);

    // zlib runs in the same round but outside the library's time; the counters rest on the two
    // sums kept here.
    state.PauseTiming();
    start = std::clock();
    zlib_size = CompressChunks(*zlib, data, room);
    zlib_seconds += Seconds(start);
    state.ResumeTiming();
  }
  state.SetBytesProcessed(state.iterations() * data.size());
  state.counters["speed_of_zlib_1"] = zlib_seconds / fast_seconds;
  state.counters["size_of_zlib_1"] = static_cast<double>(fast_size) / zlib_size;
  state.counters["size_of_data"] = static_cast<double>(fast_size) / data.size();
}
// Fixed, as the library would choose the number by the fast codec's time alone, without the paused
// zlib.
BENCHMARK(FastDeflate)->Unit(benchmark::kMillisecond)->Iterations(5);

// The index of a partition of 1 TiB: chunks of many sizes, one behind the other.
void LoadChunkIndex(benchmark::State& state) {
  const auto count = static_cast<size_t>(state.range(0));
  // Twelve planes of count bytes. The first eight stay zero; the last four hold the sizes, lowest
  // byte first. The first size is 81,985 or 0x14041, so planes 8, 9 and 10 begin with 0x41, 0x40
  // and 0x01.
  Bytes planes(12 * count);
  uint32_t random = 1;
  for (size_t i = 0; i < count; ++i) {
    random = random * 1664525 + 1013904223;
    // The shift leaves 18 bits, so sizes run from 20,000 to 282,143. The sequence wraps at 32 bits
    // and is the same in each run.
    const uint32_t size = 20'000 + (random >> 14);
    for (size_t byte = 0; byte < 4; ++byte) planes[(8 + byte) * count + i] = size >> 8 * byte;
  }
  const auto compressor = resizer::CreateCompressor(resizer::compression::kFast);
  Bytes table(compressor->MaxOutputSize(planes.size()));
  table.resize(compressor->Process(planes, table));

  double load_seconds = 0;
  double inflate_seconds = 0;
  for (auto _ : state) {
    std::clock_t start = std::clock();
    benchmark::DoNotOptimize(resizer::DecodeChunkTable(table, count, resizer::compression::kFast));
    load_seconds += Seconds(start);

    state.PauseTiming();
    start = std::clock();
    // Not zeroed, so that the clock holds no needless pass over 48 MiB.
    const auto target = std::make_unique_for_overwrite<uint8_t[]>(planes.size());
    uLongf size = planes.size();
    uncompress(target.get(), &size, table.data(), table.size());
    benchmark::DoNotOptimize(target);
    inflate_seconds += Seconds(start);
    state.ResumeTiming();
  }
  state.counters["time_of_inflate"] = load_seconds / inflate_seconds;
}
// 4,194,304 chunks of 256 KiB make the 1 TiB.
BENCHMARK(LoadChunkIndex)->Arg(4 << 20)->Unit(benchmark::kMillisecond);

}  // namespace
