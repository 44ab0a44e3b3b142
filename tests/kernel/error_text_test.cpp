/*
 * Checks how an error and its causes are written out as text for people, with the words taken from
 * the message table. The fixture fills that shared table and clears it again, so the last test can
 * show the output without any words.
 */
#include "kernel/errors/error_text.h"

#include <gtest/gtest.h>

#include <string>

#include "kernel/errors/message_table.h"
#include "kernel/text/utf.h"

using namespace std::string_literals;

namespace {

class ErrorTextTest : public testing::Test {
 protected:
  ErrorTextTest() {
    // The words of descriptions are messages 18 to 21; those before are empty here.
    const std::u16string words = u"\0Error\0line info\0error\0Success\0"s;
    std::vector<uint32_t> offsets(18, 0);
    offsets.insert(offsets.end(), {1, 7, 17, 23});
    MessageTable::Fill({words.begin(), words.end()}, offsets);
  }
  ~ErrorTextTest() override { MessageTable::Clear(); }

  static std::string Describe(const Common::Error& error) { return WideToUtf8(ErrorToText(error)); }
};

TEST_F(ErrorTextTest, DescribesEveryCauseWithItsFields) {
  Common::Error error({"kernel/text.cpp", 12}, {0x40001, 0},
                      {{"path", u"a\nb"}, {"size", uint64_t{255}}});
  Common::Error cause({"mount/side.cpp", 3}, 0x70001, "first line\nsecond line");
  error.SetSuberror(cause);

  // Message 0 is empty, so the first line has no colon after the code. Further lines of a value or
  // text get the bar as well.
  EXPECT_EQ(Describe(error),
            "Error 0x40001\n"
            "| line info: kernel/text.cpp:12\n"
            "| path: a\n"
            "| b\n"
            "| size: 0xff\n"
            "| $module: zar_api\n"
            "|\n"
            "| error 0x70001: first line\n"
            "| second line\n"
            "| line info: mount/side.cpp:3\n"
            "| $module: zar_api");
}

TEST_F(ErrorTextTest, NamesSuccess) { EXPECT_EQ(Describe({}), "Success"); }

// Outside the fixture, so the words are missing.
TEST(ErrorTextWithoutMessages, StillTellsTheCode) {
  EXPECT_EQ(WideToUtf8(ErrorToText({{"a.cpp", 1}, 0x40001})),
            " 0x40001\n| : a.cpp:1\n| $module: zar_api");
}

}  // namespace
