// What it costs to make a stored partition of a terabyte writable. Its chunks stay where they are;
// written is the tree that tells where each of them lies.
//
// The argument is the partition's size in GiB.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "file_access/join_path.h"
#include "file_access/windows/win32_file.h"
#include "image_engine/random_access/random_access_stream.h"
#include "platform/paths.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Times how an index of chunks is read and made into the tree of a writable stream. MakeIndex
// builds an artificial index, which MakeWritable writes to a fresh Archive, reads back with
// ReadChunkIndex and hands to Import, while Archive counts the bytes on their way to the file. No
// chunk's data is ever made, so even the largest partition needs little disk space.
constexpr uint32_t kBlockSize = 16 << 10;
const resizer::ChunkGeometry kGeometry(512, 8, 64, 0);  // chunks of 256 KiB

class Archive : public win32_file {
 public:
  explicit Archive(const std::filesystem::path& path)
      : win32_file(
            platform::CreateFileW(JoinPath(u"", platform::PathFromLinux(path.native())).value(),
                                  platform::GENERIC_READ | platform::GENERIC_WRITE, 0,
                                  platform::Disposition::kCreateAlways, 0)) {}

  void write(const void* buffer, uint64_t count, uint64_t& done) override {
    win32_file::write(buffer, count, done);
    // Counts what was taken, not what was asked for.
    written += done;
  }

  uint64_t written = 0;
};

// The index of a partition whose chunks all have other sizes.
Bytes MakeIndex(uint64_t chunk_count) {
  // Twelve planes with one byte per chunk. Planes 8 to 11 take the size, lowest byte first: chunk
  // 1 has 57,919 = 0xE23F, so 0x3F goes to plane 8 and 0xE2 to plane 9. Planes 0 to 7 stay zero.
  Bytes planes(12 * chunk_count);
  for (uint64_t i = 0; i < chunk_count; ++i) {
    // From 50,000 to 149,999, below the 262,144 bytes of a whole chunk; a size comes back after
    // 100,000 chunks.
    const uint64_t size = 50'000 + i * 7919 % 100'000;
    for (int byte = 0; byte < 4; ++byte) planes[(8 + byte) * chunk_count + i] = size >> 8 * byte;
  }
  const auto compressor = resizer::CreateCompressor(resizer::compression::kFast);
  Bytes table(compressor->MaxOutputSize(planes.size()));
  table.resize(compressor->Process(planes, table));

  resizer::StoreWriter header;
  header.AddNumber(2, kGeometry.sector_size());
  header.AddNumber(3, kGeometry.sectors_per_block());
  header.AddNumber(4, kGeometry.blocks_per_chunk());
  header.AddNumber(6, chunk_count);
  Bytes index = header.Sort();
  // A single byte holds the header's length, so the header must stay below 256 bytes.
  index.insert(index.begin(), static_cast<uint8_t>(index.size()));
  index.insert(index.end(), table.begin(), table.end());
  return index;
}

void MakeWritable(benchmark::State& state) {
  const auto path = std::filesystem::temp_directory_path() / "random_access_bench";
  // A GiB is 2^21 sectors of 512 bytes; 64 GiB come to 262,144 chunks.
  const uint64_t sectors = static_cast<uint64_t>(state.range(0)) << 21;
  const Bytes index = MakeIndex(kGeometry.ChunkCount(sectors));
  uint64_t written = 0;
  for (auto _ : state) {
    state.PauseTiming();
    Archive archive(path);
    WriteExact(archive, index.data(), index.size());
    // Leaves the index just written out of the count.
    archive.written = 0;
    resizer::BlockStorage blocks(archive);
    blocks.SetBlockSize(kBlockSize);
    resizer::FreeBlockList free_blocks(blocks, resizer::kNoBlock);
    resizer::ImageFileWriter writer(archive);
    state.ResumeTiming();

    resizer::ChunkIndex chunk_index = resizer::ReadChunkIndex(archive, {0, index.size()});
    resizer::RandomAccessStream::Import(
        {archive, blocks, sectors}, chunk_index,
        {free_blocks, writer, archive, resizer::compression::kFast});
    // Not a sum: iterations start alike, from the same index in an emptied file, so the last one's
    // count serves.
    written = archive.written;
  }
  std::filesystem::remove(path);
  state.counters["bytes_per_GiB"] = static_cast<double>(written) / state.range(0);
}
BENCHMARK(MakeWritable)->Arg(64)->Arg(1024)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
