#include "kernel/errors/error_text.h"

#include <algorithm>
#include <cstdio>
#include <string_view>

#include "kernel/errors/message_table.h"

namespace {

constexpr size_t kHeadWord = 18;   // "Error"
constexpr size_t kSiteLabel = 19;  // "line info"
constexpr size_t kCauseWord = 20;  // "error"
constexpr size_t kSuccess = 21;    // "Success"

constexpr std::u16string_view kItem = u"\n| ";
constexpr std::u16string_view kNodeSeparator = u"\n|";
constexpr std::u16string_view kValueSeparator = u": ";

std::u16string Widen(std::string_view text) {
  std::u16string wide;
  for (char c : text) wide.push_back(static_cast<unsigned char>(c));
  return wide;
}

std::u16string Hexadecimal(uint64_t number) {
  char digits[19];
  std::snprintf(digits, sizeof digits, "0x%llx", static_cast<unsigned long long>(number));
  return Widen(digits);
}

// Makes every line of `text` after the first an item line.
std::u16string Indent(std::u16string_view text) {
  std::u16string indented;
  for (char16_t c : text) {
    if (c == u'\n') {
      indented += kItem;
    } else {
      indented += c;
    }
  }
  return indented;
}

std::u16string FieldText(const Common::Error& error, std::string_view name) {
  if (const auto wide = error.WideField(name); wide.data()) return Indent(wide);
  if (const auto narrow = error.NarrowField(name); narrow.data()) return Indent(Widen(narrow));
  return Hexadecimal(error.IntegerField(name));
}

void AppendItem(std::u16string& text, std::u16string_view name, std::u16string_view value) {
  text.append(kItem).append(name).append(kValueSeparator).append(value);
}

void AppendFields(std::u16string& text, const Common::Error& error) {
  const std::string names = error.FieldNames();
  for (size_t start = 0; start < names.size();) {
    const size_t end = std::min(names.find(',', start), names.size());
    const std::string name = names.substr(start, end - start);
    AppendItem(text, Widen(name), FieldText(error, name));
    start = end + 1;
  }
}

// Describes the head of `error` only.
void AppendNode(std::u16string& text, const Common::Error& error) {
  text.append(u" ").append(Hexadecimal(error.Code()));
  if (const std::u16string own = error.Describe(); !own.empty()) {
    text.append(kValueSeparator).append(Indent(own));
  }
  const ErrorSiteId site = error.Site();
  AppendItem(text, MessageTable::Text(kSiteLabel),
             Widen(site.file) + u':' + Widen(std::to_string(site.line)));
  AppendFields(text, error);
}

}  // namespace

std::u16string ErrorToText(const Common::Error& error) {
  if (!error) return std::u16string(MessageTable::Text(kSuccess));
  std::u16string text(MessageTable::Text(kHeadWord));
  AppendNode(text, error);
  for (Common::Error cause = error.Suberror(); cause; cause = cause.Suberror()) {
    text.append(kNodeSeparator).append(kItem).append(MessageTable::Text(kCauseWord));
    AppendNode(text, cause);
  }
  return text;
}
