#include "startup/xml_tokenizer.h"

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <utility>

#include "kernel/text/utf.h"

namespace {

constexpr std::string_view kBlanks = "\t\n\r ";

bool IsBlank(char c) { return kBlanks.find(c) != kBlanks.npos; }

bool IsForbiddenControl(char c) { return static_cast<unsigned char>(c) < 0x20 && !IsBlank(c); }

bool IsNameStart(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c == ':';
}

bool IsNameCharacter(char c) {
  return IsNameStart(c) || (c >= '0' && c <= '9') || c == '-' || c == '.';
}

// The bytes of a UTF-8 sequence by its first one; 0 for a byte that starts none.
size_t SequenceLength(unsigned char first) {
  if (first < 0x80) return 1;
  if (first >= 0xc2 && first <= 0xdf) return 2;
  if (first >= 0xe0 && first <= 0xef) return 3;
  if (first >= 0xf0 && first <= 0xf4) return 4;
  return 0;
}

bool IsXmlCharacter(uint32_t code_point) {
  return code_point <= 0x10ffff && !(code_point >= 0xd800 && code_point <= 0xdfff) &&
         code_point != 0xfffe && code_point != 0xffff;
}

}  // namespace

XmlTokenizer::XmlTokenizer(std::string_view input) : input_(input) {
  Accept("\xef\xbb\xbf");
  Next();
}

void XmlTokenizer::Next() {
  if (kind_ == Kind::kError) return;
  name_.clear();
  text_.clear();
  switch (place_) {
    case Place::kContent:
      kind_ = ReadContent();
      break;
    case Place::kTag:
      kind_ = ReadTag();
      break;
    case Place::kValue:
      kind_ = ReadValue();
      break;
  }
}

bool XmlTokenizer::Accept(std::string_view literal) {
  if (!input_.starts_with(literal)) return false;
  input_.remove_prefix(literal.size());
  return true;
}

bool XmlTokenizer::SkipBlanks() {
  const size_t count = std::min(input_.find_first_not_of(kBlanks), input_.size());
  input_.remove_prefix(count);
  return count != 0;
}

bool XmlTokenizer::SkipThrough(std::string_view end) {
  for (; !AtEnd(); input_.remove_prefix(1)) {
    if (Accept(end)) return true;
    if (IsForbiddenControl(input_.front())) return false;
  }
  return false;
}

bool XmlTokenizer::TakeName() {
  if (AtEnd() || !IsNameStart(input_.front())) return false;
  while (!AtEnd() && IsNameCharacter(input_.front())) {
    name_ += input_.front();
    input_.remove_prefix(1);
  }
  return true;
}

bool XmlTokenizer::TakeCharacter() {
  constexpr uint32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
  const auto first = static_cast<unsigned char>(input_.front());
  const size_t length = SequenceLength(first);
  if (length == 0 || length > input_.size()) return false;

  uint32_t code_point = length == 1 ? first : first & (0x7f >> length);
  for (const char c : input_.substr(1, length - 1)) {
    if ((c & 0xc0) != 0x80) return false;
    code_point = code_point << 6 | (c & 0x3f);
  }
  if (code_point < kSmallest[length] || !IsXmlCharacter(code_point)) return false;
  AppendCodePoint(text_, code_point);
  input_.remove_prefix(length);
  return true;
}

// Text up to the next blank, control, reference, tag or, in a value, closing quote.
bool XmlTokenizer::TakeRun() {
  while (!AtEnd()) {
    const char c = input_.front();
    const bool in_run = static_cast<unsigned char>(c) > 0x20 && c != '&' && c != '<' &&
                        !(place_ == Place::kValue && c == quote_);
    if (!in_run) break;
    if (!TakeCharacter()) return false;
  }
  return true;
}

bool XmlTokenizer::TakeReference() {
  const size_t end = input_.find(';');
  if (end == input_.npos) return false;
  std::string_view name = input_.substr(1, end - 1);
  input_.remove_prefix(end + 1);

  if (!name.starts_with('#')) {
    constexpr std::pair<std::string_view, char16_t> kEntities[] = {
        {"quot", u'"'}, {"lt", u'<'}, {"gt", u'>'}, {"amp", u'&'}, {"apos", u'\''}};
    for (const auto& [entity, character] : kEntities) {
      if (name == entity) {
        text_ += character;
        return true;
      }
    }
    return false;
  }

  name.remove_prefix(1);
  const int base = name.starts_with('x') ? 16 : 10;
  if (base == 16) name.remove_prefix(1);
  uint32_t code_point = 0;
  const auto [stop, status] =
      std::from_chars(name.data(), name.data() + name.size(), code_point, base);
  if (status != std::errc() || stop != name.data() + name.size()) return false;
  if (code_point > 0x10ffff) return false;
  AppendCodePoint(text_, code_point);
  return true;
}

XmlTokenizer::Kind XmlTokenizer::ReadContent() {
  while (!AtEnd()) {
    const char c = input_.front();
    if (IsBlank(c)) {
      const std::string_view before = input_;
      SkipBlanks();
      if (preserve_) {
        text_.assign(before.begin(), before.end() - input_.size());
        return Text();
      }
      if (blanks_ == Blanks::kNone) blanks_ = Blanks::kOneOwed;
    } else if (Accept("<!--")) {
      if (!SkipThrough("-->")) return Kind::kError;
    } else if (Accept("<?")) {
      if (!SkipThrough("?>")) return Kind::kError;
    } else if (c == '<') {
      return ReadMarkup();
    } else {
      if (IsForbiddenControl(c)) return Kind::kError;
      return (c == '&' ? TakeReference() : TakeRun()) ? Text() : Kind::kError;
    }
  }
  return Kind::kEnd;
}

XmlTokenizer::Kind XmlTokenizer::ReadMarkup() {
  if (Accept("<![CDATA[")) return ReadCdata();
  if (Accept("</")) {
    place_ = Place::kTag;
    blanks_ = Blanks::kNone;
    return TakeName() ? Kind::kEndTag : Kind::kError;
  }
  // Before a child the owed space is a token of its own; the tag follows with the next call.
  if (blanks_ == Blanks::kOneOwed) return Text();
  input_.remove_prefix(1);
  place_ = Place::kTag;
  blanks_ = Blanks::kDropped;
  return TakeName() ? Kind::kStartTag : Kind::kError;
}

XmlTokenizer::Kind XmlTokenizer::ReadCdata() {
  while (!AtEnd()) {
    if (Accept("]]>")) return Text();
    if (Accept("\r")) continue;
    if (IsForbiddenControl(input_.front()) || !TakeCharacter()) return Kind::kError;
  }
  return Kind::kError;
}

XmlTokenizer::Kind XmlTokenizer::ReadTag() {
  SkipBlanks();
  if (Accept(">")) {
    place_ = Place::kContent;
    return Kind::kClose;
  }
  if (Accept("/>")) {
    place_ = Place::kContent;
    blanks_ = Blanks::kNone;
    return Kind::kCloseEmpty;
  }
  if (Accept("=")) {
    SkipBlanks();
    if (!input_.starts_with('"') && !input_.starts_with('\'')) return Kind::kError;
    quote_ = input_.front();
    input_.remove_prefix(1);
    place_ = Place::kValue;
    blanks_ = Blanks::kDropped;
    return Kind::kValue;
  }
  return TakeName() ? Kind::kAttribute : Kind::kError;
}

XmlTokenizer::Kind XmlTokenizer::ReadValue() {
  if (SkipBlanks() && blanks_ == Blanks::kNone) blanks_ = Blanks::kOneOwed;
  if (AtEnd()) return Kind::kError;
  const char c = input_.front();
  if (c == quote_) {
    input_.remove_prefix(1);
    place_ = Place::kTag;
    blanks_ = Blanks::kDropped;
    return ReadTag();
  }
  if (c == '<' || IsForbiddenControl(c)) return Kind::kError;
  return (c == '&' ? TakeReference() : TakeRun()) ? Text() : Kind::kError;
}

XmlTokenizer::Kind XmlTokenizer::Text() {
  if (blanks_ == Blanks::kOneOwed) text_.insert(0, 1, u' ');
  blanks_ = Blanks::kNone;
  return Kind::kText;
}
