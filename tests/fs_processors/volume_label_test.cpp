/*
 * Checks that a label is cut at whole characters to fit a fixed UTF-8 field, padded with zeros,
 * and read back as far as it fitted.
 */
#include "fs_processors/volume_label.h"

#include <gtest/gtest.h>

#include <array>

namespace resizer {
namespace {

TEST(VolumeLabel, FitsItsField) {
  const std::pair<std::u16string, std::string> cases[] = {
      {u"", ""},
      {u"sixteen letters.", "sixteen letters."},
      {u"seventeen letters", "seventeen letter"},
      {u"fifteen letter.ä", "fifteen letter."},  // not half of the last one
  };
  for (const auto& [label, bytes] : cases) {
    std::array<uint8_t, 16> field;
    // Not zero, so that bytes left unpadded would show.
    field.fill(0x55);
    WideToUtf8Label(label, field);
    std::string expected = bytes;
    expected.resize(field.size());
    EXPECT_EQ(std::string(field.begin(), field.end()), expected);
    EXPECT_EQ(Utf8ToWideLabel(field), std::u16string(bytes.begin(), bytes.end()));
  }
  // Without a closing zero, reading stops at 255 characters.
  EXPECT_EQ(Utf8ToWideLabel(std::vector<uint8_t>(300, 'a')), std::u16string(255, u'a'));
}

}  // namespace
}  // namespace resizer
