// Volumes of FAT12, FAT16 and FAT32, fragmented, more or less full, and with clusters of all sizes.
#include <gtest/gtest.h>

#include <fstream>

#include "tests/fs_processors/random_volume.h"

namespace resizer {
namespace {

class RandomFat : public RandomVolume {
 public:
  // The values go to the base class in this order: the seed, two numbers, a command that checks an
  // image and one that copies its files to `out`.
  explicit RandomFat(uint32_t seed)
      : RandomVolume(seed, 700, 400'000, "fsck.fat -n $img",
                     "MTOOLS_SKIP_CHECK=1 mcopy -s -n -m -i $img '::/*' out") {}

 private:
  // Gives up with false when the formatter fails or warns, and nothing has been copied to the
  // volume by then. The description is set before that, so a refused format has one too.
  bool Make(Random& random, fixtures::DiskImage& image) override {
    std::string format = "mkfs.fat -s " + std::to_string(1 << random.Between(0, 7));
    if (random.OneIn(2)) format += " -F " + random.Pick({"12", "16", "32"});
    if (random.OneIn(3)) format += " -f 1";
    if (random.OneIn(3)) format += " -R " + std::to_string(random.Between(8, 100));
    // A root entry takes 32 bytes, so multiples of 16 fill whole sectors of 512 bytes: 32 to 960
    // entries.
    if (random.OneIn(3)) format += " -r " + std::to_string(random.Between(2, 60) * 16);
    if (random.OneIn(2)) format += " -a";
    description_ = std::to_string(sectors()) + " sectors, " + format;
    // Its tools take a small FAT32 for FAT16.
    if (!image.Run(format + " $img") || image.output().find("WARNING") != std::string::npos) {
      return false;
    }

    const std::filesystem::path folder = std::filesystem::path(image.path()).parent_path();
    const uint64_t bytes = sectors() * 512 * random.Between(0, 99) / 100;
    uint32_t count = 0;
    // Each round writes less than the one before, and the first two then delete about half of
    // their files. The next round fills those holes, which fragments its files. Nothing on the
    // list is deleted in the last.
    for (int round = 1; round <= 3; ++round) {
      image.Run("rm -rf tree; mkdir tree");
      std::vector<std::filesystem::path> folders = {folder / "tree"};
      std::string deleted;
      for (uint64_t left = bytes / round, i = 0; left > 0 && i < 150; ++i) {
        if (random.OneIn(10)) {
          // The number is shared by files and folders and runs on through the rounds, so no copy
          // meets a name from an earlier one.
          folders.push_back(folders[random.Between(0, folders.size() - 1)] /
                            ("a folder " + std::to_string(count++)));
          std::filesystem::create_directory(folders.back());
        }
        const std::filesystem::path file =
            folders[random.Between(0, folders.size() - 1)] /
            ((random.OneIn(2) ? "f" : "A long name ") + std::to_string(count++));
        // Never more than is left, or the unsigned `left` would wrap around below zero.
        const uint64_t size = std::min(left, random.Size(bytes / 4 + 2));
        std::ofstream(file, std::ios::binary) << random.Bytes(size);
        left -= size;
        if (random.OneIn(2)) {
          deleted += " '::/" + std::filesystem::relative(file, folder / "tree").string() + "'";
        }
      }
      image.Run("export MTOOLS_SKIP_CHECK=1; mcopy -s -n -i $img tree/* ::/; mdel -i $img" +
                (round < 3 ? deleted : " none"));
    }
    image.Run("rm -rf tree; fsck.fat -a $img");
    return true;
  }

  ResizeParameters ChooseTarget(Random& random) override {
    // Either 0 or a power of two from 1 to 64, while Make formats with up to 128 sectors.
    return {.kind = kind(), .cluster_size = random.OneIn(2) ? 0 : 1u << random.Between(0, 6)};
  }
};

TEST(FatRandom, NoFileIsLost) { RunRandomVolumes<RandomFat>(); }

}  // namespace
}  // namespace resizer
