#include "fs_drivers/ext/ext_driver.h"

#include <gtest/gtest.h>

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

}  // namespace
