#include "fs_drivers/hfsplus/hfsplus_driver.h"

#include <gtest/gtest.h>

#include "tests/fixtures/code_of.h"
#include "tests/fixtures/hfsplus_volume.h"
#include "tests/fixtures/volume_model.h"

namespace {

using fixtures::CodeOf;
using fixtures::HfsPlusVolume;

struct Kind {
  const char* options;
  uint32_t sector_size = 512;
};

class HfsPlusLife : public testing::TestWithParam<Kind> {};

TEST_P(HfsPlusLife, VolumeKeepsWhatItWasGiven) {
  HfsPlusVolume volume(24 << 20, GetParam().options, GetParam().sector_size);
  auto driver = volume.Mount();
  auto root = driver->OpenRootDirectory();
  fixtures::VolumeModel model(*root, 7);
  model.FullFoldersStay();
  model.Run(400);
  model.Check();
  root = nullptr;
  driver = nullptr;
  volume.Check();
}

INSTANTIATE_TEST_SUITE_P(Kinds, HfsPlusLife,
                         testing::Values(Kind{""}, Kind{"--block 512"}, Kind{"--exact --journal"},
                                         Kind{"--hfsx --block 16384 --node 8192"},
                                         Kind{"--block 4096", 4096}));

}  // namespace
