#include "platform/paths.h"

#include <algorithm>
#include <cstdint>

#include "platform/internal/failure.h"
#include "platform/last_error.h"

namespace platform {
namespace {

constexpr uint32_t kPrivate = 0xF000;  // plus the character that Windows names cannot hold
constexpr uint32_t kByte = 0xDC00;     // plus the byte that is not part of a UTF-8 character

constexpr std::string_view kForbidden = "\\/:*?\"<>|";

bool IsForbidden(uint32_t unit) {
  return (unit >= 1 && unit < 0x20) ||
         (unit < 0x80 && kForbidden.find(static_cast<char>(unit)) != kForbidden.npos);
}

// Windows cuts these off the end of a name.
bool IsForbiddenAtEnd(uint32_t unit) { return unit == ' ' || unit == '.'; }

// The character that a private code point stands for, or 0. A dot or space is veiled only at the
// end of a name, but the name may since have become the beginning of a longer one.
uint32_t Unveil(uint32_t unit) {
  if (unit <= kPrivate || unit >= kPrivate + 0x80) return 0;
  const uint32_t character = unit - kPrivate;
  const bool stands_for =
      (IsForbidden(character) && character != '/') || IsForbiddenAtEnd(character);
  return stands_for ? character : 0;
}

// --- From bytes ----------------------------------------------------------------------------------

// The length of the well-formed UTF-8 character that `bytes` begins with, or 0.
size_t DecodeCharacter(std::string_view bytes, uint32_t& character) {
  const auto lead = static_cast<uint8_t>(bytes[0]);
  const size_t length = lead < 0x80             ? 1
                        : (lead & 0xE0) == 0xC0 ? 2
                        : (lead & 0xF0) == 0xE0 ? 3
                        : (lead & 0xF8) == 0xF0 ? 4
                                                : 0;
  if (length == 0 || length > bytes.size()) return 0;
  character = length == 1 ? lead : lead & (0x7F >> length);
  for (size_t i = 1; i < length; ++i) {
    const auto next = static_cast<uint8_t>(bytes[i]);
    if ((next & 0xC0) != 0x80) return 0;
    character = character << 6 | (next & 0x3F);
  }
  constexpr uint32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};
  const bool is_surrogate = character >= 0xD800 && character < 0xE000;
  return character < kSmallest[length] || character > 0x10FFFF || is_surrogate ? 0 : length;
}

void AppendBytes(std::u16string& text, std::string_view bytes) {
  for (const char byte : bytes) text += static_cast<char16_t>(kByte + static_cast<uint8_t>(byte));
}

void AppendCharacter(std::u16string& text, uint32_t character) {
  if (character >= 0x10000) {
    text += static_cast<char16_t>(0xD7C0 + (character >> 10));
    text += static_cast<char16_t>(0xDC00 + (character & 0x3FF));
  } else {
    text += static_cast<char16_t>(character);
  }
}

void AppendLinuxPath(std::u16string& text, std::string_view path) {
  while (!path.empty()) {
    const size_t end = std::min(path.find('/'), path.size());
    text += NameFromLinux(path.substr(0, end));
    path.remove_prefix(end);
    if (path.empty()) break;
    text += u'\\';
    path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
  }
}

// --- To bytes ------------------------------------------------------------------------------------

void AppendUtf8(std::string& bytes, uint32_t character) {
  if (character < 0x80) {
    bytes += static_cast<char>(character);
    return;
  }
  const int following = character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
  const uint32_t marker = 0xFF00 >> (following + 1) & 0xFF;  // as many ones as there are bytes
  bytes += static_cast<char>(marker | character >> (6 * following));
  for (int i = following - 1; i >= 0; --i) {
    bytes += static_cast<char>(0x80 | (character >> (6 * i) & 0x3F));
  }
}

// Takes the character that `text` begins with off it and appends it. Lone surrogates that stand
// for no byte are written like characters; no other name gives those bytes.
void MoveCharacter(std::u16string_view& text, std::string& bytes) {
  const uint32_t unit = text[0];
  text.remove_prefix(1);
  const bool is_pair =
      unit >= 0xD800 && unit < 0xDC00 && !text.empty() && text[0] >= 0xDC00 && text[0] < 0xE000;
  if (is_pair) {
    AppendUtf8(bytes, 0x10000 + ((unit - 0xD800) << 10) + (text[0] - 0xDC00u));
    text.remove_prefix(1);
  } else if (unit >= kByte + 0x80 && unit <= kByte + 0xFF) {
    bytes += static_cast<char>(unit - kByte);
  } else {
    AppendUtf8(bytes, unit);
  }
}

// The private character that a name of its own begins with: its three bytes stand there. 0: none.
uint32_t PrivateCharacter(std::u16string_view name) {
  const auto is_byte = [](char16_t unit) { return unit >= kByte + 0x80 && unit <= kByte + 0xFF; };
  if (name.size() < 3 || !std::ranges::all_of(name.substr(0, 3), is_byte)) return 0;
  const std::string bytes = {static_cast<char>(name[0]), static_cast<char>(name[1]),
                             static_cast<char>(name[2])};
  uint32_t character = 0;
  return DecodeCharacter(bytes, character) == 3 && Unveil(character) != 0 ? character : 0;
}

// Whether the name would become "." or ".." if its private dots turned back.
bool HidesStep(std::u16string_view name) {
  return name.size() <= 2 && name.find_first_not_of(u".\uf02e") == name.npos;
}

bool AppendName(std::string& bytes, std::u16string_view name) {
  const auto cannot_stand = [](char16_t unit) { return unit == 0 || IsForbidden(unit); };
  if (std::ranges::any_of(name, cannot_stand)) return false;
  const std::u16string plain = UnveilName(name);
  for (std::u16string_view rest = plain; !rest.empty();) MoveCharacter(rest, bytes);
  return true;
}

// --- Beginnings of paths -------------------------------------------------------------------------

constexpr std::u16string_view kLongPrefix = u"\\\\?\\";

bool IsSeparator(char16_t unit) { return unit == u'\\' || unit == u'/'; }

bool BeginsWithDrive(std::u16string_view path) {
  return path.size() >= 2 && path[1] == u':' && (path[0] | 0x20) >= u'a' &&
         (path[0] | 0x20) <= u'z' && (path.size() == 2 || IsSeparator(path[2]));
}

// The error of a path that begins with two backslashes and names no drive.
uint32_t ForeignPathError(std::u16string_view path) {
  const bool is_device = path.starts_with(u"\\\\.\\") || path.starts_with(kLongPrefix);
  const bool is_share = !is_device || path.substr(4).starts_with(u"UNC\\");
  return is_share ? ERROR_BAD_NETPATH : ERROR_PATH_NOT_FOUND;
}

}  // namespace

std::u16string VeilName(std::u16string_view name) {
  std::u16string result;
  if (name == u"." || name == u"..") return result.assign(name);
  for (size_t i = 0; i < name.size(); ++i) {
    const char16_t unit = name[i];
    const bool at_end = i + 1 == name.size();
    if (Unveil(unit) != 0) {  // the way back would take it for another
      std::string bytes;
      AppendUtf8(bytes, unit);
      AppendBytes(result, bytes);
    } else if (IsForbidden(unit) || (at_end && IsForbiddenAtEnd(unit))) {
      result += static_cast<char16_t>(kPrivate + unit);
    } else {
      result += unit;
    }
  }
  return result;
}

std::u16string UnveilName(std::u16string_view name) {
  const bool keeps_dots = HidesStep(name);
  std::u16string result;
  while (!name.empty()) {
    const uint32_t character = Unveil(name[0]);
    const uint32_t own = PrivateCharacter(name);
    if (own != 0) {
      result += static_cast<char16_t>(own);
    } else if (character != 0 && !(character == '.' && keeps_dots)) {
      result += static_cast<char16_t>(character);
    } else {
      result += name[0];
    }
    name.remove_prefix(own != 0 ? 3 : 1);
  }
  return result;
}

std::u16string NameFromLinux(std::string_view name) {
  std::u16string result;
  while (!name.empty()) {
    uint32_t character = 0;
    const size_t length = DecodeCharacter(name, character);
    if (length == 0) {
      AppendBytes(result, name.substr(0, 1));
    } else {
      AppendCharacter(result, character);
    }
    name.remove_prefix(length == 0 ? 1 : length);
  }
  return VeilName(result);
}

std::u16string PathFromLinux(std::string_view path) {
  std::u16string result = path.starts_with('/') ? u"C:" : u"";
  AppendLinuxPath(result, path);
  return result;
}

std::u16string PathFromHost(std::u16string_view path) {
  std::u16string result;
  if (path.starts_with(kLongPrefix)) {
    result = kLongPrefix;
    path.remove_prefix(kLongPrefix.size());
  } else if (path.starts_with(u"\\\\")) {
    result = u"\\";
    path.remove_prefix(1);
  } else if (!path.empty() && IsSeparator(path[0])) {
    result = u"C:";
  }
  if (BeginsWithDrive(path)) {
    result += path.substr(0, 2);
    path.remove_prefix(2);
  }
  std::string linux_path;
  while (!path.empty()) {
    if (path[0] == u'\\') {
      linux_path += '/';
      path.remove_prefix(1);
    } else {
      MoveCharacter(path, linux_path);
    }
  }
  AppendLinuxPath(result, linux_path);
  return result;
}

bool PathToLinux(std::u16string_view path, std::string& result) {
  result.clear();
  std::u16string_view rest = path;
  if (rest.starts_with(kLongPrefix)) rest.remove_prefix(kLongPrefix.size());
  if (BeginsWithDrive(rest)) {
    if ((rest[0] | 0x20) != u'c') return Fail(ERROR_PATH_NOT_FOUND);
    rest.remove_prefix(2);
    result += '/';
  } else if (path.starts_with(u"\\\\")) {
    return Fail(ForeignPathError(path));
  } else {
    if (rest.empty()) return Fail(ERROR_PATH_NOT_FOUND);
    if (rest[0] == u'\\') result += '/';
  }

  while (!rest.empty()) {
    const size_t end = std::min(rest.find(u'\\'), rest.size());
    if (end != 0) {
      if (!result.empty() && result.back() != '/') result += '/';
      if (!AppendName(result, rest.substr(0, end))) return Fail(ERROR_INVALID_NAME);
    }
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return true;
}

}  // namespace platform
