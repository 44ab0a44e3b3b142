#include "fs_drivers/ext/ext_driver.h"

#include <gtest/gtest.h>

#include "fs_formats/ext/name_hash.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/ext_volume.h"
#include "tests/fixtures/volume_model.h"

namespace {

using fixtures::CodeOf;
using fixtures::ExtVolume;

struct Kind {
  const char* options;
  uint64_t size = 8 << 20;
  uint32_t sector_size = 512;
};

class ExtLife : public testing::TestWithParam<Kind> {};

TEST_P(ExtLife, VolumeKeepsWhatItWasGiven) {
  ExtVolume volume(GetParam().size, GetParam().options, GetParam().sector_size);
  for (uint32_t seed = 1; seed <= 2; ++seed) {
    auto driver = volume.Mount();
    auto root = driver->OpenRootDirectory();
    const std::string folder = "life " + std::to_string(seed);
    root->create_dir(std::u16string(folder.begin(), folder.end()), nullptr);
    const std::unique_ptr<rio_dir> inner(
        root->open_dir(std::u16string(folder.begin(), folder.end())));
    ASSERT_TRUE(inner);
    fixtures::VolumeModel model(*inner, seed, 300'000);
    model.Run(400);
    model.Check();
    if (testing::Test::HasFailure()) break;
    const std::string expected = volume.image().path() + ".expected/" + folder;
    model.SaveTo(expected);
  }
  volume.Check();
  EXPECT_TRUE(
      volume.image().Run("mkdir found && debugfs -R 'rdump / found' $img && "
                         "rm -rf found/lost+found && diff -r found disk.img.expected"))
      << volume.image().output().substr(0, 3000);
}

INSTANTIATE_TEST_SUITE_P(
    Kinds, ExtLife,
    testing::Values(Kind{"-t ext2 -b 1024 -N 512"}, Kind{"-t ext2 -b 4096 -r 0"},
                    Kind{"-t ext3 -b 1024 -J size=1"},
                    Kind{"-t ext4 -b 1024 -O ^metadata_csum,uninit_bg -J size=1"},
                    Kind{"-t ext4 -b 4096 -O ^metadata_csum,uninit_bg,^has_journal", 8 << 20, 4096},
                    Kind{"-t ext4 -b 2048 -g 1024 -O ^metadata_csum,^resize_inode,meta_bg,"
                         "^has_journal"}));

std::u16string Name(int number) { return u"file " + std::u16string(1, char16_t(u'a' + number)); }

// Whichever write of the device fails, what was reported as written is there afterwards, the volume
// is sound, and nowhere shows what lay on the disk before.
TEST(ExtDriver, OneFailedWriteDamagesNothing) {
  constexpr int kFiles = 8;
  for (const char* options : {"-t ext4 -b 1024 -O ^metadata_csum,uninit_bg,^has_journal -N 64",
                              "-t ext2 -b 1024 -N 64"}) {
    const ExtVolume made(1 << 20, options);
    for (uint64_t failing = 0; failing < 60; failing += 1 + failing / 8) {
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
          file->seek_set(i % 3 * 3000);
          file->write(data.data(), data.size(), done);
          file->take_error();
          file->flush();
          file->take_error();
          if (done == data.size()) written[i] = data;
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
        EXPECT_EQ(std::ranges::count(bytes, 0xa5), 0) << options << ' ' << failing << ' ' << i;
        if (written[i].empty()) continue;
        bytes.erase(bytes.begin(), bytes.begin() + i % 3 * 3000);
        EXPECT_TRUE(bytes == written[i]) << options << ' ' << failing << ' ' << i;
      }
      if (HasFailure()) return;
    }
  }
}

// Names of every length, with letters outside ASCII, as debugfs hashes them.
TEST(ExtNameHash, AgreesWithOtherPrograms) {
  constexpr char kSeed[] = "01234567-89ab-cdef-0123-456789abcdef";
  const uint8_t seed[] = {0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef,
                          0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef};
  std::string commands, expected;
  for (uint8_t version = 0; version < 6; ++version) {
    for (size_t length = 1; length <= 255; length += 1 + length / 9) {
      std::string name;
      for (size_t i = 0; name.size() < length; ++i) {
        name += i % 5 == 4 && name.size() + 2 <= length ? "\xc3\xa9" : std::string(1, 'a' + i % 23);
      }
      commands += "dx_hash -h " + std::to_string(version) + " -s " + kSeed + " " + name + "\n";
      char hash[16];
      std::snprintf(hash, sizeof(hash), "%x", ext::HashName(name, version, seed).value());
      expected += std::string("is 0x") + hash + "\n";
    }
  }
  fixtures::DiskImage image(0);
  std::ofstream(image.path() + ".commands") << commands;
  ASSERT_TRUE(image.Run("debugfs -f disk.img.commands 2>/dev/null | grep -o 'is 0x[0-9a-f]*'"));
  EXPECT_EQ(image.output(), expected);
}

}  // namespace
