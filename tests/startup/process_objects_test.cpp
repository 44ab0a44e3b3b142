/*
 * Checks what start-up sets up for the process: the messages from the library's data files, the
 * PATH entry for installed siblings, and the loading of siblings on demand. ZAR_REGISTRY names a
 * text file that stands for the registry here. It and PATH are set before the objects that read
 * them are made. Both belong to the whole process, as does the message table, so the fixture
 * restores them after each test.
 */
#include "startup/process_objects.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "kernel/errors/error.h"
#include "kernel/errors/message_table.h"
#include "kernel/errors/status.h"
#include "platform/paths.h"
#include "tests/fixtures/temp_folder.h"

namespace {

// The paths of the built library and of a sibling for tests.
const std::filesystem::path kLibrary = ZAR_LIBRARY;
const std::string kSibling = ZAR_TEST_SIBLING;
const std::string kSiblingFolder = std::filesystem::path(kSibling).parent_path();

class ProcessObjectsTest : public testing::Test {
 protected:
  ~ProcessObjectsTest() override {
    setenv("PATH", path_.c_str(), 1);
    unsetenv("ZAR_REGISTRY");
    MessageTable::Clear();
  }

  void SetRegistry(const std::string& text) {
    setenv("ZAR_REGISTRY", folder_.Write("registry", {text.begin(), text.end()}).c_str(), 1);
  }

  static std::u16string Path(const std::filesystem::path& path) {
    return platform::PathFromLinux(path.native());
  }

  const std::string path_ = getenv("PATH");
  fixtures::TempFolder folder_;
};

TEST_F(ProcessObjectsTest, LoadTheDataFilesOfTheBuild) {
  SetRegistry("[Software\\Vantrel\\GlobalComponents]\nlibtovrel.so = /global/libtovrel.so\n");
  setenv("PATH", "/global/more", 1);
  const ProcessObjects objects(Path(kLibrary));
  // "/global/more" begins with the registered folder but is another one, so PATH has to be
  // compared by whole entries.
  EXPECT_STREQ(getenv("PATH"), "/global/more:/global");
  EXPECT_EQ(MessageTable::Text(21), u"Success");
  const CodedMessage used[] = {file_errors::kAccessDenied, file_errors::kWriteFailed,
                               resizer_errors::kBadBlocks, resizer_errors::kWriteFailed,
                               snapshot_errors::kExtOptimization};
  // The indices are compiled into the code while the texts come from the data files, so an empty
  // text would show that the two do not match.
  for (const CodedMessage& message : used) EXPECT_NE(MessageTable::Text(message.index), u"");
  EXPECT_EQ(Common::Error(Here(), file_errors::kDiskFull).Describe(), u"The disk is full.");
}

TEST_F(ProcessObjectsTest, WorkWithoutDataFiles) {
  // This folder has no data files. Construction must still succeed, and errors then have an empty
  // description.
  ProcessObjects objects(Path(folder_.path() / "libzar_api.so"));
  EXPECT_EQ(Common::Error(Here(), file_errors::kDiskFull).Describe(), u"");
}

class Siblings : public ProcessObjectsTest {
 protected:
  template <typename Call>
  static Common::Error Catch(Call call) {
    try {
      call();
    } catch (const Common::Error& error) {
      return error;
    }
    // Reached when nothing was thrown; the checks of the code then fail on this default error.
    return {};
  }

  Windows::DelayLoadController siblings_;
};

TEST_F(Siblings, LoadFromTheRegisteredPlaceAtTheFirstCall) {
  setenv("ZAR_TEST_FOLDER", kSiblingFolder.c_str(), 1);
  // The text also exercises the file's syntax: a comment line, a blank before a name and a
  // variable between percent signs.
  SetRegistry("# installed for tests\n[Key]\n answer.so = %ZAR_TEST_FOLDER%/" +
              std::filesystem::path(kSibling).filename().string() + "\nrelative.so = x/y.so\n");
  // With an empty PATH the result must be the folder alone, since a leading colon would add an
  // empty entry, which means the current folder.
  setenv("PATH", "", 1);
  EXPECT_TRUE(siblings_.AddLibrary(u"answer.so", u"Key"));
  // Adding the same library again succeeds but must not add its folder to PATH twice.
  EXPECT_TRUE(siblings_.AddLibrary(u"answer.so", u"Key"));
  EXPECT_EQ(getenv("PATH"), kSiblingFolder);
  EXPECT_EQ(siblings_.Find<int()>(u"answer.so", "Answer")(), 42);

  // Refused in turn: a key that does not exist, a name that the key lacks, and a registered path
  // that is relative.
  EXPECT_FALSE(siblings_.AddLibrary(u"answer.so", u"Other"));
  EXPECT_FALSE(siblings_.AddLibrary(u"other.so", u"Key"));
  EXPECT_FALSE(siblings_.AddLibrary(u"relative.so", u"Key"));

  // The library loads but has no such function, so the error names both the function and the full
  // path, and the host gets 127, procedure not found.
  const Common::Error error = Catch([&] { siblings_.Find<int()>(u"answer.so", "Question"); });
  EXPECT_EQ(error.Code(), 0x140fa2u);
  EXPECT_EQ(error.NarrowField("function"), "Question");
  EXPECT_EQ(error.WideField("path"), Path(kSibling));
  EXPECT_EQ(HostResult(error), 127u);
}

TEST_F(Siblings, AMissingLibraryFailsTheCallThatNeedsIt) {
  // The library was not added before, so the error carries the bare name as its path, and the host
  // gets 126, module not found.
  const Common::Error error = Catch([&] { siblings_.Find<int()>(u"libmissing.so", "Answer"); });
  EXPECT_EQ(error.Code(), 0x140fa1u);
  EXPECT_EQ(error.WideField("path"), u"libmissing.so");
  EXPECT_EQ(HostResult(error), 126u);
}

}  // namespace
