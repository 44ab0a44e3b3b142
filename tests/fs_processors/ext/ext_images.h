// ext file systems made by the system's own tools, with files of every kind.
//
//   ExtImage image(64 * kMiB, "-t ext4 -b 1024 ...");
//   const std::string before = image.Describe();
//   ...
//   EXPECT_TRUE(image.IsClean()) << image.output();
//   EXPECT_EQ(image.Describe(), before);
#pragma once

#include "tests/fixtures/disk_image.h"

namespace resizer {

inline constexpr uint64_t kMiB = 1 << 20;

class ExtImage : public fixtures::DiskImage {
 public:
  explicit ExtImage(uint64_t size) : DiskImage(size) {}

  ExtImage(uint64_t size, const std::string& options) : DiskImage(size) {
    const bool made = Run(
        "mkdir -p tree/sub/deep tree/many tree/out && cd tree &&"
        "seq 60000 > sub/big && ln sub/big hard && ln sub/big out/gone && ln -s sub/big short &&"
        "ln -s $(printf 'x%.0s' $(seq 200)) sub/long && mkfifo pipe &&"
        "seq 3000 > out/file && mkdir out/dir && truncate -s 3M sub/deep/sparse &&"
        "echo end >> sub/deep/sparse && echo middle | dd of=sub/deep/sparse bs=1 seek=700000 "
        "conv=notrunc status=none && (cd many && touch $(seq -f 'a-rather-long-name-%g' 200)) &&"
        "chmod 4751 sub/big && touch -d '2001-02-03 04:05:06' sub/big sub/deep && cd .. &&"
        "mke2fs -q -F -L test -d tree " +
        options +
        " $img &&"
        "{ printf 'ea_set /sub/big user.a 1\\nea_set /out/file user.a %0300d\\n' 5 &&"
        "printf 'sif /sub/big uid 70000\\nsif /sub/big gid 80000\\n'; } | debugfs -w -f - $img &&"
        "{ e2fsck -fyD $img || [ $? = 1 ]; }");
    if (!made) throw std::runtime_error(output());
  }

  bool IsClean() { return Run("e2fsck -fn $img"); }

  // Everything that a user can see of the files, without where they lie.
  std::string Describe(
      const std::string& paths =
          "/ /sub /sub/big /sub/deep /sub/deep/sparse /sub/long /hard /short /pipe "
          "/many /many/a-rather-long-name-7 /out /out/file /out/gone /out/dir") {
    Run("for path in " + paths +
        "; do echo \"stat $path\"; done | debugfs -f - $img 2>/dev/null |"
        "grep -vE 'Inode:|^Inode count|BLOCKS|EXTENTS|^\\(|TOTAL|Fragment|Blockcount|^$|File ACL';"
        "for path in " +
        paths +
        "; do case $path in */big|*/sparse|/hard|/out/file|*/gone) echo \"cat $path\";; esac; done "
        "|"
        "debugfs -f - $img 2>/dev/null | grep -av '^debugfs' | md5sum");
    return output();
  }
};

}  // namespace resizer
