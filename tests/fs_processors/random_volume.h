// Random volumes, made and filled by the system's own tools, go through all that a processor can do
// with a volume. Afterwards every file is compared, and the real checker has to be content.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>
#include <functional>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/seeds.h"
#include "tests/fs_processors/partition_on_disk.h"
#include "tests/fs_processors/snapshot_on_disk.h"

namespace resizer {

// One engine feeds every draw, so a seed gives the same volume and steps again only while the
// calls keep their order. One more draw anywhere shifts all that follow.
class Random {
 public:
  explicit Random(uint32_t seed) : engine_(seed) {}
  // Both ends can come out. `most` must not be below `least`, so a caller with a size of zero has
  // to stay away from Between(0, size - 1).
  uint64_t Between(uint64_t least, uint64_t most) { return least + engine_() % (most - least + 1); }
  bool OneIn(uint32_t count) { return engine_() % count == 0; }
  // Small ones as often as large ones.
  uint64_t Size(uint64_t most, uint64_t least = 1) {
    // The exponent runs from 0 to 1 in thousandths, which spreads the logarithm evenly: between 1
    // and 1000000 an exponent of 0.5 gives about 1000, so half of the draws stay below that.
    // `least` must not be zero, as it divides.
    return static_cast<uint64_t>(least * std::pow(double(most) / least, Between(0, 1000) / 1000.0));
  }
  template <typename T>
  T Pick(std::initializer_list<T> from) {
    return from.begin()[Between(0, from.size() - 1)];
  }
  // Preferred to the template for lists of literals, so that the result is a std::string, which
  // can be joined with others by +.
  std::string Pick(std::initializer_list<const char*> from) { return Pick<const char*>(from); }
  std::string Bytes(uint64_t size) {
    // Filling takes a single draw from the engine, however many bytes are wanted.
    std::minstd_rand quick(static_cast<uint32_t>(Between(1, 1 << 30)));
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(quick() >> 8);
    if (size > 0 && OneIn(8)) {  // a hole
      const uint64_t from = Between(0, size - 1);
      // The length is bounded by what follows `from`: of 10 bytes with `from` at 7, at most 3
      // become zeros.
      std::fill_n(&bytes[from], Between(0, size - from), '\0');
    }
    return bytes;
  }

 private:
  std::mt19937_64 engine_;
};

// Leaves files and folders out by their names alone: all links of a file share its fate.
class LeaveOutSome : public FileFilter {
 public:
  // About one name in `part` is left out; zero would divide by zero.
  explicit LeaveOutSome(uint32_t part) : part_(part) {}
  // Asks for each part of the path in turn, and the first that falls out decides. So a folder
  // takes all that lies below it along, however deep.
  bool Keeps(std::string_view path) const {
    if (path.starts_with("lost+found/")) return false;  // on ext volumes nobody is asked
    while (!path.empty()) {
      const size_t end = std::min(path.find('/'), path.size());
      // The name ends before "-again", so that "x-again" gets the hash of "x" and both links go or
      // stay together. A match in a later part of the path does no harm, since `end` is the
      // smaller then.
      const std::string_view name = path.substr(0, std::min(end, path.find("-again")));
      if (!name.empty() && name != "lost+found" &&
          std::hash<std::string_view>()(name) % part_ == 0) {
        return false;
      }
      // Skips the slash as well. After the last name there is none, and removing more than is left
      // would be undefined.
      path.remove_prefix(std::min(end + 1, path.size()));
    }
    return true;
  }
  Verdict Filter(BackupFileInfo& entry) override {
    const std::u16string_view path = entry.GetEntryPath();
    // Each UTF-16 unit becomes one char, so the answer agrees with that for the paths in `files_`
    // only while names are plain ASCII.
    return Keeps(std::string(path.begin(), path.end())) ? Verdict::kKeep : Verdict::kLeaveOut;
  }

 private:
  const uint32_t part_;
};

// A derived class makes the volume and says how it is judged and unpacked; Run then leads it
// through the steps. These read from `disk_` and write only to images of their own, so that each
// finds the same source.
class RandomVolume {
 public:
  virtual ~RandomVolume() = default;

  // The seed fails as one: see what it tells of itself.
  void Run() {
    if (!Make(random_, image_) || !image_.Run(check_)) {
      std::cerr << "The tools make no such volume: " << description_ << "\n";
      return;
    }
    SCOPED_TRACE(description_);
    // The list is taken before Leave, which may leave the volume as after a sudden stop. What the
    // steps produce must still match the files of the clean state.
    files_ = List(image_);
    kind_ = Record(disk_).kind;
    Leave(random_, image_);
    for (const auto& step : {&RandomVolume::CopyToSizesThatFit, &RandomVolume::MoveWithinADrive,
                             &RandomVolume::KeepSomeFiles, &RandomVolume::StoreAndFixUp}) {
      // An error ends its own step as a failure, and the next steps still run.
      try {
        (this->*step)();
      } catch (const Common::Error& error) {
        ADD_FAILURE() << std::hex << error.Code() << std::dec << " at line " << error.Site().line;
      }
    }
    EXPECT_TRUE(disk_.writes().empty());
  }

 protected:
  // `check` judges $img, `extract` puts its files into the folder "out".
  RandomVolume(uint32_t seed, uint64_t least, uint64_t most, const char* check, const char* extract)
      : random_(seed),
        sectors_(random_.Size(most, least)),
        image_(sectors_ * 512),
        disk_(image_.path()),
        check_(check),
        extract_(extract) {}

  // False when the tools cannot make such a volume.
  virtual bool Make(Random& random, fixtures::DiskImage& image) = 0;
  // May put the volume into a state in which a system that stops leaves it.
  virtual void Leave(Random&, fixtures::DiskImage&) {}
  // Another kind or other clusters, as far as they are possible.
  virtual ResizeParameters ChooseTarget(Random&) = 0;

  uint64_t sectors() const { return sectors_; }
  FileSystemKind kind() const { return kind_; }
  using Files = std::set<std::string>;  // a line for each, which begins with its path and a tab
  const Files& files() const { return files_; }
  // Run prints this after Make, even if Make gave up, so it has to be filled by then.
  std::string description_;

 private:
  // A regular file gets two lines, one with mode, size and time and one with its checksum; folders
  // and links get one with type, mode and target. The sed turns "<sum>  ./a/b" into "a/b", a tab
  // and the sum, so that these lines begin with the path too.
  Files List(fixtures::DiskImage& image) const {
    EXPECT_TRUE(
        image.Run("rm -rf out; mkdir out; " + extract_ +
                  " && cd out && { find . -type f -printf '%P\\t%m %s %T@\\n';"
                  "find . -type f -exec md5sum {} + | sed -E 's,^(.{32})  [.]/(.*),\\2\\t\\1,';"
                  "find . ! -type f -printf '%P\\t%y %m %l\\n'; } > ../list;"
                  "cd ..; rm -rf out"))
        << image.output();
    std::ifstream list(std::filesystem::path(image.path()).parent_path() / "list");
    Files files;
    for (std::string line; std::getline(list, line);) files.insert(line);
    return files;
  }

  // The assertion leaves this method when the checker objects, so files are compared only on a
  // volume that passed. A changed file shows twice: its old line is missing, its new one is too
  // much.
  void ExpectSound(fixtures::DiskImage& image, const Files& files) const {
    ASSERT_TRUE(image.Run(check_)) << image.output();
    Files missing = files;
    Files more;
    for (const std::string& file : List(image)) {
      if (missing.erase(file) == 0) more.insert(file);
    }
    // The streamed part is evaluated only on failure, so begin() is not dereferenced for an empty
    // set.
    EXPECT_TRUE(missing.empty()) << missing.size() << " of " << files.size() << ": "
                                 << *missing.begin();
    EXPECT_TRUE(more.empty()) << *more.begin();
  }

  // A cluster size that does not suit the files is given up.
  uint64_t FindSmallest(ResizeParameters& parameters) {
    PartitionInfo source = Place(disk_);
    AnalyzePartition(source);
    // Runs twice at most: a refused cluster size becomes 0, and a refusal at 0 goes to the caller.
    // As `parameters` is changed in place, the copy that follows uses the cluster size for which
    // the answer holds.
    for (;; parameters.cluster_size = 0) {
      ResizeParameters wanted = parameters;
      wanted.smallest_size = true;
      PartitionInfo target;
      target.sector_size = 512;
      target.sector_count = 4 * sectors_;
      try {
        CalculateTargetParameters(target, source, wanted);
        return target.file_system_sectors;
      } catch (const ResizeImpossible&) {
        if (parameters.cluster_size == 0) throw;
      }
    }
  }

  void CopyToSizesThatFit() {
    ResizeParameters parameters = ChooseTarget(random_);
    const uint64_t smallest = FindSmallest(parameters);
    // The first two sizes have to work. The third is below the smallest by 1 up to half of it, for
    // 1000 sectors between 500 and 999; there a refusal is right, but a copy that is made must be
    // sound.
    for (const uint64_t sectors :
         {smallest, smallest + random_.Size(2 * sectors_), smallest - random_.Size(smallest / 2)}) {
      SCOPED_TRACE(testing::Message() << "copy to " << sectors << " sectors, at least " << smallest
                                      << ", kind " << static_cast<int>(parameters.kind)
                                      << ", clusters of " << parameters.cluster_size);
      fixtures::DiskImage copy(sectors * 512);
      copy.Run("tr '\\0' '\\245' < $img > used && mv used $img");  // what nobody writes shows
      // Made after the command above, since mv puts another file in the image's place.
      fixtures::RecordingDisk to(copy.path());
      PartitionInfo target = Place(to);
      try {
        CopyPartition(target, Place(disk_), parameters);
      } catch (const ResizeImpossible&) {
        if (sectors < smallest) continue;
        throw;
      }
      ExpectSound(copy, files_);
    }
  }

  void MoveWithinADrive() {
    const std::vector<uint8_t> contents = disk_.Read(0, sectors_);
    for (int round = 0; round < 3; ++round) {
      ResizeParameters parameters = ChooseTarget(random_);
      const uint64_t smallest = FindSmallest(parameters);
      const uint64_t start = random_.Between(1, sectors_);
      // Room for the farthest target: it starts less than `sectors_` behind `start` and is at most
      // `smallest` + 2 * `sectors_` long, so it ends before `start` + 3 * `sectors_` + `smallest`.
      fixtures::RecordingDisk disk(start + 8 * sectors_ + smallest);
      disk.Write(start, contents);
      PartitionInfo from = Place(disk);
      from.start_sector = start;
      from.sector_count = sectors_;
      PartitionInfo to = from;
      // Moves up by at least 1 and down by at most `start`, so the new start is never below 1. A
      // negative difference wraps, and the addition wraps it back: 100 + (5 - 60) is 45.
      if (!random_.OneIn(3)) to.start_sector += random_.Size(sectors_) - random_.Size(start);
      to.sector_count = smallest + (random_.OneIn(3) ? 0 : random_.Size(2 * sectors_));
      SCOPED_TRACE(testing::Message() << "move from " << start << " to " << to.start_sector
                                      << ", now " << to.sector_count << " sectors, at least "
                                      << smallest << ", kind " << static_cast<int>(parameters.kind)
                                      << ", clusters of " << parameters.cluster_size);
      try {
        CopyPartition(to, from, parameters);
      } catch (const BadBlocks&) {
        // The bad blocks belong to the volume, which is the same in every round, so the whole step
        // ends here without a failure.
        return;
      }
      fixtures::DiskImage moved(to.sector_count * 512);
      // Reads from the place that `to` names after the copy, as CopyPartition may have adjusted
      // it.
      fixtures::RecordingDisk(moved.path()).Write(0, disk.Read(to.start_sector, to.sector_count));
      ExpectSound(moved, files_);
    }
  }

  // Stores what a backup would. The rest reads as zeros. Answers the files that are kept.
  Bitmap Store(FileFilter* filter, fixtures::DiskImage& image) {
    SnapshotOnDisk volume(disk_);
    PartitionInfo info;
    info.probe_mask = ~0u;
    BackupData data;
    CollectBackupData(volume, info, filter, {}, data);
    fixtures::RecordingDisk to(image.path());
    // Blocks are counted from this sector, and what lies before it is taken whole. With a start of
    // 100 and blocks of 8 sectors, block 5 is at sector 140.
    const uint64_t start = GetFatDataStart(info);
    if (start > 0) to.Write(0, disk_.Read(0, start));
    for (const BitRun run : data.used_blocks.Runs()) {
      const uint64_t position = start + run.from * info.block_size;
      to.Write(position, disk_.Read(position, run.length() * info.block_size));
    }
    // A member is not moved by a plain return, hence the explicit move.
    return std::move(data.kept_files);
  }

  void KeepSomeFiles() {
    LeaveOutSome filter(static_cast<uint32_t>(random_.Between(2, 6)));
    Files expected;
    for (const std::string& file : files_) {
      // All lines of one file have the same path and share its fate. The root folder's path is
      // empty, which Keeps lets pass.
      if (filter.Keeps(file.substr(0, file.find('\t')))) expected.insert(file);
    }
    fixtures::DiskImage stored(sectors_ * 512);
    const Bitmap kept = Store(&filter, stored);
    fixtures::RecordingDisk disk(stored.path());
    {
      SCOPED_TRACE("copy of some files");
      fixtures::DiskImage copy((sectors_ + random_.Size(sectors_)) * 512);
      fixtures::RecordingDisk to(copy.path());
      PartitionInfo target = Place(to);
      CopyPartition(target, Place(disk), {.kind = kind_}, kept);
      ExpectSound(copy, expected);
    }
    // Has to come after the copy, because it changes the stored image that the copy reads.
    SCOPED_TRACE("fix-up of some files");
    FixupPartitionWithExclusions(Place(disk), ForMount(kind_), kept);
    ExpectSound(stored, expected);
  }

  void StoreAndFixUp() {
    SCOPED_TRACE("fix-up");
    fixtures::DiskImage stored(sectors_ * 512);
    // Without a filter every file is kept, so the answer is not needed and all of `files_` is
    // expected.
    Store(nullptr, stored);
    fixtures::RecordingDisk disk(stored.path());
    FixupPartition(Record(disk), ForMount(kind_));
    ExpectSound(stored, files_);
  }

  // The order of these members matters: the size is the first draw from `random_`, the image needs
  // the size, and the disk needs the image's path.
  Random random_;
  const uint64_t sectors_;
  fixtures::DiskImage image_;
  fixtures::RecordingDisk disk_;
  const std::string check_;
  const std::string extract_;
  Files files_;
  FileSystemKind kind_ = FileSystemKind::kNone;
};

// `Volume` is built from a seed alone. Each seed gets an object of its own, gone before the next
// is made.
template <typename Volume>
void RunRandomVolumes() {
  for (const uint32_t seed : fixtures::Seeds(3)) {
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    Volume(seed).Run();
  }
}

}  // namespace resizer
