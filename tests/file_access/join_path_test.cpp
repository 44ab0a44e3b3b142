/*
 * Checks how a base folder and a name become one full path, using tables that Expect runs through
 * JoinPath. A joined path ends in a backslash, the empty string stands for the root above all
 * drives, and a refused name gives no value. IsValidName and IsDriveName are checked on single
 * names at the end.
 */
#include "file_access/join_path.h"

#include <gtest/gtest.h>

#include "kernel/text/utf.h"

namespace {

// An empty `joined` string is a success, the root above the drives; only std::nullopt means
// refusal.
struct Case {
  std::u16string base;
  std::u16string name;
  std::optional<std::u16string> joined;
};

void Expect(const std::vector<Case>& cases, bool allow_stream = false) {
  for (const Case& c : cases) {
    EXPECT_EQ(JoinPath(c.base, c.name, allow_stream), c.joined)
        << "base " << WideToUtf8(c.base) << ", name " << WideToUtf8(c.name);
  }
}

const std::u16string kBase = u"C:\\data\\";
const std::u16string kShare = u"\\\\srv\\sh\\d\\";

// A drive without a backslash is relative only if it is the base's own: "c:q" goes below C:\data,
// "D:q" to the root of D.
TEST(JoinPath, StartsAtTheFolderTheRootOrADrive) {
  Expect({
      {kBase, u"x\\y.txt", u"C:\\data\\x\\y.txt\\"},
      {kBase, u"x//y/", u"C:\\data\\x\\y\\"},
      {kBase, u"\\w", u"C:\\w\\"},
      {kBase, u"D:q", u"D:\\q\\"},
      {kBase, u"c:q", u"C:\\data\\q\\"},
      {kBase, u"C:/q", u"C:\\q\\"},
      {kBase, u"C:", kBase},
      {u"", u"c:", u"C:\\"},
      {u"", u"x", std::nullopt},
      {u"", u"\\x", std::nullopt},
      {kBase, u"", std::nullopt},
  });
}

// Going up stops at the empty root without an error, but a plain name cannot follow there:
// "C:\..\x" is refused.
TEST(JoinPath, TakesOffWhatIsWrittenBeforeTwoDots) {
  Expect({
      {kBase, u".", kBase},
      {kBase, u"..\\z", u"C:\\z\\"},
      {kBase, u"x\\..\\.\\y", u"C:\\data\\y\\"},
      {kBase, u"C:\\..", u""},  // the root above all drives
      {kBase, u"..\\..\\..", u""},
      {u"", u".", u""},
      {kBase, u"C:\\..\\x", std::nullopt},
      {u"\\\\srv\\sh\\", u"..\\..", u""},
  });
}

TEST(JoinPath, KnowsNetworkAndLongPaths) {
  Expect({
      {kShare, u"\\x", u"\\\\srv\\sh\\x\\"},
      {kBase, u"//s2/p", u"\\\\s2\\p\\"},
      {kShare, u"\\\\?\\unc\\s2\\p", u"\\\\s2\\p\\"},
      {kShare, u"\\\\?\\c:\\t", u"C:\\t\\"},
      {kBase, u"\\\\?\\Volume{1}\\t", u"\\\\?\\Volume{1}\\t\\"},
      {u"\\\\?\\Volume{1}\\t\\", u"\\x", u"\\\\?\\Volume{1}\\x\\"},
      {u"\\\\srv\\", u"\\x", std::nullopt},
      {kBase, u"\\\\", std::nullopt},
      {kBase, u"\\\\?", std::nullopt},
      {kBase, u"\\\\?\\", std::nullopt},
  });
}

TEST(JoinPath, RefusesWhatWindowsDoesNotStore) {
  // The length is given because the last of the eight characters is a null, at which the string
  // would otherwise end.
  for (char16_t c : std::u16string(u"\"*<>?|\n\0", 8)) {
    EXPECT_FALSE(JoinPath(kBase, std::u16string{u'a', c, u'b'})) << static_cast<int>(c);
  }
  // Trailing dots go before the length is measured, so 255 characters and two dots pass while 256
  // characters fail.
  const std::u16string longest(255, u'n');
  Expect({
      {kBase, u"a...", u"C:\\data\\a\\"},
      {kBase, u"a .\\b", u"C:\\data\\a\\b\\"},
      {kBase, u"...", std::nullopt},
      {kBase, u"x\\ ", std::nullopt},
      {kBase, longest + u"..", kBase + longest + u"\\"},
      {kBase, longest + u"n", std::nullopt},
  });
}

// A stream may follow only the last part of a path, and one letter before the colon is read as a
// drive: "f:s" is F:\s.
TEST(JoinPath, NamesStreamsOnlyWhereAllowed) {
  Expect({{kBase, u"file:s", std::nullopt}, {kBase, u"file:", std::nullopt}});
  Expect(
      {
          {kBase, u"file:s", u"C:\\data\\file:s\\"},
          {kBase, u"file:", u"C:\\data\\file\\"},
          {kBase, u":s", u"C:\\data:s\\"},
          {u"C:\\", u":s", u"C:\\:s\\"},
          {kBase, u"f:s", u"F:\\s\\"},
          {kBase, u":", std::nullopt},
          {kBase, u"file:s:t", std::nullopt},
          {kBase, u"file:s\\t", std::nullopt},
          {kBase, u"file:..", std::nullopt},
          {kBase, u"..\\..:s", std::nullopt},
      },
      true);
}

TEST(IsValidName, TakesOnePlainName) {
  for (auto name : {u"a b", u".a", u"a.", u"\xdc80"}) EXPECT_TRUE(IsValidName(name));
  for (auto name : {u"", u"...", u" ", u"a:b", u"a\\b", u"a/b", u"a*", u"a\t"}) {
    EXPECT_FALSE(IsValidName(name)) << WideToUtf8(name);
  }
  for (auto name : {u"c:", u"Z:"}) EXPECT_TRUE(IsDriveName(name));
  // "[" comes right after "Z", and the low byte of U+0161 is that of "a", so a range one too wide
  // or a cut to eight bits would show.
  for (auto name : {u"c:\\", u"cc:", u"c", u"1:", u"[:", u"\u0161:"})
    EXPECT_FALSE(IsDriveName(name));
}

}  // namespace
