// Files on an NTFS volume that no system has mounted: a large one read, beside pread of the image,
// and many made in one folder; the time of each must not grow with their number.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <stdexcept>
#include <vector>

#include "../tests/fixtures/disk_image.h"
#include "../tests/fixtures/recording_disk.h"
#include "file_access/folders.h"
#include "fs_drivers/open_driver.h"

namespace {

// Measures a file system driver that works straight on an image file, without a mount.
// ReadThroughDriver and ReadImage share the image that LargeFile builds once, and both move
// kFileSize bytes an iteration in pieces of kPiece, so their throughputs can be compared.
// MakeFiles changes its volume and therefore formats one of its own for each run.
constexpr uint64_t kFileSize = uint64_t{512} << 20;
constexpr size_t kPiece = 1 << 20;

struct Volume : fixtures::DiskImage {
  explicit Volume(uint64_t size) : DiskImage(size) {
    if (!Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 $img")) throw std::runtime_error(output());
  }
};

Volume& LargeFile() {
  static Volume volume(kFileSize + (64 << 20));
  // Runs once; a failure is remembered, so later callers throw too. The last cat brings the image
  // into the system's cache, so that the readers are not timed against a cold disk.
  static const bool made = volume.Run(
      "head -c 512M /dev/urandom >large && ntfscp -f $img large large && rm large && "
      "cat $img >/dev/null");
  if (!made) throw std::runtime_error(volume.output());
  return volume;
}

void ReadThroughDriver(benchmark::State& state) {
  fixtures::RecordingDisk disk(LargeFile().path());
  const auto root = TryMountFileSystem(disk, 0, SectorCount(disk));
  const std::unique_ptr<ri_file> file(root->open_file(u"large", true));
  std::vector<uint8_t> buffer(kPiece);
  for (auto _ : state) {
    file->seek_set(0);
    uint64_t done = 0, total = 0;
    // The end shows as a read of 0 bytes. One that comes too early also ends the loop, and the
    // total then gives it away.
    do {
      file->read(buffer.data(), buffer.size(), done);
      total += done;
    } while (done > 0);
    if (total != kFileSize) state.SkipWithError("the file is not whole");
  }
  state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(ReadThroughDriver)->Unit(benchmark::kMillisecond)->UseRealTime();

void ReadImage(benchmark::State& state) {
  const int image = ::open(LargeFile().path().c_str(), O_RDONLY | O_CLOEXEC);
  std::vector<uint8_t> buffer(kPiece);
  for (auto _ : state) {
    for (uint64_t offset = 0; offset < kFileSize; offset += kPiece) {
      // An error's -1 becomes a huge unsigned number in this comparison, so it fails as a short
      // read does.
      if (::pread(image, buffer.data(), kPiece, static_cast<off_t>(offset)) != kPiece) {
        state.SkipWithError("the image does not read");
      }
    }
  }
  ::close(image);
  state.SetBytesProcessed(state.iterations() * kFileSize);
}
BENCHMARK(ReadImage)->Unit(benchmark::kMillisecond)->UseRealTime();

// Each iteration makes a thousand files more in the same folder.
void MakeFiles(benchmark::State& state) {
  Volume volume(256 << 20);
  fixtures::RecordingDisk disk(volume.path());
  const auto root = TryMountFileSystem(disk, 0, SectorCount(disk));
  uint64_t count = 0;
  const auto make = [&](uint64_t files) {
    for (const uint64_t end = count + files; count < end; ++count) {
      std::u16string name = u"a file with a name ";
      // 100,003 is prime, so names differ for counts below it, here at most 30,999, yet they do
      // not come in order: 0, 7919, 15838, and 2944 for count 13.
      for (const char digit : std::to_string(count * 7919 % 100'003)) name += digit;
      const std::unique_ptr<rio_file> file(root->create_file(name, true, nullptr));
      if (!file) throw std::runtime_error("no file was made");
    }
  };
  // These files are made off the clock. With a single iteration, the thousand timed ones start at
  // exactly this number.
  make(state.range(0));
  for (auto _ : state) make(1000);
  state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(MakeFiles)->Arg(0)->Arg(9000)->Arg(30000)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
