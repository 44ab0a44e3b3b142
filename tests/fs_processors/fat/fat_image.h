// An image file with a FAT file system, made and judged by dosfstools and mtools.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fs_processors/partition_on_disk.h"

namespace resizer {

// Files of all sizes, long names, folders within folders, and holes where others were deleted.
inline constexpr char kTree[] = R"(
export MTOOLS_SKIP_CHECK=1
mkdir -p tree/folder/inner/deep "tree/A long name for a folder" tree/empty
for i in 1 2 3 4 5 6 7 8 9; do head -c $((i * 3333)) /dev/urandom > tree/f$i; done
head -c 50000 /dev/urandom > "tree/folder/A file with a long name.data"
head -c 1 /dev/urandom > tree/folder/inner/one; : > tree/folder/none
head -c 512 /dev/urandom > tree/folder/inner/deep/sector
for i in 1 2 3 4 5 6 7 8 9 10 11 12; do echo $i > "tree/A long name for a folder/number $i"; done
mcopy -s -i $img tree/* ::/ && mdel -i $img ::/f2 ::/f4 ::/f6 &&
head -c 40000 /dev/urandom > big && mcopy -i $img big ::/folder/big && mdel -i $img ::/f8)";

struct FatImage : fixtures::DiskImage {
  explicit FatImage(uint64_t size) : DiskImage(size) {}

  // `format`: options of mkfs.fat.
  void Make(const std::string& format) {
    ASSERT_TRUE(Run("mkfs.fat " + format + " $img")) << output();
  }
  void Fill() { ASSERT_TRUE(Run(kTree)) << output(); }

  // Names, sizes and dates of everything.
  std::string List() {
    EXPECT_TRUE(
        Run("MTOOLS_SKIP_CHECK=1 mdir -/ -a -i $img :: | "
            "grep -v -e Volume -e 'bytes free' -e 'bytes$' -e 'files '"))
        << output();
    return output();
  }
  // One line with a checksum for each file.
  std::string Contents() {
    EXPECT_TRUE(
        Run("rm -rf out; mkdir out; export MTOOLS_SKIP_CHECK=1;"
            "mcopy -s -n -i $img '::/*' out && cd out && "
            "find . -type f -exec md5sum {} + | sort -k 2"))
        << output();
    return output();
  }
  void ExpectSound() { EXPECT_TRUE(Run("fsck.fat -n $img")) << output(); }
};

}  // namespace resizer
