// Both forms of the settings file, as trees.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kernel/text/utf.h"
#include "startup/binary_xml.h"
#include "startup/settings.h"
#include "startup/text_xml.h"

using namespace std::string_literals;

namespace {

// An element as `name attribute='value' [text0|child|text1]`.
std::string Show(const SettingsNode& node) {
  std::string shown = node.name;
  for (const auto& [name, value] : node.attributes) {
    shown += " " + name + "='" + WideToUtf8(value) + "'";
  }
  shown += "[" + WideToUtf8(node.texts[0]);
  for (size_t i = 0; i < node.children.size(); ++i) {
    shown += "|" + Show(*node.children[i]) + "|" + WideToUtf8(node.texts[i + 1]);
  }
  return shown + "]";
}

std::string ShowText(std::string_view text) {
  std::unique_ptr<SettingsNode> root;
  return ReadTextXml(text, root) ? Show(*root) : "malformed";
}

std::string ShowBinary(std::string_view content) {
  std::unique_ptr<SettingsNode> root;
  const bool complete = ReadBinaryXml(content, root);
  return (root ? Show(*root) : "nothing") + (complete ? "" : " malformed");
}

struct Case {
  std::string input;
  std::string expected;
};

TEST(TextXml, ReadsElementsAttributesAndReferences) {
  const Case cases[] = {
      {"\xef\xbb\xbf<?xml version='1.0' encoding='latin1'?>\n<!-- a -- b --><a/>\n", "a[]"},
      {"<a x='1\"'y=\"2'\" z = ''>t</a >", "a x='1\"' y='2'' z=''[t]"},
      {"<a x='&lt;&#65;'>&quot;&amp;&apos;&gt;&#x1F600;</a>", "a x='<A'[\"&'>\U0001F600]"},
      {"<a>\xf0\x90\x80\x80</a>", "a[\U00010000]"},
      {"<a>x<![CDATA[ <x>\t]\r] ]]></a>", "a[x <x>\t]] ]"},
  };
  for (const Case& c : cases) EXPECT_EQ(ShowText(c.input), c.expected) << c.input;
}

TEST(TextXml, CollapsesBlanksUnlessTheyArePreserved) {
  const Case cases[] = {
      {"<a>  x \n\t y  </a>", "a[x y]"},
      {"<a>x <b/> y</a>", "a[x |b[]| y]"},
      {"<a> <b/> <b></b> </a>", "a[|b[]| |b[]|]"},
      {"<a>x <!-- c --> <![CDATA[y]]></a>", "a[x y]"},
      {"<a x='  1   2 '/>", "a x='1 2'[]"},
      {"<a xml:space='preserve'>  x <b xml:space='default'> y </b></a>",
       "a xml:space='preserve'[  x |b xml:space='default'[ y ]|]"},
      {"<a><b xml:space='preserve'> </b>x  y</a>", "a[|b xml:space='preserve'[ ]|x y]"},
  };
  for (const Case& c : cases) EXPECT_EQ(ShowText(c.input), c.expected) << c.input;
}

TEST(TextXml, RefusesWhatIsMalformed) {
  const std::string inputs[] = {
      "",
      "text",
      "<!DOCTYPE a><a/>",
      "<a></b>",
      "<a/><b/>",
      "<a x='1' x='2'/>",
      "<a x/>",
      "<a x='<'/>",
      "<a>&foo;</a>",
      "<a>&#x110000;</a>",
      "<a>&#;</a>",
      "<a>&#99999999999;</a>",
      "<a>&amp</a>",
      "<a>\xc0\x80</a>",          // overlong
      "<a>\xed\xa0\x80</a>",      // a surrogate
      "<a>\xef\xbf\xbf</a>",      // U+FFFF
      "<a>\xf5\x80\x80\x80</a>",  // beyond Unicode
      "<a>\x01</a>",
      "<a/>\0"s,
  };
  for (const std::string& input : inputs) EXPECT_EQ(ShowText(input), "malformed") << input;
}

// <r><s n="v">t</s></r>, with the numbers 0, 1 and 2 for the names.
const std::string kVersion1 =
    "\1\1"
    "\0\1r"
    "\0"
    "\2"
    "\0"
    "\1\1s"
    "\1\2\1n\1v"
    "\1\1t"
    "\0"s;

// <r n="v">a<r/></r>: lengths are doubled, and the lowest bit marks binary data.
const std::string kVersion2 =
    "\2\1"
    "\1\1r"
    "\2\1n\2v"
    "\0"
    "\2a"
    "\1"
    "\0"
    "\3x"
    "\0"
    "\0"
    "\0"s;

TEST(BinaryXml, ReadsBothVersions) {
  EXPECT_EQ(ShowBinary(kVersion1), "r[|s n='v'[t]|]");
  EXPECT_EQ(ShowBinary(kVersion2), "r n='v'[a|r[]|]");
  EXPECT_EQ(ShowBinary("\3\1\0\1r\0\1\0"s), "nothing malformed");
}

TEST(BinaryXml, RefusesNumbersThatCannotBe) {
  EXPECT_EQ(ShowBinary("\1\1\0\1r\0\0"s), "r[] malformed");                        // no text
  EXPECT_EQ(ShowBinary("\1\1\0\1r\0\xff\xff\xff\xff\x0f"s), "r[] malformed");      // 4 G texts
  EXPECT_EQ(ShowBinary("\1\1\0\1r\0\1\xff\xff\xff\xff\x0f"s), "r[] malformed");    // 4 GB text
  EXPECT_EQ(ShowBinary("\1\1\0\1r\0\1\x80\x80\x80\x80\x80\0"s), "r[] malformed");  // 6 bytes
}

// The exact copy lets AddressSanitizer see a read behind the end.
std::vector<char> Cut(std::string_view file, size_t length) {
  return {file.begin(), file.begin() + length};
}

TEST(BinaryXml, EveryCutIsMalformed) {
  for (const std::string& file : {kVersion1, kVersion2}) {
    for (size_t length = 0; length < file.size(); ++length) {
      const std::vector<char> cut = Cut(file, length);
      std::unique_ptr<SettingsNode> root;
      EXPECT_FALSE(ReadBinaryXml({cut.data(), cut.size()}, root)) << length;
    }
  }
}

TEST(SettingsFile, KeepsWhatStandsBeforeACut) {
  const std::string_view file =
      "<?xml version='1.0'?><r><string name='a'>1</string><!-- c --><string name='b'>"
      "&#x41;<![CDATA[2]]>\xc3\xa4</string></r>";
  for (size_t length = 0; length < file.size(); ++length) {
    const std::vector<char> cut = Cut(file, length);
    const Settings settings({cut.data(), cut.size()});
    EXPECT_EQ(settings.Get(u"a"), length < file.find("</string>") ? u"" : u"1") << length;
  }
}

TEST(SettingsFile, DeepNestingIsRefused) {
  std::string text;
  std::string binary = "BXML\1\1\0\1r\0\2\0"s;
  for (int i = 0; i < 100'000; ++i) {
    text += "<a>";
    binary += "\0\0\2\0"s;
  }
  EXPECT_EQ(ShowText(text), "malformed");
  EXPECT_EQ(Settings(binary).Get(u"a"), u"");
}

TEST(SettingsFile, AnswersTheFirstMatchingString) {
  const Settings settings(
      "<any><other name='k'>0</other><string name='k'>1<b/>2</string><string name='k'>3</string>"
      "<b><string name='deep'>4</string></b></any>");
  EXPECT_EQ(settings.Get(u"k"), u"1");
  EXPECT_EQ(settings.Get(u"K"), u"");
  EXPECT_EQ(settings.Get(u"deep"), u"");
}

}  // namespace
