// What an NTFS volume holds after the driver has read or changed it.
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/memory_disk.h"
#include "tests/fixtures/seeds.h"
#include "tests/fixtures/volume_model.h"
#include "tests/fs_drivers/ntfs/ntfs_volume.h"

namespace {

using namespace ntfs_volume;

class NtfsDriverTest : public testing::TestWithParam<uint32_t> {};
// A file record has 1024 bytes. It takes two clusters of 512, while one cluster of 65536 has room
// for 64 records.
INSTANTIATE_TEST_SUITE_P(ClusterSizes, NtfsDriverTest, testing::Values(512, 4096, 65536));

TEST_P(NtfsDriverTest, ReadsWhatOtherProgramsWrote) {
  const auto image = NtfsImage::Filled(GetParam());
  // The list is made by other programs before the driver mounts the image, so the driver cannot
  // have influenced it.
  const std::string expected = image->List();
  Mounted volume(*image);
  ASSERT_TRUE(volume.root);
  EXPECT_EQ(List(volume), expected);
  // Merely listing and reading must leave the device as it was.
  EXPECT_TRUE(volume.disk.writes().empty());
}

TEST_P(NtfsDriverTest, ALifeOfChangesAgreesWithTheModelAndOtherPrograms) {
  NtfsImage image(12 << 20);
  // Run gives an empty string when the command succeeds, and the shell sees the path of the image
  // as $img.
  ASSERT_EQ(image.Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " + std::to_string(GetParam()) +
                      " $img"),
            "");
  std::string listed;
  {
    Mounted volume(image);
    ASSERT_TRUE(volume.root);
    // The cluster size also serves as the seed, so each size gets a life of its own.
    fixtures::VolumeModel model(*volume.root, GetParam(), 100'000);
    model.Run(600);
    model.Check();
    // Both go before the second mount, so the list comes from what is on the disk and not from the
    // first driver's memory.
    volume.root = nullptr;
    volume.driver = nullptr;
    Mounted again(image);
    listed = List(again);
  }
  // Checked after the block, when neither mount is open any more.
  EXPECT_EQ(image.FindFaults(), "");
  EXPECT_EQ(image.List(), listed);
}

// One access to the device fails somewhere in a life, which goes on. Only what that operation wrote
// into a file may be there in part.
TEST_P(NtfsDriverTest, OneFailedAccessHarmsNothing) {
  using Fdisk::IoOperation;
  const std::string format = "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c ";
  for (const uint32_t seed : fixtures::Seeds(3)) {
    for (const auto operation : {IoOperation::kRead, IoOperation::kWrite}) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", operation " << int(operation));
      NtfsImage image(12 << 20);
      ASSERT_EQ(image.Run(format + std::to_string(GetParam()) + " $img"), "");
      auto volume = std::make_unique<Mounted>(image);
      fixtures::VolumeModel model(*volume->root, seed, 30'000);
      model.MakeHardLinks();
      // From here on the model accepts that operations fail. Below, this is taken back before the
      // final check, which has to be exact.
      model.DeviceMayFail();
      // Spreads the failing access over the first 200. Seed 1 gives 7919 % 200 = 119, for example.
      volume->disk.Fail(operation, seed * 7919 % 200);
      model.Run(200);
      volume->disk.Heal();
      fixtures::CodeOf([&] { volume->driver->Flush(); });  // may tell of what failed
      // The flush before may still report the old failure. Once it has, nothing may be left that
      // cannot be written.
      EXPECT_EQ(fixtures::CodeOf([&] { volume->driver->Flush(); }), 0u);
      // Assigning directly would construct the new mount while the old one is still open on the
      // same image, so the old one is closed first.
      volume = nullptr;
      volume = std::make_unique<Mounted>(image);
      ASSERT_TRUE(volume->root);
      // The model still refers to the root of the mount that is gone, and needs the new one before
      // it can check anything.
      model.Remount(*volume->root);
      model.DeviceMayFail(false);
      model.Check();
      volume = nullptr;
      EXPECT_EQ(image.FindFaults(), "");
      // Failures inside loops repeat for each further seed, so the first is enough.
      if (HasFailure()) return;
    }
  }
}

TEST(NtfsDriver, TakesLargeSectors) {
  NtfsImage image(16 << 20);
  ASSERT_EQ(image.Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 4096 -c 8192 $img"), "");
  std::string listed;
  {
    // The second argument has to match the sector size that the volume was formatted with.
    Mounted volume(image, 4096);
    ASSERT_TRUE(volume.root);
    fixtures::VolumeModel model(*volume.root, 3, 30'000);
    model.Run(150);
    model.Check();
    listed = List(volume);
  }
  EXPECT_EQ(image.FindFaults(), "");
  EXPECT_EQ(image.List(), listed);
}

TEST_F(NtfsVolume, AFolderHoldsManyNames) {
  Make(8 << 20);
  root().create_dir(u"many", nullptr);
  constexpr int kCount = 800;
  for (int i = 0; i < kCount; ++i) {
    // 7919 and 800 have no common factor, so each number comes exactly once but out of order: 0,
    // 719, 638 and so on. Entries are therefore inserted all over the index and not only at its
    // end.
    root().create_dir(Numbered(u"many\\a name of some length ", i * 7919 % kCount), nullptr);
  }
  volume_ = nullptr;
  // A copy in memory can count the accesses, which are compared with the number of names below.
  fixtures::MemoryDisk disk(fixtures::RecordingDisk(image_->path()).Read(0, (8 << 20) / 512));
  const auto volume = TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk));
  const std::unique_ptr<rio_dir> folder(volume->open_dir(u"many"));
  int listed = 0;
  // There is no separate end mark: the iterator has an error once it is past the last entry.
  for (const std::unique_ptr<i_dir::iterator> each(folder->begin()); !each->has_error();
       each->next()) {
    ++listed;
  }
  EXPECT_EQ(listed, kCount);
  // Fewer than 100 reads for 800 names, including those for mounting and opening. A read per
  // folder listed would go far beyond that.
  EXPECT_LT(disk.Count(Fdisk::IoOperation::kRead), kCount / 8) << "who lists folders reads them";

  Mount();
  // Every third name goes first, which thins out the index everywhere. The rest follows after the
  // volume has been checked, until the index is empty.
  for (int i = 0; i < kCount; i += 3) {
    root().remove_dir(Numbered(u"many\\a name of some length ", i));
  }
  EXPECT_FALSE(root().has_error());
  ExpectSound();
  for (int i = 0; i < kCount; ++i) {
    if (i % 3 > 0) root().remove_dir(Numbered(u"many\\a name of some length ", i));
  }
  root().remove_dir(u"many");
  EXPECT_FALSE(root().has_error()) << std::hex << TakeError();
  // Shows that the volume still takes new files after an index has grown large and vanished again.
  Write(u"last", 10);
  ExpectSound();
}

// Two files grow in turns. Then the free space lies in single clusters, and the MFT, too, needs
// more than one record for its runs.
TEST_F(NtfsVolume, FilesHaveThousandsOfRuns) {
  Make(3 << 20, 512);
  constexpr uint64_t kPiece = 512;
  const std::vector<uint8_t> contents = Contents(3 << 20, 7);
  std::unique_ptr<rio_file> files[] = {
      std::unique_ptr<rio_file>(root().create_file(u"kept", true, nullptr)),
      std::unique_ptr<rio_file>(root().create_file(u"deleted", true, nullptr))};
  uint64_t size = 0;
  // Ends with the first round in which the second file gets less than a whole piece. The two share
  // less than 3 MB, so the position in the contents stays within them.
  for (uint64_t done = kPiece; done == kPiece; size += kPiece) {
    for (const auto& file : files) file->write(contents.data() + size, kPiece, done);
  }
  EXPECT_GT(size, 1000 * kPiece);
  // The files are closed before one of them is deleted, so that its clusters become free.
  for (auto& file : files) file = nullptr;
  root().delete_file(u"deleted");
  // Each new file needs a record, so the MFT grows into the single clusters that the deleted file
  // left. A failed create gives null, which delete accepts.
  for (int i = 0; !root().has_error(); ++i) {
    delete root().create_file(Numbered(u"an empty file ", i), true, nullptr);
  }
  // Tells a full disk, the only acceptable end of the loop, from any other failure.
  EXPECT_EQ(TakeError(), file_errors::kDiskFull.code);
  ExpectSound();
  const std::vector<uint8_t> kept = Read(u"kept");
  EXPECT_TRUE(std::equal(kept.begin(), kept.end(), contents.begin()));
  const std::unique_ptr<rio_file> file(root().open_rw(u"kept", true));
  // The file had more than 500,000 bytes, so most of its runs go, along with the records that hold
  // them.
  file->set_size(100'000);
  EXPECT_FALSE(file->has_error());
  EXPECT_TRUE(Read(u"kept") == Contents(100'000, 7));
}

// Others have left the MFT's own record full, with its name in another one. What tells where the
// new records lie must be found without them.
TEST_F(NtfsVolume, TheMftOfAVolumeThatOthersFilledGrows) {
  image_ = std::make_unique<NtfsImage>(12 << 20);
  ASSERT_EQ(image_->Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c 1024 $img && " +
                        NtfsImage::Script() + " scatter $img 2260 2"),
            "");
  Mount();
  int count = 0;
  // The temporary closes each file at once. A null pointer, when no more can be created, ends the
  // loop.
  while (std::unique_ptr<rio_file>(root().create_file(Numbered(u"", count), true, nullptr))) {
    ++count;
  }
  EXPECT_EQ(TakeError(), file_errors::kDiskFull.code);
  EXPECT_GT(count, 300);
  ExpectSound();
}

// What is free lies in pieces of one file record each, some of four. More than ten records then
// tell where the MFT lies.
TEST_F(NtfsVolume, TheMftLiesInThousandsOfPlaces) {
  Make(8 << 20, 1024);
  const std::vector<uint8_t> contents = Contents(4096, 7);
  std::unique_ptr<rio_file> files[] = {
      std::unique_ptr<rio_file>(root().create_file(u"kept", true, nullptr)),
      std::unique_ptr<rio_file>(root().create_file(u"deleted", true, nullptr))};
  uint64_t done = 1;
  // In one round of 16 the second file gets four clusters instead of one. After it is deleted,
  // these are the free pieces, with clusters of the other file between them.
  for (int i = 0; done > 0; ++i) {
    files[0]->write(contents.data(), 1024, done);
    files[1]->write(contents.data(), i % 16 == 0 ? 4096 : 1024, done);
  }
  for (auto& file : files) file = nullptr;
  root().delete_file(u"deleted");
  EXPECT_FALSE(root().has_error());
  int count = 0;
  while (std::unique_ptr<rio_file>(root().create_file(Numbered(u"", count), true, nullptr))) {
    ++count;
  }
  EXPECT_EQ(TakeError(), file_errors::kDiskFull.code);
  // The volume counts as full only when little is left, so the scattered pieces must really have
  // been used for records.
  EXPECT_LT(root().free_space().free, 100'000);
  ExpectSound();
  volume_ = nullptr;
  // Record 0 is the MFT itself. ntfsinfo shows one $DATA attribute for each piece of its run list,
  // and as the runs are many, these pieces lie in different records.
  EXPECT_EQ(image_->Run("test $(ntfsinfo -f -v -i 0 $img | grep -c 'attribute $DATA') -gt 10"), "");
}

// Each free piece has room for two file records, wherever it begins.
TEST_F(NtfsVolume, AsManyFilesFitWhereverFreeSpaceBegins) {
  int counts[2] = {};
  for (int odd = 0; odd < 2; ++odd) {
    Make(4 << 20, 512);
    // 1500 bytes take three clusters of 512. In the second pass, whatever is written later
    // therefore begins an odd number of clusters further on.
    if (odd) Write(u"three clusters", 1500);
    const std::vector<uint8_t> contents = Contents(2048, 7);
    std::unique_ptr<rio_file> files[] = {
        std::unique_ptr<rio_file>(root().create_file(u"kept", true, nullptr)),
        std::unique_ptr<rio_file>(root().create_file(u"deleted", true, nullptr))};
    // Of 16 pieces, 15 go to the file that stays and one to the file that goes. Each piece has
    // 2048 bytes, which is two records of 1024.
    for (uint64_t done = 1; done > 0;) {
      for (int i = 0; i < 15; ++i) files[0]->write(contents.data(), 2048, done);
      files[1]->write(contents.data(), 2048, done);
    }
    for (auto& file : files) file = nullptr;
    root().delete_file(u"deleted");
    while (
        std::unique_ptr<rio_file>(root().create_file(Numbered(u"", counts[odd]), true, nullptr))) {
      ++counts[odd];
    }
    EXPECT_EQ(TakeError(), file_errors::kDiskFull.code);
    ExpectSound();
  }
  // A difference of two percent is allowed: with 500 files, 10 more or fewer.
  EXPECT_NEAR(counts[0], counts[1], counts[0] / 50);
}

// Wherever an access fails, somebody hears of it, and nothing is half done once the device works
// again.
TEST_F(NtfsVolume, AFailingDeviceLeavesNothingHalfDone) {
  Make(4 << 20, 1024);
  Write(u"untouched", 20'000, 5);
  Write(u"touched", 20'000, 5);
  for (int i = 0; i < 40; ++i) Write(Numbered(u"name ", i), i * 30);
  volume_ = nullptr;
  // Each pass below starts from this copy, so failures do not add up from one pass to the next.
  ASSERT_EQ(image_->Run("cp $img before"), "");
  for (const auto operation : {Fdisk::IoOperation::kRead, Fdisk::IoOperation::kWrite}) {
    int failures = 0;
    for (const uint64_t later : {0, 3, 8, 20}) {
      SCOPED_TRACE(later);
      ASSERT_EQ(image_->Run("cp before $img"), "");
      Mount();
      volume_->disk.Fail(operation, later);
      // Takes the error away as it counts it, so that one failure is not counted again after the
      // next operation.
      const auto count = [&] { failures += root().take_error() ? 1 : 0; };
      // A write that comes short counts as a failure that was reported.
      failures += Write(u"new", 30'000) < 30'000;
      failures += Write(u"touched", 50'000, 9) < 50'000;
      root().move(u"name 7", u"a longer name than that");
      count();
      for (int i = 10; i < 30; ++i) {
        root().delete_file(Numbered(u"name ", i));
        count();
      }
      root().create_dir(u"folder", nullptr);
      count();
      // Whatever was held back until now may fail only here, and the driver tells of it by
      // throwing.
      try {
        volume_->driver->Flush();
      } catch (const Common::Error&) {
        ++failures;
      }
      // Moves the next failure out of reach. The flush that follows must then succeed, with
      // nothing left over from the failed one.
      volume_->disk.Fail(operation, 1 << 30);  // no more
      EXPECT_NO_THROW(volume_->driver->Flush());
      EXPECT_TRUE(Read(u"untouched") == Contents(20'000, 5));
      volume_ = nullptr;
      EXPECT_EQ(image_->FindFaults(), "");
    }
    // Of the four positions at which the device fails, some may leave the caller with nothing to
    // notice, but errors must arrive.
    EXPECT_GE(failures, 3);
  }
}

// A short name in the root of a folder's index gives way to the long one before it, for which the
// root has no room. The device dies at any write of that.
TEST_F(NtfsVolume, ADyingDeviceLosesNoNameWhenTheRootOfAnIndexMoves) {
  constexpr int kNames = 110, kFirst = 20, kEnd = 25;  // one of these is in the root
  const auto name = [](int i) { return Numbered(u"", 100 + i); };
  Make(2 << 20, 1024);
  root().create_dir(u"folder", nullptr);
  for (int i = 0; i < kNames; ++i) root().create_dir(u"folder\\" + name(i), nullptr);
  EXPECT_FALSE(root().has_error());
  volume_ = nullptr;
  ASSERT_EQ(image_->Run("cp $img before"), "");
  bool died = true;
  // The device lives for one more write each time, until a pass ends without an error. By then it
  // has died at every write of the sequence.
  for (uint64_t writes = 1; died; ++writes) {
    SCOPED_TRACE(writes);
    ASSERT_EQ(image_->Run("cp before $img"), "");
    Mount();
    volume_->disk.FailForGood(Fdisk::IoOperation::kWrite, writes);
    for (int i = kFirst; i < kEnd; ++i) {
      // For i = 20 this is "119" and 180 times x, which sorts right behind "119" and before "120".
      // So when "120" is removed from the root of the index, the long name is the one to take its
      // place.
      const std::u16string before = name(i - 1) + std::u16string(180, u'x');
      root().create_dir(u"folder\\" + before, nullptr);
      root().remove_dir(u"folder\\" + name(i));
      root().remove_dir(u"folder\\" + before);
    }
    died = root().has_error();
    Mount();
    const std::unique_ptr<rio_dir> folder(root().open_dir(u"folder"));
    for (int i = 0; i < kNames; ++i) {
      const std::unique_ptr<i_dir::iterator> found(folder->find(name(i)));
      // Only the names that the steps remove may be missing, whichever write was the last.
      ASSERT_TRUE(found || (i >= kFirst && i < kEnd)) << i;
    }
  }
}

}  // namespace
