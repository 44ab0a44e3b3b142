// Reading an archive of three volumes, next to plain pread of the same bytes.
//
// The argument is the size of one read.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <vector>

#include "archive_media/archive_media.h"
#include "archive_media/volume_header.h"
#include "file_access/join_path.h"
#include "file_access/windows/winnt_dir.h"
#include "platform/paths.h"

namespace {

namespace fs = std::filesystem;

constexpr uint64_t kVolumeSize = 85 << 20;  // of the data; a whole number of reads of any size here
constexpr const char* kNames[] = {"arc.ext", "arc2.ext", "arc3.ext"};

class ArchiveFolder {
 public:
  // Writes the three volumes one after another. The table grows by one entry a volume, so the
  // first is number 1 and closes with a table of one entry, and the third closes with the entries
  // of all three.
  ArchiveFolder() {
    // mkdtemp writes the final name over the six X, so it needs a string that may be changed.
    std::string pattern = fs::temp_directory_path() / "archive_bench_XXXXXX";
    path_ = mkdtemp(pattern.data());
    std::vector<backupmedia::VolumeEntry> table;
    const std::vector<char> data(kVolumeSize, 1);
    for (const char* name : kNames) {
      auto header =
          backupmedia::MakeVolumeHeader(1, static_cast<uint32_t>(table.size()) + 1, 512 - 32);
      SealVolumeHeader(header);
      table.push_back({header.tag, kVolumeSize});
      const auto start = VolumeHeaderBytes(header);
      const auto end = EndOfVolumeBytes(header, table);
      std::ofstream file(path_ / name, std::ios::binary);
      file.write(reinterpret_cast<const char*>(start.data()), start.size());
      // Leaves a gap if the header is shorter than its data offset. PlainPread skips 512 bytes of
      // each file, so the offset has to be 512 for both to read the same bytes.
      file.seekp(header.data_offset);
      file.write(data.data(), data.size());
      file.write(reinterpret_cast<const char*>(end.data()), end.size());
    }
  }
  ~ArchiveFolder() { fs::remove_all(path_); }

  // Makes the folder at the first call, which comes before the timed loops; as a static object it
  // is removed when the program ends.
  static const fs::path& Path() {
    static const ArchiveFolder folder;
    return folder.path_;
  }

 private:
  fs::path path_;
};

void ReadVolumes(benchmark::State& state) {
  winnt_dir folder(JoinPath(u"", platform::PathFromLinux(ArchiveFolder::Path().native())).value());
  std::unique_ptr<rio_file> archive;
  // Only the first volume is named. The count of bytes below takes for granted that the stream
  // runs on through the other two.
  CreateArchiveWriter(folder, u"arc.ext", nullptr, 0x7fffffffffffffff, false, archive);
  std::vector<uint8_t> buffer(state.range(0));
  for (auto _ : state) {
    archive->rewind();
    // Starts at 1 only to enter the loop; a read of zero bytes ends it. With 256 KiB a read, 255
    // MiB take 1020 reads and the empty one.
    for (uint64_t done = 1; done != 0;) archive->read(buffer.data(), buffer.size(), done);
    if (archive->has_error()) state.SkipWithError("read failed");
  }
  state.SetBytesProcessed(state.iterations() * 3 * kVolumeSize);
}

void PlainPread(benchmark::State& state) {
  std::vector<int> files;
  for (const char* name : kNames) {
    files.push_back(open((ArchiveFolder::Path() / name).c_str(), O_RDONLY | O_CLOEXEC));
  }
  std::vector<uint8_t> buffer(state.range(0));
  for (auto _ : state) {
    for (const int file : files) {
      for (uint64_t position = 0; position < kVolumeSize; position += buffer.size()) {
        if (pread(file, buffer.data(), buffer.size(), 512 + position) < 0) {
          state.SkipWithError("read failed");
        }
      }
    }
  }
  for (const int file : files) close(file);
  state.SetBytesProcessed(state.iterations() * 3 * kVolumeSize);
}

BENCHMARK(ReadVolumes)->Arg(4 << 10)->Arg(256 << 10)->Unit(benchmark::kMillisecond);
BENCHMARK(PlainPread)->Arg(4 << 10)->Arg(256 << 10)->Unit(benchmark::kMillisecond);

}  // namespace
