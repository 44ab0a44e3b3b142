/*
 * Checks folder listings, single-entry queries, the current folder, the module path and volume
 * data, mostly against what Linux itself reports. The fixture fills a temporary folder through
 * Linux paths, and the calls under test get the Windows form of the same paths, so a test compares
 * two views of one file. List drains a reader into a map by name, so the order in which the folder
 * yields its entries does not matter.
 */
#include "platform/folders.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <map>

#include "platform/files.h"
#include "platform/last_error.h"
#include "tests/platform/temporary_folder.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

class FoldersTest : public TemporaryFolder {
 protected:
  std::map<std::u16string, DirectoryEntry> List(const std::string& name) const {
    std::map<std::u16string, DirectoryEntry> entries;
    const auto reader = OpenDirectory(Windows(name));
    EXPECT_TRUE(reader);
    // Next returns false at the end and on failure alike, so the last error is what tells a
    // complete listing from one that broke off.
    for (DirectoryEntry entry; reader && reader->Next(entry);) entries[entry.name] = entry;
    EXPECT_EQ(GetLastError(), ERROR_NO_MORE_FILES);
    return entries;
  }
};

TEST_F(FoldersTest, ListingTellsWhatEachEntryIs) {
  Write("file", "12345");
  Write("read-only", "");
  Write("a:b.", "");
  Write("\xff\xfe", "not UTF-8");
  ASSERT_EQ(chmod(Linux("read-only").c_str(), 0400), 0);
  fs::create_directory(Linux("folder"));
  fs::create_symlink("file", Linux("to file"));
  fs::create_symlink("nothing", Linux("to nothing"));
  fs::create_directory_symlink("folder", Linux("to folder"));
  // UTIME_OMIT leaves the access time alone. The modification time becomes one day before 1970
  // plus 300 ns.
  const timespec times[] = {{0, UTIME_OMIT}, {-86'400, 300}};  // before 1970
  ASSERT_EQ(utimensat(AT_FDCWD, Linux("file").c_str(), times, 0), 0);

  const auto entries = List(".");
  std::map<std::u16string, uint32_t> attributes;
  for (const auto& [name, entry] : entries) attributes[name] = entry.attributes;
  // A colon and a final dot move to U+F000 plus their code, and a byte that is not UTF-8 becomes
  // U+DC00 plus the byte, so 0xff gives U+DCFF. A link counts as a folder only if its target is
  // one.
  const std::map<std::u16string, uint32_t> expected = {
      {u"file", FILE_ATTRIBUTE_NORMAL},
      {u"read-only", FILE_ATTRIBUTE_READONLY},
      {u"a\uf03ab\uf02e", FILE_ATTRIBUTE_NORMAL},
      {{u'\xdcff', u'\xdcfe'}, FILE_ATTRIBUTE_NORMAL},
      {u"folder", FILE_ATTRIBUTE_DIRECTORY},
      {u"to file", FILE_ATTRIBUTE_REPARSE_POINT},
      {u"to nothing", FILE_ATTRIBUTE_REPARSE_POINT},
      {u"to folder", FILE_ATTRIBUTE_REPARSE_POINT | FILE_ATTRIBUTE_DIRECTORY},
  };
  EXPECT_EQ(attributes, expected);

  const DirectoryEntry& file = entries.at(u"file");
  struct stat info;
  ASSERT_EQ(stat(Linux("file").c_str(), &info), 0);
  EXPECT_EQ(file.size, 5u);
  // st_blocks counts units of 512 bytes, whatever block size the file system uses.
  EXPECT_EQ(file.allocated_size, static_cast<uint64_t>(info.st_blocks) * 512);
  EXPECT_EQ(file.file_id, info.st_ino);
  // Times count steps of 100 ns from 1601. The first number reaches 1970, one day takes off
  // 864,000,000,000 steps, and the 300 ns add 3 even though the seconds are negative.
  EXPECT_EQ(file.modified, 116'444'736'000'000'000 - 864'000'000'000 + 3);
  EXPECT_EQ(entries.at(u"to file").reparse_tag, IO_REPARSE_TAG_SYMLINK);

  for (const auto& [name, entry] : entries) {
    DirectoryEntry found;
    // The listed name is appended as it is, so replaced characters must also find their way back
    // to the file.
    ASSERT_TRUE(QueryEntry(Windows(".") + u"\\" + name, found));
    EXPECT_EQ(found.name, name);
    EXPECT_EQ(found.file_id, entry.file_id);
    EXPECT_EQ(found.attributes, entry.attributes);
  }
}

TEST_F(FoldersTest, ListsAnyNumberOfEntries) {
  EXPECT_TRUE(List(".").empty());
  for (int i = 0; i < 3000; ++i) Write("entry " + std::to_string(i), "");
  EXPECT_EQ(List(".").size(), 3000u);
}

TEST_F(FoldersTest, MissingEntryMissingFolderAndNoFolderStayApart) {
  Write("file", "");
  const auto error_of = [&](const std::string& name) {
    DirectoryEntry entry;
    return QueryEntry(Windows(name), entry) ? 0 : GetLastError();
  };
  EXPECT_EQ(error_of("none"), ERROR_FILE_NOT_FOUND);
  EXPECT_EQ(error_of("none/none"), ERROR_PATH_NOT_FOUND);
  EXPECT_EQ(error_of("file/none"), ERROR_PATH_NOT_FOUND);
  EXPECT_FALSE(OpenDirectory(Windows("file")));
  EXPECT_EQ(GetLastError(), ERROR_DIRECTORY);
}

TEST_F(FoldersTest, CurrentFolderMayBeLong) {
  const fs::path before = fs::current_path();
  fs::current_path(folder_);
  for (int i = 0; i < 20; ++i) {
    // Twenty levels make over 5000 characters, more than one call accepts as a path, so each
    // folder is made and entered by its short relative name.
    const std::string name(250, 'd');  // together longer than the system's longest path
    fs::create_directory(name);
    fs::current_path(name);
  }
  const std::u16string current = GetCurrentDirectoryW();
  // The current folder belongs to the whole process, so it is put back before the check.
  fs::current_path(before);
  // Each level adds its 250 letters and one separator.
  EXPECT_EQ(current.size(), PathFromLinux(fs::canonical(folder_).native()).size() + 20 * 251);
}

TEST_F(FoldersTest, ProgramIsItsOwnModule) {
  EXPECT_EQ(GetModuleFileNameW(), PathFromLinux(fs::canonical("/proc/self/exe").native()));
}

TEST_F(FoldersTest, VolumesAreKnownByTheirFiles) {
  VolumeInformation information;
  // /proc is a mount of its own below C:, so the answer must come from the file's path and not
  // from the drive letter.
  ASSERT_TRUE(GetVolumeInformationW(u"C:\\proc\\self\\status", information));
  EXPECT_EQ(information.file_system, u"proc");
  EXPECT_EQ(GetDriveTypeW(u"D:\\"), DriveType::kNoRootDirectory);

  DiskSpace space;
  ASSERT_TRUE(GetDiskFreeSpaceExW(Windows("."), space));
  EXPECT_EQ(space.total, fs::space(folder_).capacity);
  EXPECT_LE(space.available, space.free);
  EXPECT_FALSE(GetDiskFreeSpaceExW(Windows("none"), space));
}

}  // namespace
}  // namespace platform
