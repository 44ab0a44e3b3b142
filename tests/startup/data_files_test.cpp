/*
 * Checks where DataFiles looks for a library's files: loose beside it, in a .dat archive named
 * after it, or in an archive appended to the library itself. Run builds archives with the zip tool
 * from two files below "in". Find makes a new DataFiles each time, so it sees what changed on disk
 * since the last look. A file that is not found reads as empty, which leaves ", " when both are
 * absent.
 */
#include "startup/data_files.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "platform/paths.h"
#include "tests/fixtures/temp_folder.h"

namespace {

class DataFilesTest : public testing::Test {
 protected:
  void Write(const std::string& name, const std::string& text) {
    folder_.Write(name, {text.begin(), text.end()});
  }

  // Runs a command in the library's folder, with a file "set" and a file "msg" below "in".
  void Run(const std::string& command) {
    Write("in/set", "archived settings");
    Write("in/msg", "archived messages");
    ASSERT_EQ(std::system(("cd '" + folder_.path().string() + "/in' && " + command).c_str()), 0);
  }

  // What the library finds, settings first.
  std::string Find(const std::string& library = "lib.so") {
    DataFiles files(platform::PathFromLinux((folder_.path() / library).native()));
    const std::string settings = files.Read(u"set");
    return settings + ", " + files.Read(u"msg");
  }

  fixtures::TempFolder folder_;
};

TEST_F(DataFilesTest, LooseFilesGoBeforeTheArchive) {
  Run("zip -q ../lib.dat set msg");
  EXPECT_EQ(Find(), "archived settings, archived messages");
  // A loose msg alone changes nothing; it counts once a loose set lies beside it. When msg is
  // removed again, only msg comes from the archive.
  Write("msg", "loose messages");
  EXPECT_EQ(Find(), "archived settings, archived messages") << "all files come from one place";
  Write("set", "loose settings");
  EXPECT_EQ(Find(), "loose settings, loose messages");
  std::filesystem::remove(folder_.path() / "msg");
  EXPECT_EQ(Find(), "loose settings, archived messages");
}

TEST_F(DataFilesTest, TheArchiveMayBeAppendedToTheLibrary) {
  Write("lib.so", std::string(100'000, 'x'));
  EXPECT_EQ(Find(), ", ");
  // The line after the archive makes sure that it is found even if it does not end the file.
  Run("zip -q a.zip set msg && cat a.zip >> ../lib.so && echo signature >> ../lib.so");
  EXPECT_EQ(Find(), "archived settings, archived messages");
  // A lib.dat goes before the appended archive even when it is unreadable as one, so nothing is
  // found.
  Write("lib.dat", "no archive");
  EXPECT_EQ(Find(), ", ");
}

TEST_F(DataFilesTest, OnlyTheLibrarysOwnNameLosesItsExtension) {
  std::filesystem::create_directory(folder_.path() / "x.y");
  // Cutting the whole path "x.y/lib" at its last dot would lead to x.dat, which is there to catch
  // this and lacks set.
  Run("zip -q ../x.y/lib.dat set msg && zip -q ../x.dat msg");
  EXPECT_EQ(Find("x.y/lib"), "archived settings, archived messages");
}

TEST_F(DataFilesTest, TheCurrentFolderIsNeverSearched) {
  const auto before = std::filesystem::current_path();
  Write("set", "planted");
  std::filesystem::current_path(folder_.path());
  EXPECT_EQ(Find("elsewhere/lib.so"), ", ");
  EXPECT_EQ(DataFiles(u"lib.so").Read(u"set"), "");
  EXPECT_EQ(DataFiles(u"").Read(u"set"), "");
  std::filesystem::current_path(before);
}

TEST_F(DataFilesTest, DamagedFilesAreNotUsed) {
  // Storing without compression (-0) lets sed change a letter in place. The length stays, but the
  // checksum no longer fits.
  Run("zip -q -0 ../lib.dat set msg && sed -i 's/archived settings/archived sittings/' ../lib.dat");
  EXPECT_EQ(Find(), ", archived messages");
  // A loose file of 17 MiB is not used either, and msg still comes from the archive.
  Write("set", std::string(17 << 20, 'x'));
  EXPECT_EQ(Find(), ", archived messages");
}

}  // namespace
