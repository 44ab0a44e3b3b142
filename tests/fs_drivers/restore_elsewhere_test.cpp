// Entries of a volume's own, restored where names and permissions follow other rules.
#include <gtest/gtest.h>

#include "file_access/control_requests.h"
#include "file_access/windows/winnt_dir.h"
#include "fs_drivers/open_driver.h"
#include "platform/paths.h"
#include "tests/fixtures/backup_records.h"
#include "tests/fixtures/ext_volume.h"

namespace {

// Each file holds its own name.
constexpr char kMakeFiles[] =
    "mkdir files && for name in report report. 'report ' '12:30 *?' 'back\\slash' ..."
    "  \"$(printf 'a\\357\\200\\272b')\"; do printf %s \"$name\" >files/\"$name\"; done";

// Carries the plain files of one folder to another as backup records and skips everything else.
// Records are collected in memory first, so source and target need not know each other's rules for
// names and permissions.
void CopyFiles(rio_dir& from, rio_dir& to) {
  const std::unique_ptr<i_dir::iterator> entry(from.begin());
  for (; !entry->has_error(); entry->next()) {
    if (entry->kind() != object_kind::file) continue;
    // The request holds a bare pointer to the identifier, which therefore has to live until
    // control returns.
    const std::unique_ptr<file_identifier> identifier(entry->identifier());
    fixtures::RecordSink sink;
    BackupRequest backup;
    backup.sink = &sink;
    backup.entry = identifier.get();
    from.control(backup);
    ASSERT_FALSE(from.take_error());
    fixtures::RecordSource source(sink.records);
    RestoreRequest restore;
    restore.source = &source;
    // The name is given apart from the records, just as the source volume tells it.
    restore.name = entry->name();
    to.control(restore);
    ASSERT_FALSE(to.take_error());
  }
}

// Beside its access list, a file's mode tells the list's mask as what the group may do.
TEST(PermissionsOfVolumes, GiveTheGroupNoMoreElsewhere) {
  fixtures::ExtVolume volume(8 << 20, "-t ext2 -d files", 512,
                             "mkdir files && touch files/shared && chmod 770 files/shared");
  // After the version, an entry is a tag, its rights and an id, low byte first: \322\4 is 210 + 4
  // * 256, or 1234. The owner, the user and the mask have 7, the group has 4 and others have 0.
  ASSERT_TRUE(volume.image().Run(
      "printf '\\2\\0\\0\\0"  // the owner, user 1234, the group, the mask, others
      "\\1\\0\\7\\0\\377\\377\\377\\377\\2\\0\\7\\0\\322\\4\\0\\0"
      "\\4\\0\\4\\0\\377\\377\\377\\377\\20\\0\\7\\0\\377\\377\\377\\377"
      "\\40\\0\\0\\0\\377\\377\\377\\377' >list &&"
      "debugfs -w -R 'ea_set -f list shared system.posix_acl_access' $img"))
      << volume.image().output();
  // Without the list the group would keep the 7 of chmod 770, so its presence is checked before
  // the result is judged.
  EXPECT_NE(volume.Ask("ea_list shared").find("posix_acl_access"), std::string::npos);
  const auto root = volume.Mount()->OpenRootDirectory();
  const fixtures::TempFolder target;
  CopyFiles(*root, *std::unique_ptr<rio_dir>(winnt_dir::create_root()->open_dir(
                       platform::PathFromLinux(target.path().native()))));
  // The middle digit is the group's own 4 and not the mask's 7. User 1234 gets nothing through the
  // mode.
  EXPECT_EQ(std::filesystem::status(target.path() / "shared").permissions(),
            std::filesystem::perms{0740});
}

// Windows rules drop dots and blanks at the end of a name and forbid colons, stars, question marks
// and backslashes. Names that differ in just these must not fall together.
TEST(NamesOfVolumes, StayApartElsewhere) {
  fixtures::ExtVolume volume(8 << 20, "-t ext2 -d files", 512, kMakeFiles);
  const auto root = volume.Mount()->OpenRootDirectory();
  const fixtures::TempFolder direct, over_ntfs;
  const auto expect_same = [&](const fixtures::TempFolder& copy) {
    // Since the files hold their own names, diff notices swapped contents as well as missing or
    // changed names.
    EXPECT_TRUE(volume.image().Run("diff -r files '" + copy.path().string() + "'"))
        << volume.image().output();
  };
  // The caller owns the folder that comes back.
  const auto open = [](const fixtures::TempFolder& folder) {
    return winnt_dir::create_root()->open_dir(platform::PathFromLinux(folder.path().native()));
  };
  CopyFiles(*root, *std::unique_ptr<rio_dir>(open(direct)));
  expect_same(direct);

  fixtures::DiskImage ntfs(16 << 20);
  ASSERT_TRUE(ntfs.Run("mkntfs -FQ -p 0 -H 16 -S 63 $img")) << ntfs.output();
  fixtures::RecordingDisk disk(ntfs.path());
  const auto ntfs_root = TryMountFileSystem(disk, 0, Fdisk::SectorCount(disk));
  ASSERT_TRUE(ntfs_root);
  CopyFiles(*root, *ntfs_root);
  // The second way leads through NTFS, and whatever was done to a name to store it there has to be
  // undone on the way out.
  CopyFiles(*ntfs_root, *std::unique_ptr<rio_dir>(open(over_ntfs)));
  expect_same(over_ntfs);
}

}  // namespace
