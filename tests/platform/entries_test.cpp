/*
 * Checks the Windows-style calls that delete, move and link files and folders, against real
 * entries in a temporary folder. The tests prepare and inspect the entries through the Linux side
 * and call the tested functions with the Windows form of the same paths. Failures are compared as
 * Windows error codes through ErrorOf. A replaced link() and the switch in front of it let one
 * test run as if the file system had no hard links.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "platform/files.h"
#include "platform/files/rename.h"
#include "platform/folders.h"
#include "platform/last_error.h"
#include "tests/platform/temporary_folder.h"

// File systems without hard links are rare where tests run. This stands before the system's own.
static bool has_links = true;
// Takes the place of the C library's function in the whole test program. It passes the work on to
// linkat, which is not replaced; calling link here would recurse without end. EPERM is what Linux
// answers where a file system has no hard links.
extern "C" int link(const char* from, const char* to) noexcept {
  if (has_links) return linkat(AT_FDCWD, from, AT_FDCWD, to, 0);
  errno = EPERM;
  return -1;
}

namespace platform {
namespace {

namespace fs = std::filesystem;

class EntriesTest : public TemporaryFolder {};

// The argument is evaluated first, so the error read here is the one that the tested call has just
// left.
uint32_t ErrorOf(bool success) { return success ? 0 : GetLastError(); }

TEST_F(EntriesTest, DeletesOnlyFilesThatMayGo) {
  Write("file", "");
  Write("read-only", "");
  ASSERT_TRUE(SetFileAttributesW(Windows("read-only"), FILE_ATTRIBUTE_READONLY));
  fs::create_directory(Linux("folder"));
  fs::create_directory_symlink("folder", Linux("link"));
  EXPECT_EQ(ErrorOf(DeleteFileW(Windows("file"))), 0u);
  // A missing file and a missing folder on the way to it are different errors.
  EXPECT_EQ(ErrorOf(DeleteFileW(Windows("file"))), ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(ErrorOf(DeleteFileW(Windows("none/file"))), ERROR_PATH_NOT_FOUND);
  EXPECT_EQ(ErrorOf(DeleteFileW(Windows("read-only"))), ERROR_ACCESS_DENIED);
  EXPECT_EQ(ErrorOf(DeleteFileW(Windows("folder"))), ERROR_ACCESS_DENIED);
  // Linux would unlink this without complaint, but a link to a folder counts as a folder here, and
  // deleting files must not remove it.
  EXPECT_EQ(ErrorOf(DeleteFileW(Windows("link"))), ERROR_ACCESS_DENIED);
  ASSERT_TRUE(SetFileAttributesW(Windows("read-only"), FILE_ATTRIBUTE_NORMAL));
  EXPECT_EQ(ErrorOf(DeleteFileW(Windows("read-only"))), 0u);
}

TEST_F(EntriesTest, RemovesFoldersAndLinksToThem) {
  fs::create_directory(Linux("folder"));
  fs::create_directory_symlink("folder", Linux("link"));
  Write("folder/file", "kept");
  EXPECT_EQ(ErrorOf(CreateDirectoryW(Windows("folder"))), ERROR_ALREADY_EXISTS);
  EXPECT_EQ(ErrorOf(CreateDirectoryW(Windows("none/folder"))), ERROR_PATH_NOT_FOUND);
  EXPECT_EQ(ErrorOf(RemoveDirectoryW(Windows("folder"))), ERROR_DIR_NOT_EMPTY);
  EXPECT_EQ(ErrorOf(RemoveDirectoryW(Windows("folder/file"))), ERROR_DIRECTORY);
  // The folder behind the link is not empty, yet this succeeds: the link itself goes, and the
  // folder with its file stays.
  EXPECT_EQ(ErrorOf(RemoveDirectoryW(Windows("link"))), 0u);
  EXPECT_EQ(Read("folder/file"), "kept");
  // symlink_status does not follow the link, so one that had merely lost its target would still be
  // noticed.
  EXPECT_FALSE(fs::exists(fs::symlink_status(Linux("link"))));
}

// A plain Linux rename replaces an existing file, and even an empty folder, so a move that just
// passed its paths on would destroy the target.
TEST_F(EntriesTest, MovesNeverReplace) {
  Write("a", "a");
  Write("b", "b");
  fs::create_directory(Linux("folder"));
  fs::create_directory(Linux("empty"));
  EXPECT_EQ(ErrorOf(MoveFileW(Windows("a"), Windows("b"))), ERROR_ALREADY_EXISTS);
  EXPECT_EQ(ErrorOf(MoveFileW(Windows("folder"), Windows("empty"))), ERROR_ALREADY_EXISTS);
  EXPECT_EQ(ErrorOf(MoveFileW(Windows("none"), Windows("c"))), ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(ErrorOf(MoveFileW(Windows("a"), Windows("none/a"))), ERROR_PATH_NOT_FOUND);
  EXPECT_EQ(Read("a") + Read("b"), "ab");
  // The target's name is free, so the same source that was refused above now moves.
  EXPECT_EQ(ErrorOf(MoveFileW(Windows("a"), Windows("folder/c"))), 0u);
  EXPECT_EQ(Read("folder/c"), "a");
  EXPECT_FALSE(fs::exists(Linux("a")));
}

TEST_F(EntriesTest, MovesNeverReplaceWhereThatTakesSteps) {
  // Runs the same moves with hard links and without. Both ways have to refuse existing targets.
  for (const bool links : {true, false}) {
    SCOPED_TRACE(links);
    has_links = links;
    Write("a", "a");
    Write("b", "b");
    fs::create_directory(Linux("folder"));
    fs::create_directory(Linux("empty"));
    EXPECT_FALSE(RenameInSteps(Linux("a"), Linux("b")));
    // errno has to be that of the refusal, not one left by a step that tidied up afterwards.
    EXPECT_EQ(errno, EEXIST);
    EXPECT_FALSE(RenameInSteps(Linux("a"), Linux("empty")));
    EXPECT_FALSE(RenameInSteps(Linux("folder"), Linux("empty")));
    EXPECT_EQ(Read("a") + Read("b"), "ab");
    EXPECT_TRUE(RenameInSteps(Linux("a"), Linux("folder/d")));
    EXPECT_TRUE(RenameInSteps(Linux("folder"), Linux("moved")));
    EXPECT_EQ(Read("moved/d"), "a");
    EXPECT_FALSE(fs::exists(Linux("a")));
    EXPECT_FALSE(fs::exists(Linux("folder")));
    // The next round creates these folders again and needs their names free.
    fs::remove_all(Linux("moved"));
    fs::remove(Linux("empty"));
  }
  // The switch is global, so later tests would inherit it. The checks above are EXPECT and do not
  // leave the test early.
  has_links = true;
}

TEST_F(EntriesTest, MovesFilesToAnotherFileSystem) {
  struct stat here, there;
  // The test makes sense only when /dev/shm is writable and on another device, where a rename
  // cannot work and the data has to be copied.
  if (stat("/dev/shm", &there) != 0 || stat(folder_.c_str(), &here) != 0 ||
      here.st_dev == there.st_dev || access("/dev/shm", W_OK) != 0) {
    GTEST_SKIP() << "no second file system";
  }
  const fixtures::TempFolder elsewhere("/dev/shm");
  const std::string other = elsewhere.path();
  const std::u16string target = PathFromLinux(other + "/moved");
  Write("a", std::string(3'000'000, 'x'));
  // Grows the file to 1 GiB without writing, so everything behind the first 3,000,000 bytes is a
  // hole.
  fs::resize_file(Linux("a"), 1 << 30);
  ASSERT_EQ(chmod(Linux("a").c_str(), 0640), 0);
  const auto time = fs::last_write_time(Linux("a"));
  {
    // The open handle does not share deletion, which a move needs. It closes with this block,
    // before the moves that follow.
    const FileHandle user = CreateFileW(Windows("a"), GENERIC_READ, FILE_SHARE_READ,
                                        Disposition::kOpenExisting, FILE_ATTRIBUTE_NORMAL);
    EXPECT_EQ(ErrorOf(MoveFileW(Windows("a"), target)), ERROR_SHARING_VIOLATION);
  }
  std::ofstream(other + "/moved") << "other";
  // The target exists, so neither file may change: it keeps its five bytes and the source its 1
  // GiB.
  EXPECT_EQ(ErrorOf(MoveFileW(Windows("a"), target)), ERROR_ALREADY_EXISTS);
  EXPECT_EQ(fs::file_size(other + "/moved"), 5u);
  EXPECT_EQ(fs::file_size(Linux("a")), 1u << 30);
  fs::remove(other + "/moved");

  EXPECT_EQ(ErrorOf(MoveFileW(Windows("a"), target)), 0u);
  EXPECT_FALSE(fs::exists(Linux("a")));
  ASSERT_EQ(stat((other + "/moved").c_str(), &there), 0);
  EXPECT_EQ(there.st_size, 1 << 30);
  // Far less than 1 GiB is allocated, so the copy kept the hole and did not write zeros.
  EXPECT_LT(there.st_blocks * 512, 4'000'000);
  EXPECT_EQ(there.st_mode & 0777, 0640u);
  EXPECT_EQ(fs::last_write_time(other + "/moved"), time);
  std::ifstream moved(other + "/moved");
  // One byte more than was written, to see that the hole starts where it did before.
  std::string data(3'000'001, '\0');
  moved.read(data.data(), 3'000'001);
  // EXPECT_EQ would print both strings of three million characters on failure.
  EXPECT_TRUE(data == std::string(3'000'000, 'x') + '\0');
  EXPECT_EQ(std::distance(fs::directory_iterator(other), {}), 1);  // nothing is left behind
}

TEST_F(EntriesTest, LinksKeepTheirTargets) {
  Write("file", "text");
  // The target does not exist and need not. The backslashes have to become slashes in the link
  // itself.
  ASSERT_TRUE(CreateSymbolicLinkW(Windows("relative"), u"..\\x\\file"));
  ASSERT_TRUE(CreateSymbolicLinkW(Windows("absolute"), Windows("file")));
  ASSERT_TRUE(CreateHardLinkW(Windows("hard"), Windows("file")));
  EXPECT_EQ(fs::read_symlink(Linux("relative")), "../x/file");
  // Reading through the absolute link works only if its Windows target was stored as a Linux path.
  EXPECT_EQ(Read("absolute") + Read("hard"), "texttext");
  EXPECT_EQ(ErrorOf(CreateSymbolicLinkW(Windows("file"), u"x")), ERROR_ALREADY_EXISTS);
  EXPECT_EQ(ErrorOf(CreateHardLinkW(Windows("new"), Windows("none"))), ERROR_FILE_NOT_FOUND);

  LinkTarget target;
  ASSERT_TRUE(ReadLink(Windows("relative"), target));
  EXPECT_EQ(target.text, u"..\\x\\file");
  EXPECT_TRUE(target.relative);
  ASSERT_TRUE(ReadLink(Windows("absolute"), target));
  // The stored Linux path has to come back in the Windows form that was given.
  EXPECT_EQ(target.text, Windows("file"));
  EXPECT_FALSE(target.relative);
  EXPECT_NE(ErrorOf(ReadLink(Windows("file"), target)), 0u);
}

}  // namespace
}  // namespace platform
