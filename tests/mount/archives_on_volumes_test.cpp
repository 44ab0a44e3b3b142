// Archives on a volume that no system has mounted: the host names the volume.
#include <gtest/gtest.h>

#include "tests/mount/backup.h"
#include "tests/mount/prepared_partition.h"

namespace {

// How other programs make a volume in $img, put a file into its root, take it out again, and look
// for faults.
struct FileSystem {
  const char* name;
  const char* make;
  const char* put;  // the file is $file
  const char* take;
  const char* list;
  const char* check;
};

std::ostream& operator<<(std::ostream& out, const FileSystem& system) { return out << system.name; }

// Fills the last four fields of FileSystem, so the order must be that of the struct: put, take,
// list, check. ntfsls also lists the root itself as ".", which grep drops because it is not a file
// to copy.
#define NTFS_TOOLS                                                                  \
  "ntfscp -f $img $file $(basename $file)", "ntfscat -f $img $file",                \
      "ntfsls -f $img | grep -v '^[.]$'", "ntfsresize --info --force $img && ntfsfix -n $img"

const FileSystem kFileSystems[] = {
    {"Ntfs512", "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c 512 $img", NTFS_TOOLS},
    {"Ntfs4096", "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c 4096 $img", NTFS_TOOLS},
    {"Ntfs65536", "mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c 65536 $img", NTFS_TOOLS},
};

class ArchivesOnVolumes : public testing::TestWithParam<FileSystem> {
 protected:
  bool Run(const std::string& command) {
    // The tools for file systems often lie in the sbin folders, which an ordinary user's path may
    // lack. The line break ends the export, so the command sees both variables.
    return backup_.Run("export img=volume.img PATH=\"$PATH:/usr/sbin:/sbin\"\n" + command);
  }

  // Moves the archive from its folder to a new volume, beside another file.
  void MakeVolume() {
    const FileSystem& system = GetParam();
    // A loop returns the status of its last round only; without the exit, an earlier failed copy
    // would go unnoticed. The archive is deleted from its folder only after every copy has
    // succeeded.
    ASSERT_TRUE(Run("rm -f mount/* $img; truncate -s 24M $img; " + std::string(system.make) +
                    " && seq 100000 >other; for file in archive/* other; do " + system.put +
                    " || exit 1; done && rm archive/*"))
        << backup_.output();
    backup_.volume = backup_.Path("volume.img");
    for (std::string& name : backup_.archive_names) {
      // The names become Windows paths in the root of the volume, such as C:\backup.zar.
      name = "C:\\" + std::filesystem::path(name).filename().string();
    }
  }

  void ExpectPartition(uint32_t item) {
    const FileSystem& system = GetParam();
    EXPECT_TRUE(Run(system.check)) << backup_.output();
    // Brings everything on the volume back into the archive folder, which MakeVolume emptied. The
    // file beside the archive must be unchanged, and is then removed so that only the archive's
    // own files remain. The shell splits the list at blanks, so no name may hold one.
    ASSERT_TRUE(Run("for file in $(" + std::string(system.list) + "); do " + system.take +
                    " >archive/$file || exit 1; done; cmp other archive/other && rm archive/other"))
        << backup_.output();
    prepared_partition::Save(
        prepared_partition::Open(backup_.Path("archive"), backup_.Path("mount"), "backup.zar"), {},
        item, backup_.Path("read"));
    EXPECT_TRUE(Run("cmp read part")) << backup_.output();
  }

  Backup backup_;
};

INSTANTIATE_TEST_SUITE_P(Prepare, ArchivesOnVolumes, testing::ValuesIn(kFileSystems),
                         testing::PrintToStringParamName());

TEST_P(ArchivesOnVolumes, ArePrepared) {
  ASSERT_TRUE(Run("truncate -s 1M part && mkfs.fat part"));
  for (const char* options : {"", "--volumes 3"}) {
    SCOPED_TRACE(options);
    ASSERT_TRUE(backup_.Pack(options, "part")) << backup_.output();
    MakeVolume();
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    ASSERT_EQ(backup_.Prepare(items), 0u);
    // One new file in either form, whether the archive is a single file or a set.
    EXPECT_EQ(backup_.FilesIn("mount").size(), 1u);
    ExpectPartition(items[0].value);
    // MakeVolume copies whatever lies in this folder, so the files of this form must go before the
    // next is packed.
    ASSERT_TRUE(Run("rm archive/*"));
  }
}

// The new point in time becomes a file on the volume.
TEST_P(ArchivesOnVolumes, GrowThereWithAClearFlag) {
  ASSERT_TRUE(Run("truncate -s 1M part && mkfs.fat part"));
  ASSERT_TRUE(backup_.Pack("--volumes 3", "part")) << backup_.output();
  MakeVolume();
  std::vector<MountItem> items = {{Backup::kFirstPartition, 0}};
  ASSERT_EQ(backup_.Prepare(items), 0u);
  EXPECT_TRUE(backup_.FilesIn("mount").empty());
  // This comes before the count below, as it is what fetches the files from the volume.
  ExpectPartition(items[0].value);
  // Three volumes were packed, and the fourth holds the new point in time.
  EXPECT_EQ(backup_.FilesIn("archive").size(), 4u);
}

}  // namespace
