// NTFS volumes with clusters of all sizes, whose files lie in hundreds of pieces.
#include <gtest/gtest.h>

#include "tests/fs_processors/ntfs/ntfs_image.h"
#include "tests/fs_processors/random_volume.h"

namespace resizer {
namespace {

class RandomNtfs : public RandomVolume {
 public:
  explicit RandomNtfs(uint32_t seed)
      : RandomVolume(
            seed, 16'000, 130'000, NtfsImage::kCheck,
            // Streams have to come through, too; no file keeps its time on the way out.
            (NtfsImage::Script() + " extract $img out stream && find out -exec touch -d@0 {} +")
                .c_str()),
        seed_(seed) {}

 private:
  bool Make(Random& random, fixtures::DiskImage& image) override {
    const std::string cluster = std::to_string(512 << random.Between(0, 7));
    description_ = std::to_string(sectors()) + " sectors, clusters of " + cluster;
    return image.Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " + cluster + " $img && " +
                     NtfsImage::Script() + " random $img " + cluster + " " + std::to_string(seed_));
  }

  ResizeParameters ChooseTarget(Random& random) override {
    ResizeParameters parameters{.kind = FileSystemKind::kNtfs};
    if (random.OneIn(2)) parameters.cluster_size = 1u << random.Between(0, 7);
    return parameters;
  }

  const uint32_t seed_;
};

TEST(NtfsRandom, NoFileIsLost) { RunRandomVolumes<RandomNtfs>(); }

}  // namespace
}  // namespace resizer
