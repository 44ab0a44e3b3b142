// Devices that die in the middle of a change, at any write.
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>

#include "fs_drivers/open_driver.h"
#include "kernel/text/utf.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fixtures/seeds.h"

namespace {

struct Format {
  const char* name;
  uint64_t size;
  const char* make;
  const char* repair;  // what people run on a volume that was left in the middle of a change
};

// PrintToStringParamName makes the end of a test's name from what this prints, so a name holds
// only letters and digits and occurs once.
std::ostream& operator<<(std::ostream& out, const Format& format) { return out << format.name; }

#define HFSPLUS "python3 '" ZAR_TESTS "/fixtures/hfsplus.py' "
// fsck.fat and e2fsck return 1 when they have mended something, and the test for 1 behind them
// lets that pass as success. Any higher status still makes Repair() fail.
const Format kFormats[] = {
    {"Fat12", 1 << 20, "mkfs.fat -F12 -s1 $img", "fsck.fat -a $img || [ $? -eq 1 ]"},
    {"Fat16", 4 << 20, "mkfs.fat -F16 -s1 $img", "fsck.fat -a $img || [ $? -eq 1 ]"},
    {"Fat32", 34 << 20, "mkfs.fat -F32 -s1 $img", "fsck.fat -a $img || [ $? -eq 1 ]"},
    {"Ext2", 4 << 20, "mke2fs -q -F -t ext2 -b 1024 $img", "e2fsck -fy $img || [ $? -eq 1 ]"},
    {"Ext4", 4 << 20, "mke2fs -q -F -t ext4 -b 1024 -O ^metadata_csum,^has_journal $img",
     "e2fsck -fy $img || [ $? -eq 1 ]"},
    {"Ntfs", 8 << 20, "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c 4096 $img", "ntfsfix $img"},
    {"Ntfs512", 8 << 20, "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c 512 $img", "ntfsfix $img"},
    {"Ntfs1024", 8 << 20, "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c 1024 $img", "ntfsfix $img"},
    {"HfsPlus", 3 << 20, HFSPLUS "format $img --block 512 --clump 8192", HFSPLUS "check $img"},
    {"HfsPlusJournal", 4 << 20, HFSPLUS "format $img --block 512 --clump 8192 --journal 524288",
     HFSPLUS "check $img"},
};

using Bytes = std::vector<uint8_t>;

// The i / 251 shifts the pattern, so that sectors which were mixed up show: with seed 0 byte 0 is
// 0, while byte 512 is 3584 + 2, which the cast makes 2. A longer result begins with the shorter
// one of the same seed, which Live() needs to append to a file.
Bytes Contents(size_t size, int seed) {
  Bytes bytes(size);
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>(i * 7 + i / 251 + seed);
  return bytes;
}

std::string Name(int number) { return "a file with a long name, " + std::to_string(number); }

// Holds a volume with sixty files and, in older, what must be found of them. Live() changes both
// together, and FindLosses() mounts the volume anew and compares. Where a change may or may not
// have reached the disk, the expectation is loosened to fit both.
class DyingDevice : public testing::TestWithParam<Format> {
 protected:
  // What must be left of a file that was there before, under one of its names.
  struct Older {
    std::vector<std::string> names;
    Bytes bytes;
    bool whole = true;  // or the beginning of what is found
  };

  void SetUp() override {
    ASSERT_TRUE(image.Run(GetParam().make)) << image.output();
    disk = std::make_unique<fixtures::RecordingDisk>(image.path());
    Mount();
    for (const char* folder : {"folder", "other"}) root->create_dir(Utf8ToWide(folder), nullptr);
    for (int i = 0; i < 60; ++i) {
      const std::string path = (i < 40 ? "" : "folder/") + Name(i);
      // File 0 is empty, file 4 has 400 bytes and is complete after the first loop, and file 5 has
      // 2000, of which 1300 follow in the second.
      older[i] = {{path}, Contents(i % 4 == 0 ? 100 * i : 1500 + 100 * i, i)};
      Append(path, older[i].bytes, 0, 700);
    }
    // In pieces, so that what comes next lies between them.
    for (auto& [number, file] : older) Append(file.names[0], file.bytes, 700, file.bytes.size());
    root = nullptr;
    before = disk->Read(0, disk->LastSector() + 1);
  }

  void Mount() {
    // Assignment alone would mount anew before the old mount is destroyed, and both would then
    // work on the same disk.
    root = nullptr;
    root = TryMountFileSystem(*disk, 0, Fdisk::SectorCount(*disk));
  }

  // Creates the file when from is 0 and opens it otherwise. Nothing is reported, since the device
  // may be dead: a file that cannot be had or an empty range ends it, and done is dropped.
  void Append(const std::string& path, const Bytes& bytes, size_t from, size_t to) {
    to = std::min(to, bytes.size());
    const std::unique_ptr<rio_file> file(from == 0
                                             ? root->create_file(Utf8ToWide(path), true, nullptr)
                                             : root->open_rw(Utf8ToWide(path), true));
    if (!file || from >= to) return;
    uint64_t done = 0;
    file->seek_set(from);
    file->write(&bytes[from], to - from, done);
  }

  void Create(const std::string& path, size_t size) { Append(path, Contents(size, 99), 0, size); }

  void Move(int number, const std::string& to) {
    root->move(Utf8ToWide(older[number].names[0]), Utf8ToWide(to));
    // The old name stays valid, as the move may be lost with the device.
    older[number].names.push_back(to);
  }

  void Resize(int number, size_t size) {
    const std::unique_ptr<rio_file> file(root->open_rw(Utf8ToWide(older[number].names[0]), true));
    if (file) file->set_size(size);
  }

  void Flush() { root->control(*std::make_unique<DismountRequest>()); }

  void Live() {
    // The test takes the number of writes from here on as the range for the one that fails.
    disk->ForgetWrites();
    Mount();
    for (int i = 100; i < 130; ++i) Create(Name(i), 3000);
    for (int i = 0; i < 10; ++i) {
      const Bytes more = Contents(20000, i);
      // For file 0 this starts at 0, so it is created again instead of opened; being empty, it has
      // nothing to lose.
      Append(Name(i), more, older[i].bytes.size(), more.size());
      older[i].whole = false;
    }
    for (int i = 10; i < 15; ++i) Move(i, "renamed " + Name(i));
    for (int i = 15; i < 20; ++i) Move(i, "folder/" + Name(i));
    for (int i = 40; i < 45; ++i) Move(i, "other/" + Name(i));
    Flush();
    for (int i = 20; i < 25; ++i) Delete(i);
    for (int i = 45; i < 50; ++i) Delete(i);
    for (int i = 130; i < 150; ++i) Create("folder/" + Name(i), 2000);
    for (int i = 100; i < 110; ++i) root->delete_file(Utf8ToWide(Name(i)));
    for (int i = 25; i < 28; ++i) {
      Resize(i, 1000);
      // The first 1000 bytes are there whether the cut arrived or not: file 25 has 4000 bytes
      // before and 1000 after, and both pass.
      older[i].bytes.resize(std::min<size_t>(older[i].bytes.size(), 1000));
      older[i].whole = false;
    }
    root->create_dir(u"new", nullptr);
    for (int i = 150; i < 160; ++i) Create("new/" + Name(i), 2000);
    root = nullptr;
  }

  void Delete(int number) {
    root->delete_file(Utf8ToWide(older[number].names[0]));
    // Without names FindLosses() passes over the file, so it may be there or gone.
    older[number].names.clear();
  }

  // Empty when all is well.
  std::string FindLosses() {
    Mount();
    if (!root) return "cannot be mounted";
    std::string losses;
    for (const auto& [number, file] : older) {
      const auto is_whole = [&](const std::string& name) { return Holds(name, file); };
      if (!file.names.empty() && std::ranges::none_of(file.names, is_whole)) {
        losses += file.names[0] + "\n";
      }
    }
    return losses;
  }

  bool Holds(const std::string& name, const Older& expected) {
    const std::unique_ptr<ri_file> file(root->open_file(Utf8ToWide(name), true));
    // A file that need not be whole may be longer than expected; one that is too short is caught
    // by done below.
    if (!file || (expected.whole && file->size() != expected.bytes.size())) return false;
    Bytes bytes(expected.bytes.size());
    uint64_t done = 0;
    file->read(bytes.data(), bytes.size(), done);
    return done == bytes.size() && bytes == expected.bytes;
  }

  bool Repair() {
    // The driver lets go of the volume before another program works on the image.
    root = nullptr;
    return image.Run(GetParam().repair);
  }

  fixtures::DiskImage image{GetParam().size};
  std::unique_ptr<fixtures::RecordingDisk> disk;
  // Declared after disk and so destroyed before it, as the mount works on that disk.
  std::unique_ptr<rio_dir> root;
  std::map<int, Older> older;
  Bytes before;
};

INSTANTIATE_TEST_SUITE_P(Volumes, DyingDevice, testing::ValuesIn(kFormats),
                         testing::PrintToStringParamName());

TEST_P(DyingDevice, LosesNothingOlder) {
  const auto all = older;
  Live();
  // A life without failure tells how many writes there are, and later rounds fail at one of them.
  // It is counted before FindLosses() mounts again, whose own writes do not belong to it.
  const uint64_t writes = disk->writes().size();
  EXPECT_EQ(FindLosses(), "");
  for (const uint32_t seed : fixtures::Seeds(5)) {
    const uint64_t failing = std::mt19937(seed)() % writes;
    SCOPED_TRACE(testing::Message() << "seed " << seed << ", write " << failing);
    // The old mount goes first, so that nothing of the last round can be written over the restored
    // disk.
    root = nullptr;
    disk->Write(0, before);
    older = all;
    disk->FailForGood(Fdisk::IoOperation::kWrite, failing);
    Live();
    disk->Heal();
    EXPECT_EQ(FindLosses(), "");

    // Nor does who goes on without a repair, or who repairs the volume.
    for (int i = 200; i < 210; ++i) {
      Create(Name(i), 5000);
      // These become older files too, with the seed 99 that Create() uses, and have to survive the
      // repair.
      older[i] = {{Name(i)}, Contents(5000, 99)};
    }
    EXPECT_EQ(FindLosses(), "") << "after further changes";
    EXPECT_TRUE(Repair()) << image.output();
    EXPECT_EQ(FindLosses(), "") << "after " << image.output();
  }
}

}  // namespace
