/*
 * Tests how an ext driver reads and changes ext2, ext3 and ext4 volumes, when all is well, when
 * the device fails and when the volume is damaged in one place. A test formats an ExtVolume, may
 * prepare or break it with debugfs or dd, then mounts it and works through its root directory. The
 * outcome is checked by other programs or by a new mount, so that nothing rests on what the old
 * mount remembers. Before such a check root and driver are let go, by the end of a block or by
 * nullptr, as they may still hold changes.
 */
#include "fs_drivers/ext/ext_driver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "fs_formats/ext/name_hash.h"
#include "kernel/text/utf.h"
#include "tests/fixtures/backup_records.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/ext_volume.h"
#include "tests/fixtures/memory_disk.h"
#include "tests/fixtures/seeds.h"
#include "tests/fixtures/volume_model.h"

namespace {

using fixtures::CodeOf;
using fixtures::ExtVolume;

struct Format {
  const char* options;
  uint64_t size = 4 << 20;
  uint32_t sector_size = 512;
};

class ExtLife : public testing::TestWithParam<Format> {};

// Two lives share a volume, each in a folder of its own, so the second works around what the first
// has left. The model saves what it expects beside the image, and debugfs dumps the volume for
// diff to compare, which keeps the driver's own reading out of that verdict.
TEST_P(ExtLife, VolumeKeepsWhatItWasGiven) {
  ExtVolume volume(GetParam().size, GetParam().options, GetParam().sector_size);
  int refusals = 0;
  for (uint32_t seed = 1; seed <= 2; ++seed) {
    auto driver = volume.Mount();
    auto root = driver->OpenRootDirectory();
    const std::string folder = "life " + std::to_string(seed);
    root->create_dir(std::u16string(folder.begin(), folder.end()), nullptr);
    const std::unique_ptr<rio_dir> inner(
        root->open_dir(std::u16string(folder.begin(), folder.end())));
    ASSERT_TRUE(inner);
    fixtures::VolumeModel model(*inner, seed, 300'000);
    model.Run(250);
    model.Check();
    refusals += model.refusals();
    if (testing::Test::HasFailure()) break;
    const std::string expected = volume.image().path() + ".expected/" + folder;
    model.SaveTo(expected);
  }
  volume.Check();
  // The lost+found in the dump comes from formatting and is unknown to the model, so it goes
  // before the comparison.
  EXPECT_TRUE(
      volume.image().Run("mkdir found && debugfs -R 'rdump / found' $img && "
                         "rm -rf found/lost+found && diff -r found disk.img.expected"))
      << volume.image().output().substr(0, 3000);
}

// One access to the device fails somewhere in a life, which goes on. Only what that operation wrote
// into a file may be there in part.
TEST_P(ExtLife, OneFailedAccessHarmsNothing) {
  constexpr int kSteps = 120;
  // Formatted once, then copied for each round, so that no round sees what another has done.
  const ExtVolume made(GetParam().size, GetParam().options, GetParam().sector_size);
  for (const uint32_t seed : fixtures::Seeds(3)) {
    for (const auto operation : {Fdisk::IoOperation::kRead, Fdisk::IoOperation::kWrite}) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", operation " << int(operation));
      ExtVolume volume(made);
      auto driver = volume.Mount();
      auto root = driver->OpenRootDirectory();
      fixtures::VolumeModel model(*root, seed, 30'000);
      model.DeviceMayFail();
      // The prime spreads neighbouring seeds over the range: seed 1 gives 59 for reads or 319 for
      // writes, seed 2 gives 58 or 238.
      volume.disk().Fail(operation,
                         seed * 7919 % (operation == Fdisk::IoOperation::kRead ? 60 : 400));
      model.Run(kSteps);
      volume.disk().Heal();
      CodeOf([&] { driver->Flush(); });  // may tell of what failed
      // The first flush may return an error that was kept. The second has to succeed, as the disk
      // is healed and an error is told once.
      EXPECT_EQ(CodeOf([&] { driver->Flush(); }), 0u);
      root = nullptr;
      driver = volume.Mount();
      root = driver->OpenRootDirectory();
      // From here the model compares with a new mount and no longer excuses failures, so what
      // counts is what reached the disk.
      model.Remount(*root);
      model.DeviceMayFail(false);
      model.Check();
      root = nullptr;
      driver = nullptr;
      volume.Check();
      if (HasFailure()) return;
    }
  }
}

// The list varies block size, sector size, journal and the layout of groups. Small groups give
// even a small volume several: 4096 blocks of 1024 bytes at 512 a group make eight.
INSTANTIATE_TEST_SUITE_P(
    Kinds, ExtLife,
    testing::Values(Format{"-t ext2 -b 1024 -N 512"}, Format{"-t ext2 -b 4096 -r 0"},
                    Format{"-t ext3 -b 1024 -J size=1"},
                    Format{"-t ext4 -b 1024 -O ^metadata_csum,uninit_bg -J size=1"},
                    Format{"-t ext4 -b 4096 -O ^metadata_csum,uninit_bg,^has_journal", 8 << 20,
                           4096},
                    Format{"-t ext4 -b 1024 -g 512 -O ^metadata_csum,uninit_bg,^has_journal,"
                           "sparse_super2"},
                    Format{"-t ext4 -b 2048 -g 1024 -O ^metadata_csum,^resize_inode,meta_bg,"
                           "^has_journal"}));

// Each number gives one letter, so it has to stay below 26: 0 becomes "file a", 7 becomes "file
// h".
std::u16string Name(int number) { return u"file " + std::u16string(1, char16_t(u'a' + number)); }

// Whichever write of the device fails, what was reported as written is there afterwards, the volume
// is sound, and nowhere shows what lay on the disk before.
TEST(ExtDriver, OneFailedWriteDamagesNothing) {
  constexpr int kFiles = 8;
  for (const char* options : {"-t ext4 -b 1024 -O ^metadata_csum,uninit_bg,^has_journal -N 64",
                              "-t ext2 -b 1024 -N 64"}) {
    const ExtVolume made(1 << 20, options);
    // Early writes are tried one by one, later ones with growing gaps: 0, 1, 2, 3, 4, 6, 8, 11, 14
    // and so on up to 59.
    for (uint64_t failing = 0; failing < 60; failing += 1 + failing / 4) {
      ExtVolume volume(made);
      volume.disk().Fail(Fdisk::IoOperation::kWrite, failing);
      std::vector<std::vector<uint8_t>> written(kFiles);
      {
        auto driver = volume.Mount();
        auto root = driver->OpenRootDirectory();
        for (int i = 0; i < kFiles; ++i) {
          const std::unique_ptr<rio_file> file(root->create_file(Name(i), true, nullptr));
          if (!file) continue;
          std::vector<uint8_t> data(5000 * i + 300, static_cast<uint8_t>(i + 1));
          uint64_t done = 0;
          // Files 0, 3 and 6 start at 0, the others behind a gap of 3000 or 6000 bytes that is
          // never written.
          file->seek_set(i % 3 * 3000);
          file->write(data.data(), data.size(), done);
          // Errors are taken and dropped, since a failure is expected here. Whether the file
          // counts as written is decided by done alone.
          file->take_error();
          file->flush();
          file->take_error();
          if (done == data.size()) written[i] = data;
          // Files 1 and 4 are deleted once files 2 and 5 are written, and their contents are not
          // expected any more.
          if (i % 3 == 2) root->delete_file(Name(i - 1)), written[i - 1].clear();
        }
        EXPECT_EQ(CodeOf([&] { driver->Flush(); }), 0u);
      }
      volume.Check();
      auto root = volume.Mount()->OpenRootDirectory();
      for (int i = 0; i < kFiles; ++i) {
        const std::unique_ptr<ri_file> file(root->open_file(Name(i), true));
        if (!file) {
          EXPECT_TRUE(written[i].empty()) << options << ' ' << failing << ' ' << i;
          continue;
        }
        std::vector<uint8_t> bytes(file->size());
        uint64_t done = 0;
        file->read(bytes.data(), bytes.size(), done);
        EXPECT_EQ(done, bytes.size());
        // The test writes only values from 1 to 8 and gaps read as zeros, so 0xa5 can only come
        // from a block that is shown without having been written.
        EXPECT_EQ(std::ranges::count(bytes, 0xa5), 0) << options << ' ' << failing << ' ' << i;
        if (written[i].empty()) continue;
        // Drops the gap in front, 6000 bytes for file 5, so that the rest can be compared with the
        // data. A file that counts as written is long enough for that.
        bytes.erase(bytes.begin(), bytes.begin() + i % 3 * 3000);
        EXPECT_TRUE(bytes == written[i]) << options << ' ' << failing << ' ' << i;
      }
      if (HasFailure()) return;
    }
  }
}

// Names of every length, with letters outside ASCII, as debugfs hashes them.
// Whatever has to come before what: a disk may need milliseconds for each write.
TEST(ExtDriver, ManyChangesOfOneKindShareTheirWrites) {
  constexpr int kFiles = 200;
  for (const char* options : {"-t ext4 -b 1024 -O ^metadata_csum,uninit_bg,^has_journal -N 1024",
                              "-t ext2 -b 1024 -N 1024"}) {
    SCOPED_TRACE(options);
    ExtVolume volume(4 << 20, options);
    {
      const auto driver = volume.Mount();
      const auto root = driver->OpenRootDirectory();
      // Counts the writes of two hundred equal changes together with the flush that ends them.
      // Fewer than fifty have to do, so even one write for every fourth change is too many. The
      // order of the calls matters, as each kind of change needs the names as the one before left
      // them.
      const auto repeat = [&](const char* what, auto change) {
        volume.disk().ForgetWrites();
        for (int i = 0; i < kFiles; ++i) change(Utf8ToWide(std::to_string(1000 + i)));
        driver->Flush();
        EXPECT_LT(volume.disk().writes().size(), kFiles / 4) << what;
        EXPECT_FALSE(root->has_error()) << what;
      };
      repeat("create folders", [&](const auto& name) { root->create_dir(name, nullptr); });
      repeat("delete folders", [&](const auto& name) { root->remove_dir(name); });
      repeat("create files", [&](const auto& name) {
        const std::unique_ptr<rio_file> file(root->create_file(name, true, nullptr));
        uint64_t done = 0;
        file->write("content", 7, done);
      });
      // 1000 becomes x000 and 1199 becomes x199, so no two names meet.
      repeat("rename files", [&](const auto& name) { root->move(name, u"x" + name.substr(1)); });
      repeat("delete files", [&](const auto& name) { root->delete_file(u"x" + name.substr(1)); });
    }
    volume.Check();
  }
}

// The names were moved; the old folder's links and what lies in the moved one were not told yet.
TEST(ExtDriver, FoldersThatADeadHostWasMovingCanBeMovedAndDeleted) {
  ExtVolume volume(1 << 20, "-t ext2 -b 1024 -N 64");
  // Rebuilds a move from old to the root that stopped after the names. The root's 6 links are
  // right: two of its own and one each for lost+found, old, new and moved. But old still counts
  // moved, and the parent entry in moved still names old.
  for (const char* command : {"mkdir old", "mkdir new", "mkdir old/moved", "ln old/moved moved",
                              "unlink old/moved", "sif / links_count 6"}) {
    ASSERT_TRUE(volume.image().Run("debugfs -w -R '" + std::string(command) + "' $img"));
  }
  auto driver = volume.Mount();
  auto root = driver->OpenRootDirectory();
  // By now old is empty, though its link count still tells of a folder inside, so the count alone
  // must not decide.
  root->remove_dir(u"old");
  EXPECT_FALSE(root->has_error());
  // The parent that moved names has just been deleted, and the move has to cope with that.
  root->move(u"moved", u"new/moved");
  EXPECT_FALSE(root->has_error());
  root = nullptr;
  driver = nullptr;
  volume.Check();
}

// The folder then has two names, and whoever deletes one of them must know.
TEST(ExtDriver, AnUnfinishedMoveThatCannotBeReadForbidsChanges) {
  ExtVolume made(1 << 20, "-t ext2 -b 1024 -N 64");
  {
    const auto root = made.Mount()->OpenRootDirectory();
    for (const char16_t* name : {u"old", u"new", u"old/moved"}) root->create_dir(name, nullptr);
  }
  // For each number of writes from 0 to 7 the failing read goes from 0 to 8, which makes 72
  // rounds.
  for (uint64_t writes = 0, reads = 0; writes < 8; reads == 8 ? ++writes, reads = 0 : ++reads) {
    SCOPED_TRACE(testing::Message() << writes << " writes, then " << reads << " reads");
    ExtVolume volume(made);
    // The device takes that many writes and no more, so the move may stop with the folder under
    // both names.
    volume.disk().FailForGood(Fdisk::IoOperation::kWrite, writes);
    volume.Mount()->OpenRootDirectory()->move(u"old/moved", u"new/moved");
    volume.disk().Heal();
    volume.disk().Fail(Fdisk::IoOperation::kRead, reads);
    // Mounting or any step may fail here, and the outcome is dropped. What matters is that no
    // folder is freed while another name still leads to it, for the new file could then take its
    // inode.
    CodeOf([&] {
      const auto root = volume.Mount()->OpenRootDirectory();
      root->remove_dir(u"new/moved");
      delete root->create_file(u"file", true, nullptr);
    });
    volume.disk().Heal();
    const auto root = volume.Mount()->OpenRootDirectory();
    for (const char16_t* parent : {u"old", u"new"}) {
      const std::unique_ptr<rio_dir> folder(root->open_dir(parent));
      ASSERT_TRUE(folder);
      // Either name may be gone, but one that is left has to lead to a folder that can be opened
      // and listed.
      if (!std::unique_ptr<i_dir::iterator>(folder->find(u"moved"))) continue;
      const std::unique_ptr<rio_dir> moved(folder->open_dir(u"moved"));
      ASSERT_TRUE(moved);
      EXPECT_TRUE(std::unique_ptr<i_dir::iterator>(moved->begin()));
    }
  }
}

// As another system leaves them when it goes on after a crash.
TEST(ExtDriver, WrongSumsOfWhatIsFreeAreMended) {
  ExtVolume volume(1 << 20, "-t ext2");
  // 4294967294 free inodes and as many free blocks are far more than a volume of 1 MiB can have.
  // Creating one folder has to be enough to put both sums right.
  ASSERT_TRUE(
      volume.image().Run("debugfs -w -R 'ssv free_inodes_count 0xfffffffe' $img && "
                         "debugfs -w -R 'ssv free_blocks_count 0xfffffffe' $img"));
  volume.Mount()->OpenRootDirectory()->create_dir(u"folder", nullptr);
  volume.Check();
}

TEST(ExtDriver, AVolumeThatItDoesNotLeaveInOrderWillBeChecked) {
  ExtVolume volume(1 << 20, "-t ext2 -b 1024 -N 64");
  // Returns whether the volume counts as clean afterwards. For false the device dies after the
  // folder was created but before the driver is released, so what the release would still write is
  // lost.
  const auto change = [&](bool to_the_end) {
    auto driver = volume.Mount();
    driver->OpenRootDirectory()->create_dir(Name(to_the_end), nullptr);
    if (!to_the_end) volume.disk().FailForGood(Fdisk::IoOperation::kWrite);
    driver = nullptr;
    volume.disk().Heal();
    return volume.Ask("show_super_stats -h").find("not clean") == std::string::npos;
  };
  EXPECT_TRUE(change(true));
  EXPECT_FALSE(change(false));
  // A mount that ends well must not wipe out the mark that an earlier one left.
  EXPECT_FALSE(change(true)) << "nobody has checked it yet";
}

TEST(ExtNameHash, AgreesWithOtherPrograms) {
  constexpr char kSeed[] = "01234567-89ab-cdef-0123-456789abcdef";
  // The same sixteen bytes as in kSeed, in the order of its digits, since debugfs takes text and
  // HashName() takes bytes.
  const uint8_t seed[] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef,
                          0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef};
  std::string commands, expected;
  for (uint8_t version = 0; version < 6; ++version) {
    // Lengths grow by one up to 9 and then in wider steps: 9, 11, 13 and so on.
    for (size_t length = 1; length <= 255; length += 1 + length / 9) {
      std::string name;
      for (size_t i = 0; name.size() < length; ++i) {
        // Each fifth place takes a letter of two bytes if both still fit, so the length comes out
        // exactly: 5 gives "abcde", while 6 gives "abcd" and that letter. Its bytes lie above 0x7f
        // and so tell apart the hashes that take a char as signed from those that do not.
        name += i % 5 == 4 && name.size() + 2 <= length ? "\xc3\xa9" : std::string(1, 'a' + i % 23);
      }
      commands += "dx_hash -h " + std::to_string(version) + " -s " + kSeed + " " + name + "\n";
      char hash[16];
      std::snprintf(hash, sizeof(hash), "%x", ext::HashName(name, version, seed).value());
      expected += std::string("is 0x") + hash + "\n";
    }
  }
  // No volume is needed, only a place to run debugfs in. It answers the commands in their order,
  // so one comparison of the whole output covers all of them.
  fixtures::DiskImage image(0);
  std::ofstream(image.path() + ".commands") << commands;
  ASSERT_TRUE(image.Run("debugfs -f disk.img.commands 2>/dev/null | grep -o 'is 0x[0-9a-f]*'"));
  EXPECT_EQ(image.output(), expected);
}

constexpr char kExt4[] = "-t ext4 -b 1024 -O ^metadata_csum,^has_journal,uninit_bg";

// A file that cannot be opened fails the test and comes back empty, without stopping the caller.
std::vector<uint8_t> ReadAll(rio_dir& folder, std::u16string_view name) {
  const std::unique_ptr<ri_file> file(folder.open_file(name, true));
  EXPECT_TRUE(file) << std::hex << folder.take_error().Code();
  if (!file) return {};
  std::vector<uint8_t> bytes(file->size());
  uint64_t done = 0;
  file->read(bytes.data(), bytes.size(), done);
  EXPECT_EQ(done, bytes.size());
  return bytes;
}

// Opens the file, or creates it if that fails, and fills the range with one value. An offset
// behind the end leaves a hole. A failed ASSERT ends only this function, not the test that called
// it.
void WriteAt(rio_dir& folder, std::u16string_view name, uint64_t offset, size_t size,
             uint8_t value) {
  std::unique_ptr<rio_file> file(folder.open_rw(name, true));
  if (!file) file.reset(folder.create_file(name, true, nullptr));
  ASSERT_TRUE(file) << std::hex << folder.take_error().Code();
  uint64_t done = 0;
  file->seek_set(offset);
  file->write(std::vector<uint8_t>(size, value).data(), size, done);
  EXPECT_EQ(done, size);
}

// Long names make an index of two levels, letters outside ASCII show whether their sign counts.
TEST(ExtDriver, IndexedDirectoriesAreReadLikeOthers) {
  // A name has up to three digits and 100 letters of two bytes, so its entry takes 212 bytes and a
  // block of 1024 holds four. 560 names need 140 blocks, more than the 124 that the root of the
  // index can point to.
  for (const char* options : {"-t ext3 -b 1024 -J size=1", "-t ext4 -b 1024 -O metadata_csum"}) {
    ExtVolume volume(8 << 20, std::string(options) + " -d files", 512,
                     "mkdir -p files/many && cd files/many && tail=$(printf 'é%.0s' $(seq 100)) &&"
                     "for i in $(seq 560); do echo $i >$i$tail; done; cd ../..");
    // The semicolon is needed because e2fsck does not return 0 after it has rebuilt folders. The
    // grep makes sure that the index really got its second level.
    ASSERT_TRUE(
        volume.image().Run("e2fsck -fyD $img; debugfs -R 'htree_dump many' $img |"
                           "grep 'Indirect levels: 1'"))
        << volume.image().output();
    auto root = volume.Mount()->OpenRootDirectory();
    const std::unique_ptr<rio_dir> folder(root->open_dir(u"many"));
    ASSERT_TRUE(folder);
    int count = 0;
    const std::unique_ptr<i_dir::iterator> entry(folder->begin());
    // The end of the list shows as an error of the iterator as well, so the count below has to
    // prove that nothing stopped it early.
    for (; !entry->has_error(); entry->next(), ++count) {
      const std::u16string name(entry->name());
      const auto bytes = ReadAll(*folder, name);
      // The script wrote into each file the number with which its name begins.
      EXPECT_EQ(std::string(bytes.begin(), bytes.end()),
                std::string(name.begin(), name.begin() + name.find(u'é')) + "\n");
    }
    EXPECT_EQ(count, 560);
    EXPECT_FALSE(folder->open_file(u"561", true));
    EXPECT_EQ(folder->take_error().Code(), file_errors::kNotFound.code);
  }
}

// Offsets in every part of a block map, and enough pieces for a tree of two levels.
TEST(ExtDriver, FilesWithHolesAreMappedAndCutAnywhere) {
  for (const char* options : {kExt4, "-t ext2 -b 1024 -O ^large_file"}) {
    ExtVolume volume(8 << 20, options);
    std::map<uint64_t, uint8_t> pieces;
    // 7919 and 500 have no common factor, so every slot of 5000 bytes gets one piece, and the
    // values are mixed: an i of 1 puts 2 at 419 * 5000. The map then hands the pieces out from
    // front to back.
    for (uint64_t i = 0; i < 500; ++i) pieces[i * 7919 % 500 * 5000] = static_cast<uint8_t>(i + 1);
    // With blocks of 1024 bytes the triple indirect part of a block map begins at (12 + 256 +
    // 65536) * 1024 = 67383296, so all three lie in it. The last is beyond 2^31, on an ext2 volume
    // that was made without large_file.
    for (const uint64_t far : {70'000'000l, 90'000'001l, 3'000'000'000l}) pieces[far] = 3;
    // Descending, so that each cut has something to take off. The first falls one byte before the
    // last piece, and 12288 is exactly the end of the twelve direct blocks.
    const std::vector<uint64_t> cuts = {2'999'999'999, 80'000'000, 2'000'300, 600'000,
                                        12'288,        100,        0};
    {
      auto root = volume.Mount()->OpenRootDirectory();
      for (const auto& [offset, value] : pieces) WriteAt(*root, u"holes", offset, 1500, value);
    }
    volume.Check();
    for (const uint64_t cut : cuts) {
      {
        auto root = volume.Mount()->OpenRootDirectory();
        const std::unique_ptr<rio_file> file(root->open_rw(u"holes", true));
        file->set_size(cut);
        // Growing again brings the cut part back into the file, where it has to read as zeros and
        // not as what was there.
        file->set_size(cut + 3000);
        for (const auto& [offset, value] : pieces) {
          if (offset >= cut + 3000) continue;
          std::vector<uint8_t> bytes(2000), expected(2000);
          // A piece keeps what lies before the cut: at 2000300 the one at 2000000 keeps 300 of its
          // 1500 bytes. For a piece behind the cut the inner min makes the difference 0, which
          // would wrap around otherwise.
          std::fill_n(expected.begin(), std::min<uint64_t>(1500, cut - std::min(cut, offset)),
                      value);
          uint64_t done = 0;
          file->seek_set(offset);
          file->read(bytes.data(), bytes.size(), done);
          // Close to the end of the file fewer than 2000 bytes can be read, so both sides are cut
          // to what came.
          expected.resize(done);
          bytes.resize(done);
          EXPECT_TRUE(bytes == expected) << options << " cut " << cut << " at " << offset;
        }
      }
      volume.Check();
      if (HasFailure()) return;
    }
  }
}

TEST(ExtDriver, UnwrittenBlocksReadAsZerosUntilTheyAreWritten) {
  ExtVolume volume(4 << 20, kExt4);
  // Blocks behind the end are there for a file that will grow.
  ASSERT_TRUE(volume.image().Run(
      "debugfs -w -R 'write /dev/null f' $img && debugfs -w -R 'fallocate f 0 99' $img &&"
      "debugfs -w -R 'sif f size 51200' $img"));
  {
    auto root = volume.Mount()->OpenRootDirectory();
    EXPECT_EQ(ReadAll(*root, u"f"), std::vector<uint8_t>(51200));
    // This falls into blocks 20 to 22, in the middle of the unwritten ones, so the edges of 20 and
    // 22 have to become zeros. The next write goes to block 68, behind the end, and makes the file
    // 70010 bytes long with zeros between.
    WriteAt(*root, u"f", 20'500, 3000, 7);
    WriteAt(*root, u"f", 70'000, 10, 8);
    std::vector<uint8_t> expected(70'010);
    std::fill_n(expected.begin() + 20'500, 3000, 7);
    std::fill_n(expected.begin() + 70'000, 10, 8);
    EXPECT_TRUE(ReadAll(*root, u"f") == expected);
  }
  volume.Check();
}

TEST(ExtDriver, LinksAndNodesAreWhatOthersSee) {
  ExtVolume volume(4 << 20, std::string(kExt4) + " -I 256");
  // An inode holds a target of less than 60 bytes itself, so this one needs a block.
  const std::u16string long_target(200, u'x');
  {
    auto driver = volume.Mount();
    auto root = driver->OpenRootDirectory();
    WriteAt(*root, u"file", 0, 10, 1);
    root->hard_link(u"second", u"file");
    root->create_junction(u"short", u"file");
    root->create_junction(u"long", long_target);
    root->create_junction(u"changed", long_target);
    // Replaces a target that has a block by one that fits into the inode, so the block has to be
    // given back.
    root->create_junction(u"changed", u"tiny");
    root->create_node(u"pipe", static_cast<uint32_t>(object_kind::fifo), 0600, 0, 0);
    // A major number above 255 does not fit into the old form of device numbers.
    root->create_node(u"device", static_cast<uint32_t>(object_kind::block_device), 0640, 259, 3);
    root->set_mode(u"file", 04755);
    // 70000 is more than 16 bits hold, so both halves of the owner have to be stored.
    root->set_owner(u"file", 70'000, 5);
    SetEntryTimesRequest times;
    times.name = u"file";
    times.modified = 2'300'000'000'123;  // in 2042
    // One and a half seconds before 1970, so the seconds have to be rounded down for the fraction
    // to stay positive.
    times.created = -1'500;
    times.accessed = 1'000;
    root->control(times);
    EXPECT_FALSE(root->take_error());
    const std::unique_ptr<i_dir::iterator> file(root->find(u"second"));
    EXPECT_EQ(file->modified_time(), times.modified);
    EXPECT_EQ(file->created_time(), times.created);
    EXPECT_EQ(file->link_count(), 2u);

    // While the file is open by its first name it cannot be deleted by its second, as both lead to
    // one inode. The two links in the answer of debugfs below confirm that nothing was removed.
    const std::unique_ptr<ri_file> open(root->open_file(u"file", true));
    root->delete_file(u"second");
    EXPECT_EQ(root->take_error().Code(), file_errors::kAccessDenied.code);
  }
  volume.Check();
  EXPECT_THAT(volume.Ask("stat file"),
              testing::AllOf(testing::HasSubstr("Mode:  04755"), testing::HasSubstr("User: 70000"),
                             testing::HasSubstr("Links: 2"), testing::HasSubstr("2042")));
  EXPECT_THAT(volume.Ask("stat short"), testing::HasSubstr("\"file\""));
  EXPECT_THAT(volume.Ask("stat changed"), testing::HasSubstr("\"tiny\""));
  EXPECT_THAT(volume.Ask("stat device"), testing::HasSubstr("259:03"));
  EXPECT_THAT(volume.Ask("stat pipe"), testing::HasSubstr("Type: FIFO"));
  // The pointer to the driver is gone after this statement, so the directory itself has to keep
  // the mount going.
  auto root = volume.Mount()->OpenRootDirectory();
  const std::unique_ptr<i_dir::iterator> link(root->find(u"long"));
  EXPECT_EQ(link->link_target(), long_target);
}

// Also when the file was written before, and by whichever way they are set.
TEST(ExtDriver, TimesStayAsTheyWereSet) {
  ExtVolume volume(1 << 20, "-t ext2 -b 1024 -N 64");
  auto driver = volume.Mount();
  const auto root = driver->OpenRootDirectory();
  for (const std::u16string name : {u"by the file", u"by the folder"}) {
    std::unique_ptr<rio_file> file(root->create_file(name, true, nullptr));
    uint64_t done = 0;
    file->write("content", 7, done);
    if (name == u"by the file") {
      SetFileTimesRequest times;
      times.modified = 1'000'000'000'000;
      file->control(times);
      EXPECT_FALSE(file->has_error());
    } else {
      SetEntryTimesRequest times;
      times.name = name;
      times.modified = 1'000'000'000'000;
      root->control(times);
      EXPECT_FALSE(root->has_error());
    }
    // Closing the written file and flushing come after the time was set, and neither may put the
    // present time in its place.
    file = nullptr;
    driver->Flush();
    const std::unique_ptr<i_dir::iterator> entry(root->find(name));
    EXPECT_EQ(entry->modified_time(), 1'000'000'000'000);
    // The request does not name this time, so it has to stay as the creation of the file left it.
    // The limit lies in 2017, the time that was set in 2001.
    EXPECT_GT(entry->accessed_time(), 1'500'000'000'000) << "was not set";
  }
}

TEST(ExtDriver, AnEntryOfAnotherFolderOpensNothing) {
  ExtVolume volume(1 << 20, "-t ext2 -b 1024 -N 64");
  const auto root = volume.Mount()->OpenRootDirectory();
  root->create_dir(u"other", nullptr);
  const std::unique_ptr<rio_dir> other(root->open_dir(u"other"));
  // Both folders get the same name, so going by the name of the entry alone would open the wrong
  // file without an error.
  WriteAt(*root, u"name", 0, 1, 1);
  WriteAt(*other, u"name", 0, 1, 2);
  const std::unique_ptr<i_dir::iterator> entry(other->find(u"name"));
  EXPECT_FALSE(std::unique_ptr<rio_file>(root->open_rw(entry.get(), true)));
  EXPECT_EQ(root->take_error().Code(), file_errors::kOpenFailed.code);
  EXPECT_TRUE(std::unique_ptr<rio_file>(other->open_rw(entry.get(), true)));
}

TEST(ExtDriver, SharedAttributesGoWithTheLastFile) {
  // Inodes of 128 bytes have no room for attributes, so these go into a block of their own, which
  // has to be freed with the file.
  ExtVolume volume(4 << 20, std::string(kExt4) + " -I 128");
  ASSERT_TRUE(
      volume.image().Run("debugfs -w -R 'write /etc/passwd f' $img && "
                         "debugfs -w -R 'ea_set f user.colour green' $img"));
  {
    auto root = volume.Mount()->OpenRootDirectory();
    fixtures::RecordSink sink;
    const the_identifier entry(u"f");
    BackupRequest backup;
    backup.sink = &sink;
    backup.entry = &entry;
    root->control(backup);
    EXPECT_FALSE(root->take_error());
    std::vector<backup_record_kind> kinds;
    for (const auto& record : sink.records) kinds.push_back(record.kind);
    using Kind = backup_record_kind;
    ASSERT_EQ(kinds, (std::vector{Kind::attributes, Kind::posix_attributes, Kind::named_data,
                                  Kind::backup_data, Kind::times, Kind::driver_data}));
    // The length is given because the text holds zeros: 10 bytes in front, 12 for the name with
    // its zero and 5 for the value make 27.
    const std::string_view attribute("\x0c\0\5\0\0\0\0\0\0\0user.colour\0green", 27);
    EXPECT_EQ(sink.records[2].bytes, std::vector<uint8_t>(attribute.begin(), attribute.end()));
    EXPECT_EQ(sink.records[3].bytes.size(), 20 + ReadAll(*root, u"f").size());
    root->delete_file(u"f");
    EXPECT_FALSE(root->take_error());
  }
  volume.Check();
}

// --- Damage in one place ------------------------------------------------------------------------

TEST(ExtDriver, VolumesWithDamagedDescriptorsAreOnlyRead) {
  // Groups of 1024 blocks divide 4 MiB into four, and each entry breaks the descriptor of the
  // last. The two backslashes leave one for printf, which makes two commands of the last entry.
  for (const std::string damage :
       {"set_bg 3 inode_table 99999999", "set_bg 3 block_bitmap 1", "set_bg 3 checksum 1",
        "set_bg 3 inode_bitmap 0\\nfeature needs_recovery"}) {
    SCOPED_TRACE(damage);
    ExtVolume volume(4 << 20, "-t ext4 -b 1024 -g 1024 -J size=1 -O ^metadata_csum,uninit_bg");
    ASSERT_TRUE(volume.image().Run("debugfs -w -R 'write /etc/passwd f' $img && printf '" + damage +
                                   "' | debugfs -w -f - $img"));
    const auto root = volume.Mount()->OpenRootDirectory();
    EXPECT_FALSE(ReadAll(*root, u"f").empty());
    EXPECT_FALSE(std::unique_ptr<rio_file>(root->create_file(u"new", true, nullptr)));
    EXPECT_EQ(root->take_error().Code(), file_errors::kReadOnly.code);
    // Neither mounting nor the refused change may have touched the device.
    EXPECT_TRUE(volume.disk().writes().empty());
  }
}

TEST(ExtDriver, ADamagedNumberOfReservedBlocksHarmsNothing) {
  ExtVolume volume(24 << 20, "-t ext4 -b 1024 -O ^metadata_csum,uninit_bg,^has_journal");
  WriteAt(*volume.Mount()->OpenRootDirectory(), u"old", 0, 5000, 1);
  // 65535 blocks are more than the 24576 that the whole volume has, so a place reckoned from this
  // number would be wrong.
  ASSERT_TRUE(volume.image().Run("debugfs -w -R 'set_super_value reserved_gdt_blocks 65535' $img"));
  const auto root = volume.Mount()->OpenRootDirectory();
  WriteAt(*root, u"new", 0, 14 << 20, 2);  // in all groups
  EXPECT_EQ(ReadAll(*root, u"old"), std::vector<uint8_t>(5000, 1));
  EXPECT_EQ(ReadAll(*root, u"new"), std::vector<uint8_t>(14 << 20, 2));
}

// A group's descriptor names the inodes of another one, or blocks that a file has.
class ExtGroups : public testing::Test {
 protected:
  // Of the 32 inodes in each group the first group loses eleven to the system and lost+found. So
  // files 0 to 20 are in the first group, 21 to 52 in the second and 53 to 79 in the third.
  static constexpr int kFiles = 80;  // the last 27 of them in the third of four groups

  void SetUp() override {
    const auto root = volume.Mount()->OpenRootDirectory();
    for (int i = 0; i < kFiles; ++i) WriteAt(*root, NameOf(i), 0, 3000, ValueOf(i));
  }
  static std::u16string NameOf(int i) { return Utf8ToWide(std::to_string(i)); }
  static uint8_t ValueOf(int i) { return static_cast<uint8_t>(i + 1); }

  // Where a group has its "Inode table", "Block bitmap" or "Inode bitmap".
  std::string PlaceOf(const std::string& what, int group) {
    // The first sed keeps the number after "at" in each matching line, the second picks the line
    // of the group, counted from 1. Below, stoul drops the line break and throws if nothing was
    // found.
    EXPECT_TRUE(volume.image().Run("dumpe2fs $img 2>/dev/null | sed -n 's/.*" + what +
                                   " at \\([0-9]*\\).*/\\1/p' | sed -n " +
                                   std::to_string(group + 1) + "p"));
    return std::to_string(std::stoul(volume.image().output()));
  }
  void Change(const std::string& command) {
    ASSERT_TRUE(volume.image().Run("debugfs -w -R '" + command + "' $img"));
  }
  // How many files can be read. None of them shows anything else.
  int CountReadable() {
    int readable = 0;
    // Mounts anew each time, so that nothing remembered from before a change can hide its effect.
    const auto root = volume.Mount()->OpenRootDirectory();
    for (int i = 0; i < kFiles; ++i) {
      const std::unique_ptr<ri_file> file(root->open_file(NameOf(i), true));
      if (!file) {
        EXPECT_TRUE(root->take_error().Is(file_errors::kFileCorrupted));
        continue;
      }
      EXPECT_EQ(ReadAll(*root, NameOf(i)), std::vector<uint8_t>(3000, ValueOf(i))) << i;
      ++readable;
    }
    return readable;
  }

  ExtVolume volume{4 << 20, "-t ext2 -b 1024 -g 1024 -N 128"};
};

TEST_F(ExtGroups, InodesOfAnotherGroupAreAnError) {
  ASSERT_EQ(CountReadable(), kFiles);
  // Files 53 to 79 would now show the contents of files from the second group, if the driver
  // believed this.
  Change("set_bg 2 inode_table " + PlaceOf("Inode table", 1));
  EXPECT_EQ(CountReadable(), kFiles - 27) << "the copy tells that group 1 is right";
  // Group 1 begins at block 1025 with a copy of the superblock, and the copy of the descriptors
  // follows at 1026. With that gone nothing tells which of the two groups is right, so both are
  // refused and 21 files are left.
  ASSERT_TRUE(volume.image().Run("dd if=/dev/zero of=$img bs=1024 seek=1026 count=1 conv=notrunc"));
  EXPECT_EQ(CountReadable(), kFiles - 27 - 32) << "there is no copy";
}

TEST_F(ExtGroups, NothingNewIsWrittenWhereAFileIs) {
  // The first block of file 50. Below, a descriptor of the last group, which has none of the
  // files, is made to point there.
  const std::string block = std::to_string(std::stoul(volume.Ask("bmap 50 0")));
  for (const auto& [field, what] : {std::pair{"block_bitmap ", "Block bitmap"},
                                    {"inode_bitmap ", "Inode bitmap"},
                                    {"inode_table ", "Inode table"}}) {
    SCOPED_TRACE(what);
    const std::string place = PlaceOf(what, 3);
    Change(std::string("set_bg 3 ") + field + block);
    int made = 0;
    // Takes made by reference, so the name follows the count: after three files the loop at the
    // end deletes "new 2", "new 1" and "new 0".
    const auto new_name = [&] { return u"new " + NameOf(made); };
    {
      const auto root = volume.Mount()->OpenRootDirectory();
      // Goes on until no file can be created any more. On a full volume a write may fall short, so
      // done is not looked at.
      while (const std::unique_ptr<rio_file> file{root->create_file(new_name(), true, nullptr)}) {
        uint64_t done = 0;
        file->write(std::vector<uint8_t>(300'000, 0xff).data(), 300'000, done);
        ++made;
      }
    }
    EXPECT_GT(made, 0);
    // The right place is put back before the files are counted, so one that cannot be read now was
    // overwritten in the meantime.
    Change(std::string("set_bg 3 ") + field + place);
    EXPECT_EQ(CountReadable(), kFiles);
    const auto root = volume.Mount()->OpenRootDirectory();
    while (made-- > 0) root->delete_file(new_name());
    // Deleting them also makes room for the next kind of damage, which uses the same volume.
    EXPECT_FALSE(root->has_error());
  }
}

// Some programs leave the bits behind the last inode clear.
TEST_F(ExtGroups, ABitmapWithoutItsEndIsUsedAfterAHostHasDied) {
  // The block of the bitmap has 256 units of four bytes. Starting one unit in, dd clears the other
  // 255 and leaves the 32 bits that stand for the inodes of the group.
  ASSERT_TRUE(volume.image().Run("dd if=/dev/zero of=$img bs=4 count=255 conv=notrunc seek=" +
                                 std::to_string(std::stoul(PlaceOf("Inode bitmap", 0)) * 256 + 1)));
  // A wrong count, together with a state that is not clean, is what a host that died may leave.
  Change("set_bg 0 free_inodes_count 7");
  Change("set_super_value state 0");
  const auto root = volume.Mount()->OpenRootDirectory();
  root->delete_file(NameOf(0));
  EXPECT_FALSE(root->take_error());
  WriteAt(*root, u"new", 0, 3000, 1);
}

TEST(ExtDriver, ADamagedPartOfABlockMapHidesThatPartOfTheFile) {
  constexpr int kPieces = 300;  // more than three leaves hold
  // One block of data and one of nothing, so that no two pieces join into one extent. A leaf of
  // 1024 bytes holds 84 extents, so 300 pieces need four leaves.
  constexpr uint64_t kDistance = 2048;
  // The second leaf or indirect block.
  const std::string block =
      "block=$(debugfs -R 'stat f' $img | tr ',' '\\n' |"
      "sed -n 's/.*\\(ETB0\\|IND\\)):\\([0-9]*\\).*/\\2/p' | sed -n 2p) &&"
      "yes | dd of=$img bs=1024 seek=$block count=1 iflag=fullblock conv=notrunc";
  // Where that leaf begins, as the inode tells.
  const std::string earlier = "debugfs -w -R 'sif f block[6] 100' $img";
  // Full leaves begin at blocks 0, 168 and 336. With 300 for the second the blocks from 168 to 299
  // are left out, and the 400 below lies even behind the start of the third.
  const std::string later = "debugfs -w -R 'sif f block[6] 300' $img";
  const std::string behind_the_next = "debugfs -w -R 'sif f block[6] 400' $img";
  for (const auto& [options, damage] :
       std::vector<std::pair<const char*, std::string>>{{"-t ext2 -b 1024", block},
                                                        {kExt4, block},
                                                        {kExt4, earlier},
                                                        {kExt4, later},
                                                        {kExt4, behind_the_next}}) {
    SCOPED_TRACE(options + (": " + damage));
    ExtVolume volume(8 << 20, options);
    {
      const auto root = volume.Mount()->OpenRootDirectory();
      for (int i = 0; i < kPieces; ++i) WriteAt(*root, u"f", i * kDistance, 1024, 7);
    }
    ASSERT_TRUE(volume.image().Run(damage)) << volume.image().output();
    const auto root = volume.Mount()->OpenRootDirectory();
    const std::unique_ptr<i_dir::iterator> entry(root->find(u"f"));
    // 299 * 2048 + 1024 makes 613376. Size and times are in the inode and do not depend on the
    // damaged map.
    EXPECT_EQ(entry->size(), (kPieces - 1) * kDistance + 1024);
    EXPECT_GT(entry->modified_time(), 0);
    const std::unique_ptr<ri_file> file(root->open_file(u"f", true));
    ASSERT_TRUE(file);
    int readable = 0;
    for (int i = 0; i < kPieces; ++i) {
      uint8_t byte = 0;
      uint64_t done = 0;
      file->seek_set(i * kDistance);
      file->read(&byte, 1, done);
      // A piece is either right or reported as damaged; zeros or other bytes would pass damage off
      // as contents. Taking the error also clears the way for the next piece.
      EXPECT_TRUE(done == 1 ? byte == 7 : file->take_error().Is(file_errors::kFileCorrupted)) << i;
      if (byte == 7) ++readable;
    }
    EXPECT_GT(readable, kPieces / 3);
    EXPECT_LT(readable, kPieces);
  }
}

// What others leave in several nodes may have room in one, and what was cut off in front of a
// node's first extent may come back. Wherever the host dies then, all that is older can be read.
TEST(ExtDriver, FilesThatOthersHavePunchedHolesIntoSurviveAKilledHost) {
  constexpr uint64_t kBlock = 1024;
  constexpr uint64_t kSize = 800 * kBlock;
  ExtVolume made(4 << 20, kExt4);
  {
    const auto root = made.Mount()->OpenRootDirectory();
    for (uint64_t i = 0; i < kSize; i += 4 * kBlock) WriteAt(*root, u"f", i, 2 * kBlock, 7);
  }
  // Pieces of two blocks begin four apart, so a full leaf of 84 spans 336 blocks. These holes
  // leave 10, 6 and 5 extents in three leaves, 21 in all, which would fit into one.
  const std::string thinned = "punch f 40 335\\npunch f 360 779";
  struct Change {
    std::string others;
    uint64_t size;  // that the file gets first
    uint64_t written;
  };
  // The first two append a block, the second after cutting six off. The third has lost only block
  // 336, the first of the second leaf, and writes it back in front of what that leaf begins with
  // now.
  for (const auto& [others, size, written] : {Change{thinned, kSize, kSize},
                                              {thinned, kSize - 6 * kBlock, kSize - 6 * kBlock},
                                              {"punch f 336 336", kSize, 336 * kBlock}}) {
    SCOPED_TRACE(testing::Message() << others << "; " << size << ", " << written);
    ExtVolume volume(made);
    ASSERT_TRUE(volume.image().Run("printf '" + others + "\\n' | debugfs -w -f - $img"));
    volume.Check();
    std::ifstream image(volume.image().path(), std::ios::binary);
    fixtures::MemoryDisk disk({std::istreambuf_iterator<char>(image), {}});
    const auto mount = [&] {
      // Makes a new driver at each call, which sees the disk as it is at that moment.
      return std::make_shared<extfs::ExtfsDriver>(
          DriverVolume{disk, 0, Fdisk::SectorCount(disk), {}, {}});
    };
    const auto read_older = [&] {
      std::vector<uint8_t> bytes = ReadAll(*mount()->OpenRootDirectory(), u"f");
      // The file may have its old or its new size, with or without the new block. Cutting to size
      // and zeroing that block makes all of these equal. Only in the third change does written lie
      // inside size; in the others the resize drops the new block.
      bytes.resize(size);
      if (written < size) std::fill_n(bytes.begin() + written, kBlock, 0);
      return bytes;
    };
    const std::vector<uint8_t> expected = read_older();
    {
      const auto root = mount()->OpenRootDirectory();
      std::unique_ptr<rio_file>(root->open_rw(u"f", true))->set_size(size);
      WriteAt(*root, u"f", written, kBlock, 8);
    }
    // Goes through each point at which the host may have died, from before the first write to
    // after the last. What the mount itself writes is taken back, so that the count which ends the
    // loop stays the same.
    for (size_t writes = 0; writes <= disk.writes(); ++writes) {
      disk.GoTo(writes);
      disk.TakeBack([&] {
        EXPECT_TRUE(read_older() == expected) << writes << " of " << disk.writes() << " writes";
      });
    }
  }
}

// Their nodes have room for more, but a full volume has none for others.
TEST(ExtDriver, FilesThatOthersHavePunchedHolesIntoCanBeCutOnAFullVolume) {
  constexpr uint64_t kBlock = 1024;
  ExtVolume volume(4 << 20, kExt4);
  {
    const auto root = volume.Mount()->OpenRootDirectory();
    for (uint64_t i = 0; i < 2000; i += 4) WriteAt(*root, u"f", i * kBlock, 2 * kBlock, 7);
  }
  ASSERT_TRUE(
      volume.image().Run("printf 'punch f 40 335\\npunch f 400 1700' | debugfs -w -f - $img"));
  {
    const auto root = volume.Mount()->OpenRootDirectory();
    const std::unique_ptr<rio_file> filler(root->create_file(u"filler", true, nullptr));
    uint64_t done = 0;
    // As much as the whole volume has, so the write falls short and uses up what was free.
    filler->write(std::vector<uint8_t>(4 << 20).data(), 4 << 20, done);
    EXPECT_LT(done, 4u << 20);
    const std::unique_ptr<rio_file> file(root->open_rw(u"f", true));
    // Descending, and each a case of its own: 399 ends in a hole, 337 keeps a single block of the
    // second leaf, 5 divides the extent of blocks 4 and 5, and 0 leaves nothing.
    for (const uint64_t blocks : {1990, 1801, 1720, 399, 337, 30, 5, 0}) {
      std::vector<uint8_t> expected = ReadAll(*root, u"f");
      expected.resize(blocks * kBlock);
      file->set_size(expected.size());
      EXPECT_FALSE(file->take_error()) << blocks;
      EXPECT_TRUE(ReadAll(*root, u"f") == expected) << blocks;
    }
  }
  volume.Check();
}

TEST(ExtDriver, ADamagedBlockOfAFolderHidesItsNamesOnly) {
  constexpr int kFiles = 100;
  // The first block also holds the entries for the folder itself and its parent, the second holds
  // names only.
  for (const int damaged : {0, 1}) {
    ExtVolume volume(4 << 20, std::string(kExt4) + " -d files", 512,
                     "mkdir -p files/many && cd files/many &&"
                     "for i in $(seq 100); do echo $i >a-rather-long-name-$i; done; cd ../..");
    ASSERT_TRUE(volume.image().Run(
        "block=$(debugfs -R 'bmap many " + std::to_string(damaged) +
        "' $img) && yes | dd of=$img bs=1024 seek=$block count=1 iflag=fullblock conv=notrunc"))
        << volume.image().output();
    const auto root = volume.Mount()->OpenRootDirectory();
    const std::unique_ptr<rio_dir> folder(root->open_dir(u"many"));
    ASSERT_TRUE(folder);
    int listed = 0;
    const std::unique_ptr<i_dir::iterator> entry(folder->begin());
    for (; !entry->has_error(); entry->next()) {
      EXPECT_FALSE(ReadAll(*folder, entry->name()).empty());
      ++listed;
    }
    // An entry takes about 32 bytes, so a hundred names fill about four blocks, of which one is
    // lost.
    EXPECT_GT(listed, kFiles / 3);
    EXPECT_LT(listed, kFiles);
    EXPECT_TRUE(entry->take_error().Is(file_errors::kFileCorrupted)) << "some may be missing";
    // Nobody can tell whether that one is there.
    EXPECT_FALSE(std::unique_ptr<ri_file>(folder->open_file(u"other", true)));
    EXPECT_TRUE(folder->take_error().Is(file_errors::kFileCorrupted));
  }
}

// Block by block, one search for a name would take seconds.
TEST(ExtDriver, AFolderWhoseSizeIsDamagedTakesNoLongerToSearch) {
  for (const char* options : {kExt4, "-t ext2 -b 1024"}) {
    ExtVolume volume(4 << 20, options);
    ASSERT_TRUE(volume.image().Run(
        "printf 'mkdir folder\\nwrite /etc/passwd folder/file\\nsif folder size 0xfffffc00\\n' |"
        "debugfs -w -f - $img"));
    const auto root = volume.Mount()->OpenRootDirectory();
    const std::unique_ptr<rio_dir> folder(root->open_dir(u"folder"));
    ASSERT_TRUE(folder);
    EXPECT_FALSE(ReadAll(*folder, u"file").empty());
    // No clock is read. The size claims some four million blocks of 1024 bytes, and a thousand
    // searches through all of them would not end in any bearable time.
    for (int i = 0; i < 1000; ++i) {
      ASSERT_FALSE(folder->find(u"other"));
      // The name might be in the part that cannot be read, so the answer is damage and not that it
      // was not found.
      ASSERT_TRUE(folder->take_error().Is(file_errors::kFileCorrupted));
    }
  }
}

TEST(ExtDriver, HiddenInodesAreNotSeenAndNothingChanges) {
  ExtVolume volume(4 << 20, kExt4);
  ASSERT_TRUE(
      volume.image().Run("debugfs -w -R 'write /etc/passwd seen' $img && "
                         "debugfs -w -R 'write /etc/passwd hidden' $img"));
  const uint8_t visible[] = {0xff, 0x0f};  // inodes 1 to 12: the second file is 13
  // Inode 13 has the fifth bit of the second byte, which 0x0f leaves clear.
  auto root = volume.Mount({visible, 13})->OpenRootDirectory();
  EXPECT_FALSE(ReadAll(*root, u"seen").empty());
  EXPECT_FALSE(root->find(u"hidden"));
  EXPECT_EQ(root->take_error().Code(), file_errors::kNotFound.code);
  // Changes are refused even for a file that can be seen, as long as another one is hidden.
  root->set_mode(u"seen", 0600);
  EXPECT_EQ(root->take_error().Code(), file_errors::kReadOnly.code);
  root->create_dir(u"new", nullptr);
  EXPECT_EQ(root->take_error().Code(), file_errors::kReadOnly.code);
  // Released before the writes are looked at, so that one made on leaving would show too.
  root = nullptr;
  EXPECT_TRUE(volume.disk().writes().empty());
}

}  // namespace
