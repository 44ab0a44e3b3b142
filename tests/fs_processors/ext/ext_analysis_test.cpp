// File systems that contradict themselves, each damaged in one place, are refused for what is
// wrong.
#include <gtest/gtest.h>

#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "tests/fs_processors/ext/ext_images.h"
#include "tests/fs_processors/partition_on_disk.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;

TEST(ExtAnalysis, CountsFiles) {
  ExtImage image(12 * kMiB, "-t ext4 -b 1024 -J size=1 -O ^metadata_csum,uninit_bg");
  RecordingDisk disk(image.path());
  PartitionInfo info = Place(disk);
  AnalyzePartition(info);
  // Prints two counts on two lines, which the stream below reads in the same order. They come from
  // the folder that the image was filled from, not from the image.
  image.Run("find tree -type f -links 1 | wc -l; find tree -type d | wc -l");
  int files = 0;
  int directories = 0;
  std::istringstream(image.output()) >> files >> directories;
  EXPECT_EQ(info.file_count, files + 1u);             // and the one with three names
  EXPECT_EQ(info.directory_count, directories + 1u);  // and lost+found
  // One file has the names sub/big, hard and out/gone, which makes two more than it needs.
  EXPECT_EQ(info.extra_hard_links, 2u);
  EXPECT_EQ(info.symbolic_links, 2u);
  EXPECT_EQ(info.fifos, 1u);
  // A journal of 1 MiB in blocks of 1024 bytes.
  EXPECT_EQ(info.journal_blocks, 1024u);
  EXPECT_EQ(info.analysis_flags, 0u);
  EXPECT_TRUE(disk.writes().empty());
}

TEST(ExtAnalysis, RefusesWhatContradictsItself) {
  struct Case {
    const char* damage;
    uint32_t error;
  };
  // Commands for debugfs, with the error code that the analysis must end with. Zero means that the
  // damage is accepted, as for the flags of /many. The file /sub/big has three names, so a link
  // count of 2 contradicts the folders.
  const Case cases[] = {
      {"sif /sub/big links_count 2", 0x70013},
      {"sif /out/file dtime @5", 0x70012},
      {"sif /out/file mode 0130644", 0x70012},
      {"sif /out/file block[1] 20", 0x70014},
      {"sif /out/file blocks 2", 0x70014},
      {"sif /out/file size 100", 0x7000f},
      {"sif /sub size 2048", 0x7000f},
      {"sif /sub/deep block[0] 0", 0x70014},
      {"sif /pipe size 5", 0x70012},
      {"sif /many flags 0", 0},
      {"freei /out/file", 0x7000e},
      {"ln /out/file /sub/again", 0x70013},
      {"link /out/file /sub/again", 0x70013},
      {"unlink /out/dir", 0x70013},
      {"clri /out/dir", 0x70017},
      {"ssv first_ino 900", 0x7000e},
      {"set_bg 0 inode_bitmap 1", 0x70011},
  };
  ExtImage image(12 * kMiB, "-t ext2 -b 1024");
  // Each case starts again from this copy; otherwise the damages would add up and an earlier one
  // could be reported instead.
  ASSERT_TRUE(image.Run("cp $img sound.img"));
  for (const Case& each : cases) {
    SCOPED_TRACE(each.damage);
    image.Run("cp sound.img $img && debugfs -w -R '" + std::string(each.damage) + "' $img");
    RecordingDisk disk(image.path());
    // Stays zero if nothing is thrown, which is what the accepted case expects.
    uint32_t error = 0;
    try {
      PartitionInfo info = Place(disk);
      info.probe_mask = 0;
      info.kind = FileSystemKind::kExt2;
      AnalyzePartition(info);
    } catch (const Common::Error& thrown) {
      error = thrown.Code();
    }
    EXPECT_EQ(error, each.error) << std::hex << error << "\n" << image.output();
  }
}

}  // namespace
}  // namespace resizer
