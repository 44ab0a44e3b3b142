// Reading a partition of an image from its first sector to its last, next to plain inflate of the
// same chunks.
#include <benchmark/benchmark.h>
#include <zlib.h>

#include <ctime>
#include <filesystem>
#include <fstream>

#include "image_engine/image_interfaces.h"
#include "image_engine/list/image_list_writer.h"
#include "tests/fixtures/memory_file.h"
#include "tests/fixtures/stored_partition.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kSectorSize = 512;
const resizer::ChunkGeometry kGeometry(kSectorSize, 8, 64, 0);  // chunks of 256 KiB

double Seconds(std::clock_t since) {  // of processor time, so that other programs count less
  return static_cast<double>(std::clock() - since) / CLOCKS_PER_SEC;
}

// Texts and programs of this machine.
Bytes FileData() {
  Bytes data;
  for (const char* folder : {"/usr/include", "/usr/bin"}) {
    const size_t end = data.size() + (32 << 20);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
      if (data.size() >= end) break;
      if (entry.is_symlink() || !entry.is_regular_file()) continue;
      std::ifstream file(entry.path(), std::ios::binary);
      data.insert(data.end(), std::istreambuf_iterator<char>(file), {});
    }
    // The last file may run past the end, which is cut off here; min keeps a small folder from
    // being filled up with zeros.
    data.resize(std::min(data.size(), end));
  }
  data.resize(data.size() / kGeometry.chunk_bytes() * kGeometry.chunk_bytes());
  return data;
}

// Builds the image in memory and opens it again for reading. The chunks go first, because
// StorePartition returns the range that the partition's item has to carry; the list goes last.
// After the move the reader has the file, and the writer is not used again.
std::unique_ptr<BackupImageReader> MakeImage(const Bytes& sectors) {
  auto file = std::make_unique<fixtures::MemoryFile>();
  resizer::ImageFileWriter writer(*file);
  resizer::PartitionItem item;
  item.info.file_system_sectors = sectors.size() / kSectorSize;
  item.ranges[resizer::PartitionItem::kChunkIndex] =
      fixtures::StorePartition(writer, kGeometry, resizer::compression::kFast, sectors);
  resizer::ImageStreamInfo info;
  // The point in time is item 0 and the partition item 1, the number that ReadSequentially opens.
  info.items.AppendItem(resizer::ImageItem(resizer::PointInTime{}));
  info.items.AppendItem(resizer::ImageItem(std::move(item)));
  resizer::WriteImageList(writer, info);
  std::unique_ptr<BackupImageReader> image;
  if (CreateBackupImageReader(std::move(file), image)) std::abort();
  return image;
}

// What the image stores, without the bitmaps.
std::vector<Bytes> CompressChunks(const Bytes& sectors) {
  std::vector<Bytes> chunks;
  for (size_t i = 0; i < sectors.size(); i += kGeometry.chunk_bytes()) {
    chunks.push_back(fixtures::MakeChunkRecord(kGeometry, resizer::compression::kFast,
                                               {&sectors[i], kGeometry.chunk_bytes()}));
    // An empty record stays in the list and has no bitmap to cut off; Inflate is not called for
    // it.
    if (!chunks.back().empty()) {
      chunks.back().erase(chunks.back().begin(), chunks.back().begin() + kGeometry.bitmap_bytes());
    }
  }
  return chunks;
}

// Resets the stream instead of setting it up anew, so one inflateInit serves for all chunks.
// Z_FINISH wants the whole chunk in one call: if it doesn't fit the target, the program aborts.
void Inflate(z_stream& stream, Bytes& source, Bytes& target) {
  inflateReset(&stream);
  stream.next_in = source.data();
  stream.avail_in = source.size();
  stream.next_out = target.data();
  stream.avail_out = target.size();
  if (inflate(&stream, Z_FINISH) != Z_STREAM_END) std::abort();
}

void ReadSequentially(benchmark::State& state) {
  const Bytes sectors = FileData();
  const auto image = MakeImage(sectors);
  std::unique_ptr<VirtualPartitionImage> disk;
  if (image->OpenPartitionDisk(1, disk)) std::abort();
  std::vector<Bytes> chunks = CompressChunks(sectors);
  z_stream stream{};
  inflateInit(&stream);

  // In sectors: 4 KiB is 8 of them, so 64 reads fall into one chunk, while a read of 1 MiB takes
  // in four chunks.
  const uint64_t count = state.range(0) / kSectorSize;
  Bytes buffer(state.range(0));
  Bytes chunk_buffer(kGeometry.chunk_bytes());
  double view_seconds = 0;
  double inflate_seconds = 0;
  for (auto _ : state) {
    std::clock_t start = std::clock();
    // Makes only full reads; one that would pass the end of the disk is left out.
    for (uint64_t sector = 0; sector + count <= SectorCount(*disk); sector += count) {
      Common::Error status;
      disk->Io(status, Fdisk::IoOperation::kRead, sector, buffer.data(), count);
      if (status) std::abort();
    }
    view_seconds += Seconds(start);

    state.PauseTiming();
    start = std::clock();
    for (Bytes& chunk : chunks) {
      if (!chunk.empty()) Inflate(stream, chunk, chunk_buffer);
    }
    inflate_seconds += Seconds(start);
    state.ResumeTiming();
  }
  inflateEnd(&stream);
  state.SetBytesProcessed(state.iterations() * sectors.size());
  // Above 1 the reader takes longer than inflate: 1.5 s beside 1.2 s gives 1.25.
  state.counters["time_of_inflate"] = view_seconds / inflate_seconds;
}
BENCHMARK(ReadSequentially)
    ->Arg(4 << 10)
    ->Arg(64 << 10)
    ->Arg(1 << 20)
    ->Unit(benchmark::kMillisecond)
    ->Iterations(10);

}  // namespace
