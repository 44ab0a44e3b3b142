/*
 * Checks the translation of paths and names between Windows and Linux in both directions. Tables
 * fix the plain cases and the errors, a random test sends names there and back, and the last tests
 * cover names that are joined or built by hand. ToLinux turns a refused path into the word "error"
 * and its number, so one table can hold both kinds of result.
 */
#include "platform/paths.h"

#include <gmock/gmock.h>

#include <random>

#include "platform/last_error.h"

namespace platform {
namespace {

std::string ToLinux(std::u16string_view path) {
  std::string result;
  return PathToLinux(path, result) ? result : "error " + std::to_string(GetLastError());
}

TEST(PathsTest, WindowsPathsNameLinuxFiles) {
  // Only drive C: exists, so other drives, volume names and the empty path give 3, path not found.
  // Network shares give 53, and forms that cannot name a file give 123. The last case states its
  // length of 6, as the view would otherwise end at the NUL.
  const std::pair<std::u16string_view, std::string> cases[] = {
      {u"C:\\", "/"},
      {u"c:", "/"},
      {u"C:\\data\\b.zar", "/data/b.zar"},
      {u"\\\\?\\C:\\data\\", "/data"},
      {u"\\data\\b.zar", "/data/b.zar"},
      {u"..\\b.zar", "../b.zar"},
      {u"C:\\\u00e9\U0001f600", "/\u00e9\U0001f600"},
      {u"D:\\data", "error 3"},
      {u"\\\\?\\Volume{1}\\x", "error 3"},
      {u"", "error 3"},
      {u"\\\\server\\share\\x", "error 53"},
      {u"\\\\?\\UNC\\server\\share", "error 53"},
      {u"C:relative", "error 123"},
      {u"C:\\file:stream", "error 123"},
      {u"C:\\a/b", "error 123"},
      {{u"C:\\a\0b", 6}, "error 123"},
  };
  for (const auto& [path, expected] : cases) EXPECT_EQ(ToLinux(path), expected);
}

TEST(PathsTest, HostsMayGiveEitherForm) {
  // Paths already in Windows form pass unchanged, even with a final backslash. In a Linux path,
  // characters that Windows reserves are replaced: the colon in 12:30 becomes U+F03A, the quotes
  // U+F022 and the final dot U+F02E.
  const std::pair<std::u16string_view, std::u16string_view> cases[] = {
      {u"/data/b.zar", u"C:\\data\\b.zar"},
      {u"//data//b.zar", u"C:\\data\\b.zar"},
      {u"/", u"C:\\"},
      {u"../b.zar", u"..\\b.zar"},
      {u"C:\\data\\b.zar", u"C:\\data\\b.zar"},
      {u"\\\\?\\C:\\data\\", u"\\\\?\\C:\\data\\"},
      {u"\\\\server\\share\\b.zar", u"\\\\server\\share\\b.zar"},
      {u"/data/12:30 \"a\".", u"C:\\data\\12\uf03a30 \uf022a\uf022\uf02e"},
      {u"a:b.zar", u"a\uf03ab.zar"},
  };
  for (const auto& [path, expected] : cases) EXPECT_EQ(PathFromHost(path), expected);
}

TEST(PathsTest, EveryLinuxNameSurvivesTheWayThereAndBack) {
  const auto check = [](const std::string& name) {
    const std::u16string windows = NameFromLinux(name);
    EXPECT_EQ(ToLinux(u"C:\\" + windows), "/" + name) << testing::PrintToString(name);
    EXPECT_EQ(windows.find_first_of(u"\\/:*?\"<>|"), windows.npos);
    // Windows programs commonly strip a final space or dot, which would make the name lead to
    // another file.
    EXPECT_THAT(windows.back(), testing::AllOf(testing::Ne(u' '), testing::Ne(u'.')));
  };
  // Pieces that could be taken for one another or run together when they meet.
  const std::string pieces[] = {"a",
                                ".",
                                " ",
                                ":",
                                "\\",
                                "\x01",
                                "\u00e9",
                                "\U0001f600",
                                "\uf03a",
                                "\uf02e",
                                "\uf020",
                                "\uf05c",
                                "\uf041",
                                "\xef",
                                "\x80",
                                "\xba",
                                "\xed\xa0\xbd",
                                "\xed\xb8\x80",
                                "\xc0\xaf",
                                "\xf4\x90\x80\x80",
                                "\xff"};
  // The fixed seed gives the same names in every run, so a failure can be repeated.
  std::mt19937 random(1);
  for (int i = 0; i < 20'000; ++i) {
    std::string name;
    for (size_t left = 1 + random() % 5; left > 0; --left) {
      name += pieces[random() % std::size(pieces)];
    }
    // These two are entries of every folder and cannot name a file.
    if (name != "." && name != "..") check(name);
  }
}

// A side file's or volume's name begins with that of the archive.
TEST(PathsTest, AVeiledEndMayBecomeTheMiddle) {
  // Alone, "x." ends in U+F02E in place of the dot. With more text behind it that character stands
  // in the middle, and must still turn back into a dot.
  EXPECT_EQ(ToLinux(NameFromLinux("x.") + u".2.mount"), "x..2.mount");
  EXPECT_EQ(ToLinux(NameFromLinux("x ") + u"2"), "x 2");
  EXPECT_EQ(ToLinux(NameFromLinux(".") + u"2"), ".2");
}

TEST(PathsTest, NoNameLeadsToAnotherFolder) {
  // Decoded without care, these would give ".", "..", a slash or a NUL: U+F02F and U+DC2F both
  // stand for the byte 0x2f. A refusal would fail here too, since an error text has no slash at
  // position 0.
  for (const std::u16string& name : std::initializer_list<std::u16string>{
           u"\uf02e", u".\uf02e", u"\uf02e\uf02e", u"\uf02e.", u"a\uf02fb", u"\uf000",
           std::u16string{u'a', u'\xdc2f'}, std::u16string{u'a', u'\xdc00'}}) {
    const std::string path = ToLinux(u"C:\\" + name);
    EXPECT_THAT(path, testing::AllOf(testing::Ne("/."), testing::Ne("/.."))) << path;
    EXPECT_EQ(path.find_last_of('/'), 0u) << path;
    EXPECT_EQ(path.find('\0'), path.npos) << path;
  }
}

}  // namespace
}  // namespace platform
