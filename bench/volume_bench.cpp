// Reading a large file on a volume that the library reads itself, next to pread of as many bytes of
// the volume's image.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <map>
#include <memory>
#include <vector>

#include "../tests/fixtures/disk_image.h"
#include "../tests/fixtures/recording_disk.h"
#include "fs_drivers/open_driver.h"

namespace {

constexpr uint64_t kFileSize = 200 << 20;
constexpr uint64_t kReadSize = 256 << 10;  // as images read

struct FileSystem {
  const char* name;
  const char* make;  // puts the file "large" on the image
};

constexpr FileSystem kFileSystems[] = {
    {"FAT32", "mkfs.fat -F 32 $img && mcopy -i $img large ::"},
    {"ext2", "mke2fs -q -F -t ext2 $img && debugfs -w -R 'write large large' $img"},
    {"ext4", "mke2fs -q -F -t ext4 $img && debugfs -w -R 'write large large' $img"},
    {"HFS+", "mkdir files && ln large files && python3 '" ZAR_TESTS
             "/fixtures/hfsplus.py' format $img --files files && rm -r files"},
};

const fixtures::DiskImage& ImageOf(const FileSystem& system) {
  static std::map<std::string, std::unique_ptr<fixtures::DiskImage>> images;
  auto& image = images[system.name];
  if (!image) {
    image = std::make_unique<fixtures::DiskImage>(256 << 20);
    const std::string size = std::to_string(kFileSize);
    if (!image->Run("head -c " + size + " /dev/urandom >large && " + system.make +
                    " && rm large")) {
      std::abort();
    }
  }
  return *image;
}

void ReadFile(benchmark::State& state) {
  const FileSystem& system = kFileSystems[state.range(0)];
  state.SetLabel(system.name);
  fixtures::RecordingDisk volume(ImageOf(system).path());
  const std::unique_ptr<rio_dir> root = TryMountFileSystem(volume, 0, Fdisk::SectorCount(volume));
  const std::unique_ptr<ri_file> file(root ? root->open_file(u"large", true) : nullptr);
  if (!file) return state.SkipWithError("the volume cannot be read");
  std::vector<uint8_t> buffer(kReadSize);
  for (auto _ : state) {
    file->seek_set(0);
    for (uint64_t position = 0; position < kFileSize; position += kReadSize) {
      ReadExact(*file, buffer.data(), buffer.size());
    }
  }
  if (file->has_error()) state.SkipWithError("the file cannot be read");
  state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(ReadFile)->DenseRange(0, std::size(kFileSystems) - 1)->UseRealTime();

void Pread(benchmark::State& state) {
  const FileSystem& system = kFileSystems[state.range(0)];
  state.SetLabel(system.name);
  const int image = open(ImageOf(system).path().c_str(), O_RDONLY);
  std::vector<uint8_t> buffer(kReadSize);
  for (auto _ : state) {
    for (uint64_t position = 0; position < kFileSize; position += kReadSize) {
      if (pread(image, buffer.data(), kReadSize, position) != kReadSize) std::abort();
    }
  }
  close(image);
  state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(Pread)->DenseRange(0, std::size(kFileSystems) - 1)->UseRealTime();

}  // namespace
