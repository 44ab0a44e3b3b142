// Reading a large file on a volume that the library reads itself, next to pread of as many bytes of
// the volume's image; and making many files in one folder, where the time of each should not grow
// with their number.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <map>
#include <memory>
#include <vector>

#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/recording_disk.h"
#include "fs_drivers/open_driver.h"

namespace {

// Measures the library's own file system drivers on one image per entry of kFileSystems; a
// benchmark's argument is the index into that table. ImageOf builds an image when it is first
// asked for and keeps it for the whole process, so the benchmarks share it. ReadFile and Pread
// move the same number of bytes in reads of the same size, one through the driver and one from the
// bare image, which makes the difference the driver's cost.
constexpr uint64_t kFileSize = 200 << 20;
constexpr uint64_t kReadSize = 256 << 10;  // as images read

struct FileSystem {
  const char* name;
  const char* make;  // puts the file "large" on the image
};

// The commands run in a shell that finds the file "large" in its current folder. For ext4,
// metadata_csum is switched off because the library can only read such volumes, and MakeFiles has
// to write. For HFS+, a hard link puts the file into a folder of its own without a second copy of
// its data. New entries are measured without further changes, since the benchmarks' ranges follow
// the table's size.
constexpr FileSystem kFileSystems[] = {
    {"FAT32", "mkfs.fat -F 32 $img && mcopy -i $img large ::"},
    {"NTFS", "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 $img && ntfscp -f $img large large"},
    {"ext2", "mke2fs -q -F -b 4096 -t ext2 $img && debugfs -w -R 'write large large' $img"},
    {"ext4",
     "mke2fs -q -F -b 4096 -t ext4 -O ^metadata_csum $img && debugfs -w -R 'write large large' "
     "$img"},
    {"ext2, 1 KiB blocks",
     "mke2fs -q -F -b 1024 -t ext2 $img && debugfs -w -R 'write large large' $img"},
    {"ext4, 1 KiB blocks",
     "mke2fs -q -F -b 1024 -t ext4 -O ^metadata_csum $img && debugfs -w -R 'write large large' "
     "$img"},
    {"HFS+", "mkdir files && ln large files && python3 '" ZAR_TESTS
             "/fixtures/hfsplus.py' format $img --files files && rm -r files"},
};

const fixtures::DiskImage& ImageOf(const FileSystem& system) {
  static std::map<std::string, std::unique_ptr<fixtures::DiskImage>> images;
  // Names are the keys, so they must differ: entries with the same name would share the first
  // one's image.
  auto& image = images[system.name];
  if (!image) {
    // 56 MiB more than the large file, for the file system's structures and the files that
    // MakeFiles adds.
    image = std::make_unique<fixtures::DiskImage>(256 << 20);
    const std::string size = std::to_string(kFileSize);
    // A copy is in the system's memory alike everywhere, however the file came onto the volume.
    if (!image->Run("head -c " + size + " /dev/urandom >large && " + system.make +
                    " && rm large && cat $img >copy && mv copy $img")) {
      // The map already holds the image, so a later call would take a half-made one for finished.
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
  // A volume that did not open leaves the file null too, so one check below covers both cases.
  const std::unique_ptr<ri_file> file(root ? root->open_file(u"large", true) : nullptr);
  if (!file) return state.SkipWithError("the volume cannot be read");
  std::vector<uint8_t> buffer(kReadSize);
  for (auto _ : state) {
    file->seek_set(0);
    for (uint64_t position = 0; position < kFileSize; position += kReadSize) {
      ReadExact(*file, buffer.data(), buffer.size());
    }
  }
  // Asked once after the loop, to keep the check out of the measured time.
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
      // Reads from the image's start, wherever the file itself lies. 200 MiB are exactly 800
      // reads, and the image is larger, so a short read is an error.
      if (pread(image, buffer.data(), kReadSize, position) != kReadSize) std::abort();
    }
  }
  close(image);
  state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(Pread)->DenseRange(0, std::size(kFileSystems) - 1)->UseRealTime();

// Ten thousand files; the counters tell how many microseconds each of the first and of the last
// thousand took.
void MakeFiles(benchmark::State& state) {
  const FileSystem& system = kFileSystems[state.range(0)];
  state.SetLabel(system.name);
  fixtures::RecordingDisk volume(ImageOf(system).path());
  const std::unique_ptr<rio_dir> root = TryMountFileSystem(volume, 0, Fdisk::SectorCount(volume));
  if (!root) return state.SkipWithError("the volume cannot be read");
  root->create_dir(u"many", nullptr);
  const std::unique_ptr<rio_dir> folder(root->open_dir(u"many"));
  const auto make = [&](int first, int count) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = first; i < first + count; ++i) {
      std::u16string name = u"file with a name ";
      // 10,007 is prime, so the ten thousand names all differ but come out of order: 0, 7919, then
      // 5831 for 2 * 7919 = 15,838. Names in rising order would always go to the end of a sorted
      // folder.
      for (const char digit : std::to_string(i * 7919 % 10'007)) name += digit;
      const std::unique_ptr<rio_file> file(folder->create_file(name, true, nullptr));
      if (!file) return state.SkipWithError("the volume takes no more files");
    }
    const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
    // The 8000 files in the middle also land in "last", but the final thousand overwrite that
    // value, so the order of the three calls below matters.
    state.counters[first == 0 ? "first" : "last"] = time.count() / count;
  };
  for (auto _ : state) {
    make(0, 1000);
    make(1000, 8000);
    make(9000, 1000);
  }
}
// A second iteration would meet the names that the first has made, in a folder that is no longer
// empty.
BENCHMARK(MakeFiles)
    ->DenseRange(0, std::size(kFileSystems) - 1)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
