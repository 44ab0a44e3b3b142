// Reading an archive through its container, next to plain pread of the same number of bytes.
//
// The argument is the size of the pieces in which the data was written: whole, or scattered over
// the file.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <map>
#include <vector>

#include "archive_media/archive_media.h"
#include "archive_media/container/container_writer.h"
#include "file_access/join_path.h"
#include "file_access/windows/winnt_dir.h"
#include "platform/paths.h"
#include "tests/fixtures/container_image.h"

namespace {

namespace fs = std::filesystem;

constexpr int64_t kSize = 256 << 20;
constexpr int64_t kReadSize = 256 << 10;  // as images read
constexpr char kName[] = "arc.ext";

// A folder with one container, made once for each piece size and removed at the end.
class ContainerFolder {
 public:
  explicit ContainerFolder(int64_t piece) {
    std::string pattern = fs::temp_directory_path() / "container_bench_XXXXXX";
    path_ = mkdtemp(pattern.data());
    const std::vector<uint8_t> empty = fixtures::ContainerImage({}, {}, 3);
    std::ofstream(path_ / kName).write(reinterpret_cast<const char*>(empty.data()), empty.size());

    winnt_dir folder = Open();
    std::unique_ptr<rio_file> writer;
    backupmedia::OpenContainerWriter(folder, u"arc.ext", nullptr, true, writer);
    const std::vector<uint8_t> data(piece, 1);
    const int64_t pieces = kSize / piece;
    for (int64_t i = 0; i < pieces; ++i) {
      writer->seek_set((i * 7919 % pieces) * piece);
      WriteExact(*writer, data.data(), data.size());
    }
    writer->flush();
    if (writer->has_error()) std::abort();
  }
  ~ContainerFolder() { fs::remove_all(path_); }

  winnt_dir Open() const {
    return winnt_dir(JoinPath(u"", platform::PathFromLinux(path_.native())).value());
  }
  fs::path file() const { return path_ / kName; }

  static const ContainerFolder& Of(int64_t piece) {
    static std::map<int64_t, ContainerFolder> folders;
    return folders.try_emplace(piece, piece).first->second;
  }

 private:
  fs::path path_;
};

// Jumps about in the file as the container has to.
void ReadWithPread(benchmark::State& state) {
  const int file = open(ContainerFolder::Of(state.range(0)).file().c_str(), O_RDONLY);
  const int64_t request = std::min(state.range(0), kReadSize);
  const int64_t pieces = kSize / request;
  const int64_t step = request < kReadSize ? 7919 : 1;
  std::vector<uint8_t> buffer(kReadSize);
  for (auto _ : state) {
    for (int64_t i = 0; i < pieces; ++i) {
      uint8_t* const place = &buffer[i * request % kReadSize];
      if (pread(file, place, request, i * step % pieces * request) != request) std::abort();
    }
  }
  close(file);
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(ReadWithPread)->Arg(kSize)->Arg(64 << 10)->Unit(benchmark::kMillisecond);

void ReadContainer(benchmark::State& state) {
  winnt_dir folder = ContainerFolder::Of(state.range(0)).Open();
  std::unique_ptr<ri_file> archive;
  CreateContainerArchive(folder, u"arc.ext", nullptr, true, archive);
  std::vector<uint8_t> buffer(kReadSize);
  for (auto _ : state) {
    archive->rewind();
    for (int64_t position = 0; position < kSize; position += kReadSize) {
      ReadExact(*archive, buffer.data(), kReadSize);
    }
    if (archive->has_error()) std::abort();
  }
  state.SetBytesProcessed(state.iterations() * kSize);
}
BENCHMARK(ReadContainer)->Arg(kSize)->Arg(64 << 10)->Unit(benchmark::kMillisecond);

}  // namespace
