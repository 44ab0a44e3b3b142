// Restoring a partition and checking its image, next to plain decompression of the same chunks on
// one thread. "speedup" is how many times as fast the library is; "work" the processor time that all
// its threads take together, as a multiple of the plain one's, which other programs disturb less.
#include <benchmark/benchmark.h>
#include <libdeflate.h>

#include <chrono>
#include <ctime>
#include <filesystem>
#include <fstream>

#include "image_engine/image_interfaces.h"
#include "image_engine/list/image_list_writer.h"
#include "tests/fixtures/memory_file.h"
#include "tests/fixtures/stored_partition.h"

namespace {

using Bytes = std::vector<uint8_t>;
using Clock = std::chrono::steady_clock;

constexpr uint32_t kSectorSize = 512;
constexpr size_t kSize = 256 << 20;
const resizer::ChunkGeometry kGeometry(kSectorSize, 8, 64, 0);  // chunks of 256 KiB

// Wall time, unlike std::clock, which adds up the processor time of the threads.
double Seconds(Clock::time_point since) {
  return std::chrono::duration<double>(Clock::now() - since).count();
}

// Texts and programs of this machine, again and again.
Bytes FileData() {
  Bytes data;
  while (data.size() < kSize) {
    for (const char* folder : {"/usr/include", "/usr/bin"}) {
      const size_t end = data.size() + (32 << 20);
      for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        if (data.size() >= end) break;
        if (entry.is_symlink() || !entry.is_regular_file()) continue;
        std::ifstream file(entry.path(), std::ios::binary);
        data.insert(data.end(), std::istreambuf_iterator<char>(file), {});
      }
    }
  }
  // The passes stop at or beyond 256 MiB; cutting to that size gives exactly 1024 chunks and the
  // sector count that Image and Sink use.
  data.resize(kSize);
  return data;
}

// Takes what is written to it and keeps nothing.
class Sink : public Fdisk::SimpleDisk {
 public:
  Sink() { SetSize(kSectorSize, kSize / kSectorSize); }
  // Reports success at once for each call, so that Restore measures the library's own work and no
  // disk.
  void Io(Common::Error& status, Fdisk::IoOperation, uint64_t, void*, uint64_t) override {
    status = {};
  }
};

// Holds the same data twice: as an image for the library, and as bare chunks, compressed with the
// same method, for the plain decoder.
struct Image {
  Image() {
    const Bytes sectors = FileData();
    auto file = std::make_unique<fixtures::MemoryFile>();
    resizer::ImageFileWriter writer(*file);
    resizer::PartitionItem item;
    item.info.file_system_sectors = kSize / kSectorSize;
    item.ranges[resizer::PartitionItem::kChunkIndex] =
        fixtures::StorePartition(writer, kGeometry, resizer::compression::kZlib + 6, sectors);
    resizer::ImageStreamInfo info;
    info.items.AppendItem(resizer::ImageItem(resizer::PointInTime{}));
    info.items.AppendItem(resizer::ImageItem(std::move(item)));
    resizer::WriteImageList(writer, info);
    if (CreateBackupImageReader(std::move(file), reader)) std::abort();
    for (size_t at = 0; at < kSize; at += kGeometry.chunk_bytes()) {
      chunks.push_back(fixtures::Compress(resizer::compression::kZlib + 6,
                                          std::span(sectors).subspan(at, kGeometry.chunk_bytes())));
    }
  }

  // Setting up the decoder counts too. The null asks for no output size, so libdeflate expects
  // each chunk to fill data exactly.
  double DecompressOnOneThread() const {
    const auto start = Clock::now();
    libdeflate_decompressor* const decoder = libdeflate_alloc_decompressor();
    Bytes data(kGeometry.chunk_bytes());
    for (const Bytes& chunk : chunks) {
      libdeflate_zlib_decompress(decoder, chunk.data(), chunk.size(), data.data(), data.size(),
                                 nullptr);
    }
    libdeflate_free_decompressor(decoder);
    return Seconds(start);
  }

  // A const Image still hands out a reader that can be changed, since const stops at the pointer.
  std::unique_ptr<BackupImageReader> reader;
  std::vector<Bytes> chunks;
};

template <typename Work>
void Compare(benchmark::State& state, Work work) {
  // Made once for each type of Work. The lambdas of Restore and Check have types of their own, so
  // each benchmark builds an image of its own, before its loop begins.
  static const Image image;
  double ours = 0, plain = 0;
  std::clock_t our_work = 0, plain_work = 0;
  for (auto _ : state) {
    const auto start = Clock::now();
    std::clock_t before = std::clock();
    if (work(*image.reader)) state.SkipWithError("failed");
    our_work += std::clock() - before;
    ours += Seconds(start);
    state.PauseTiming();
    before = std::clock();
    plain += image.DecompressOnOneThread();
    plain_work += std::clock() - before;
    state.ResumeTiming();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * kSize));
  // With 0.8 s plain and 0.2 s ours the speedup is 4; if our threads used 0.88 s of processor time
  // beside 0.8 s, work is 1.1.
  state.counters["speedup"] = plain / ours;
  state.counters["work"] = static_cast<double>(our_work) / static_cast<double>(plain_work);
}

void Restore(benchmark::State& state) {
  Compare(state, [](BackupImageReader& image) {
    Sink sink;
    PartitionPlace place;
    // The place only points to the sink, which therefore has to live until the restore returns.
    place.drive = &sink;
    place.sector_count = kSize / kSectorSize;
    return image.RestorePartitionSectors(1, place, {});
  });
}
// By default the processor time of the calling thread alone would decide the number of rounds, and
// that misses what other threads do.
BENCHMARK(Restore)->UseRealTime()->Unit(benchmark::kMillisecond);

void Check(benchmark::State& state) {
  Compare(state, [](BackupImageReader& image) { return image.CheckArchive({}); });
}
BENCHMARK(Check)->UseRealTime()->Unit(benchmark::kMillisecond);

}  // namespace
