/*
 * Checks the text conversions against fixed byte strings and by going there and back: UTF-8,
 * BOCU-1, the OEM code page, letter case, decimal numbers and security identifiers. The decoders
 * return text even for malformed input and report the fault through a separate flag. The tests set
 * that flag to the wrong answer before a call, so a decoder that forgets to write it fails.
 */
#include <gtest/gtest.h>

#include "kernel/text/bocu1.h"
#include "kernel/text/code_page.h"
#include "kernel/text/letter_case.h"
#include "kernel/text/numbers.h"
#include "kernel/text/sid.h"
#include "kernel/text/utf.h"

using namespace std::string_literals;

namespace {

TEST(Utf, ConvertsBothWays) {
  const std::pair<std::u16string, std::string> texts[] = {
      {u"", ""},
      {u"a\u007f\u0080\u07ff\u0800\uffff", "a\x7f\xc2\x80\xdf\xbf\xe0\xa0\x80\xef\xbf\xbf"},
      {u"\U00010000\U0001f600\U0010ffff", "\xf0\x90\x80\x80\xf0\x9f\x98\x80\xf4\x8f\xbf\xbf"},
      {{0xd800}, "\xed\xa0\x80"},
      {{0xdc00, 0xd800, u'a'}, "\xed\xb0\x80\xed\xa0\x80\x61"},
  };
  // Halves of surrogate pairs without a partner count as valid and take three bytes each, so any
  // UTF-16 text comes back unchanged. A low half before a high one, as in the last row, is not a
  // pair.
  for (const auto& [wide, utf8] : texts) {
    EXPECT_EQ(WideToUtf8(wide), utf8);
    bool valid = false;
    EXPECT_EQ(Utf8ToWide(utf8, &valid), wide);
    EXPECT_TRUE(valid) << utf8;
  }
  // The view ends after the first half of the pair, 0xd83d, which is therefore encoded alone.
  EXPECT_EQ(WideToUtf8(std::u16string_view(u"\U0001f600", 1)), "\xed\xa0\xbd");
  // A NUL ends the text in both directions, even when the given length reaches further.
  EXPECT_EQ(WideToUtf8(u"ab\0c"s), "ab");
  EXPECT_EQ(Utf8ToWide("ab\0c"s), u"ab");
}

TEST(Utf, KeepsWhatMalformedInputHolds) {
  const std::pair<std::string, std::u16string> texts[] = {
      {"\xc0\x80", {0}},                  // overlong forms give their letter
      {"\xe0\x81\x81", u"A"},             //
      {"\xf0\x80\x81\x81", u"A"},         //
      {"\x80g", u"\ufffdg"},              // a continuation without a start
      {"\xc3", u"\ufffd"},                // cut off
      {"\xe2\x82g", u"\ufffd\ufffdg"},    // interrupted: bytes fail one by one
      {"\xf4\x90\x80\x80g", u"\ufffdg"},  // above U+10FFFF: one letter
      {"\xf8\x88\x80\x80\x80", u"\ufffd\ufffd\ufffd\ufffd\ufffd"},
  };
  for (const auto& [utf8, wide] : texts) {
    bool valid = true;
    EXPECT_EQ(Utf8ToWide(utf8, &valid), wide);
    EXPECT_FALSE(valid);
  }
}

// The bytes are what ICU's converter gives for these texts.
TEST(Bocu1, AgreesWithTheStandardEncoder) {
  const std::pair<std::u16string, std::string> texts[] = {
      {u"Zürich, Straße 7",
       "\xaa\xd0\x89\x4f\xf2\xb9\xb3\xb8\x7c\x20\xa3\xc4\xc2\xb1\xd0\x6c\x4f\xe5\x20\x87"},
      {u"Ελληνικά αρχεία", "\xd3\x49\x8b\x8b\x87\x8d\x89\x8a\x7c\x20\x81\x91\x97\x85\x7f\x81"},
      {u"漢字と仮名 文書", "\xfb\x56\x93\x33\x17\x24\xe0\xd5\xef\xde\x2b\x68\x20\x3d\xcc\x3f\x57"},
      {u"한국어 파일 abc",
       "\xfb\xc2\x49\x3a\xcb\xd3\xd7\x20\xe1\xe5\xd5\xb9\x20\x24\x5f\x81\xb2\xb3"},
      {u"a\tbé\n漢\u0001가x", "\xb1\x09\xb2\xd0\x76\x0a\xfb\x56\x93\x01\xfb\x96\xb1\x24\x5f\x98"},
      {u"Añ漢ひ한Яא€",
       "\x91\xd0\x7e\xfb\x56\x10\x24\xe0\xdf\xfb\x8f\x82\x24\x63\x83\xd1\x6a\xec\x25"},
  };
  // The bytes of a letter depend on what stands before it, since BOCU-1 stores differences: an "a"
  // is b1 at the start of a text, but 24 5f 81 after the Korean words.
  for (const auto& [wide, bocu1] : texts) {
    EXPECT_EQ(EncodeBocu1(wide), bocu1);
    bool valid = false;
    EXPECT_EQ(DecodeBocu1(bocu1, &valid), wide);
    EXPECT_TRUE(valid);
  }
}

TEST(Bocu1, ReadsLettersAboveTheFirstPlaneInBothForms) {
  const std::u16string text = u"😀a\U0010ffff\u0100";
  EXPECT_EQ(DecodeBocu1(EncodeBocu1(text)), text);
  EXPECT_EQ(DecodeBocu1("\xfc\xff\x5d\x23\x01\x91"), u"😀a");  // as other encoders write it
  // The byte ff puts the decoder back into its starting state, so b2 is read as it would be at the
  // start of a text.
  EXPECT_EQ(DecodeBocu1("\xff\xb1\xff\xb2"), u"ab");          // with resets
}

TEST(Bocu1, EveryUnitSurvives) {
  std::u16string text;
  for (uint32_t unit = 1; unit < 0x10000; ++unit) {
    text.push_back(unit);
    // The product is cut to 16 bits: unit 2 gives 81006 - 65536 = 15470. Neighbours thus lie far
    // apart in both directions, and surrogate halves turn up without partners.
    text.push_back(unit * 40503);  // jumps about
    if (text.back() == 0) text.pop_back();
  }
  bool valid = false;
  EXPECT_EQ(DecodeBocu1(EncodeBocu1(text), &valid), text);
  EXPECT_TRUE(valid);
}

TEST(Bocu1, ReportsMalformedInput) {
  const std::pair<std::string, std::u16string> texts[] = {
      {"\xb1\xd0", u"a"},              // cut off
      {"\xb1\xd0\0\xb2"s, u"a"},       // cut off by the NUL
      {"\xb1\xd0\x0a\xb2", u"ab"},     // a line feed cannot be a trail
      {"\xfe\xff\xff\xff\xb2", u"b"},  // above U+10FFFF
      {"\x21\x01\x01\x01\xb2", u"b"},  // below 0
  };
  for (const auto& [bocu1, wide] : texts) {
    bool valid = true;
    // A malformed sequence vanishes from the result, whereas Utf8ToWide puts U+FFFD in its place.
    // What follows it is still decoded.
    EXPECT_EQ(DecodeBocu1(bocu1, &valid), wide);
    EXPECT_FALSE(valid);
  }
}

TEST(CodePage, ConvertsEveryByteBothWays) {
  std::string bytes;
  // Byte 0 is left out because it would end the text.
  for (int byte = 1; byte < 0x100; ++byte) bytes.push_back(static_cast<char>(byte));
  EXPECT_EQ(WideToOem(OemToWide(bytes)), bytes);
  EXPECT_EQ(OemToWide("M\x9aLL\xe1\xff\0x"s), u"MÜLLß\u00a0");
  // Each letter without a byte becomes one question mark. U+0080 is among them: small code points
  // are not simply passed through as bytes.
  EXPECT_EQ(WideToOem(u"Ж1\u0080漢"), "?1??");
}

TEST(LetterCase, PairsLettersOneToOne) {
  std::u16string text = u"aZ äÿ ßµıſς яԱ 😀";
  text = ToUpper(text);
  EXPECT_EQ(text, u"AZ ÄŸ ßµıſς ЯԱ 😀");
  text = ToLower(text);
  EXPECT_EQ(text, u"az äÿ ßµıſς яա 😀");
}

TEST(Numbers, Decimal) {
  EXPECT_EQ(FormatUInt32(0), u"0");
  EXPECT_EQ(FormatUInt32(4294967295), u"4294967295");
}

TEST(Sid, FormatsWellKnownIdentifiers) {
  // The bytes are a revision, the number of parts, a big-endian authority of six bytes and then
  // little-endian parts of four bytes. In the next identifier 32, 2, 0, 0 is thus 32 + 2 * 256 =
  // 544.
  const std::vector<uint8_t> local_system = {1, 1, 0, 0, 0, 0, 0, 5, 18, 0, 0, 0};
  const std::vector<uint8_t> administrators = {1, 2, 0, 0, 0, 0, 0, 5, 32, 0, 0, 0, 32, 2, 0, 0};
  // This authority does not fit into 32 bits and is therefore written in hexadecimal, with all
  // twelve digits.
  const std::vector<uint8_t> large_authority = {1, 0, 0, 1, 0, 0, 0, 0xab};
  EXPECT_EQ(SidToString(local_system), u"S-1-5-18");
  EXPECT_EQ(SidToString(administrators), u"S-1-5-32-544");
  EXPECT_EQ(SidToString(large_authority), u"S-1-0x0001000000ab");

  for (size_t size = 0; size < administrators.size(); ++size) {
    EXPECT_EQ(SidToString({administrators.data(), size}), u"") << size;
  }
  // There is room for 16 parts, so the refusal comes from the count, of which an identifier allows
  // at most 15, and not from the length.
  std::vector<uint8_t> invalid(8 + 4 * 16, 1);
  invalid[1] = 16;
  EXPECT_EQ(SidToString(invalid), u"");
  invalid[0] = 2;
  // With the count back at 1, it can no longer be the reason for the refusal.
  invalid[1] = 1;
  EXPECT_EQ(SidToString(invalid), u"");
}

}  // namespace
