#include "kernel/text/utf.h"

#include <cstddef>

namespace {

constexpr char16_t kReplacement = 0xfffd;

bool IsHighSurrogate(char16_t unit) { return (unit & 0xfc00) == 0xd800; }
bool IsLowSurrogate(char16_t unit) { return (unit & 0xfc00) == 0xdc00; }

// How many bytes a sequence has by its first one; 0 when none starts so.
size_t SequenceLength(uint8_t lead) {
  if (lead < 0x80) return 1;
  if ((lead & 0xe0) == 0xc0) return 2;
  if ((lead & 0xf0) == 0xe0) return 3;
  if ((lead & 0xf8) == 0xf0) return 4;
  return 0;
}

bool AllContinuations(std::string_view bytes) {
  for (const char byte : bytes) {
    if ((byte & 0xc0) != 0x80) return false;
  }
  return true;
}

// `sequence` has a length that fits its first byte, and continuation bytes behind that.
uint32_t DecodeSequence(std::string_view sequence) {
  const auto lead = static_cast<uint8_t>(sequence[0]);
  if (sequence.size() == 1) return lead;
  uint32_t code_point = lead & (0x7f >> sequence.size());
  for (const char byte : sequence.substr(1)) code_point = code_point << 6 | (byte & 0x3f);
  return code_point;
}

}  // namespace

std::string WideToUtf8(std::u16string_view text) {
  text = text.substr(0, text.find(u'\0'));
  std::string bytes;
  bytes.reserve(text.size());
  const auto append = [&bytes](uint32_t byte) { bytes.push_back(static_cast<char>(byte)); };
  for (size_t i = 0; i < text.size(); ++i) {
    uint32_t c = text[i];
    if (IsHighSurrogate(text[i]) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
      c = 0x10000 + ((c & 0x3ff) << 10 | (text[++i] & 0x3ff));
    }
    if (c < 0x80) {
      append(c);
      continue;
    }
    if (c < 0x800) {
      append(0xc0 | c >> 6);
    } else {
      if (c < 0x10000) {
        append(0xe0 | c >> 12);
      } else {
        append(0xf0 | c >> 18);
        append(0x80 | (c >> 12 & 0x3f));
      }
      append(0x80 | (c >> 6 & 0x3f));
    }
    append(0x80 | (c & 0x3f));
  }
  return bytes;
}

std::u16string Utf8ToWide(std::string_view bytes, bool* valid) {
  constexpr uint32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};  // by length; below is overlong
  bytes = bytes.substr(0, bytes.find('\0'));
  std::u16string text;
  text.reserve(bytes.size());
  bool well_formed = true;
  while (!bytes.empty()) {
    const size_t length = SequenceLength(static_cast<uint8_t>(bytes[0]));
    if (length == 0 || length > bytes.size() || !AllContinuations(bytes.substr(1, length - 1))) {
      text.push_back(kReplacement);
      well_formed = false;
      bytes.remove_prefix(1);
      continue;
    }
    const uint32_t code_point = DecodeSequence(bytes.substr(0, length));
    const bool in_range = code_point <= 0x10ffff;
    AppendCodePoint(text, in_range ? code_point : kReplacement);
    well_formed = well_formed && in_range && code_point >= kSmallest[length];
    bytes.remove_prefix(length);
  }
  if (valid) *valid = well_formed;
  return text;
}

void AppendCodePoint(std::u16string& text, uint32_t code_point) {
  if (code_point < 0x10000) {
    text.push_back(static_cast<char16_t>(code_point));
    return;
  }
  text.push_back(static_cast<char16_t>(0xd800 | (code_point - 0x10000) >> 10));
  text.push_back(static_cast<char16_t>(0xdc00 | (code_point & 0x3ff)));
}
