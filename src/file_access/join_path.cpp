/*
 * Joins a folder path and a name by text alone. StartOf picks the folder to begin with and the
 * text still to be read, AppendParts works through that text on the same string, and AppendStream
 * adds what follows a colon. Between these steps a path that is not empty ends with a backslash,
 * on which RemoveLastPart and RootLength build. A helper that answers false may leave the string
 * half changed, and JoinPath then drops it.
 */
#include "file_access/join_path.h"

#include <algorithm>

namespace {

constexpr size_t kMaxNameLength = 255;
constexpr std::u16string_view kSeparators = u"\\/";

bool IsSeparator(char16_t c) { return c == u'\\' || c == u'/'; }

bool IsForbidden(char16_t c) {
  return c < u' ' || std::u16string_view(u"\"*<>?|").find(c) != std::u16string_view::npos;
}

bool StartsWithDrive(std::u16string_view text) { return IsDriveName(text.substr(0, 2)); }

std::u16string DriveRoot(char16_t letter) {
  return {static_cast<char16_t>(letter & ~0x20), u':', u'\\'};
}

// Length of "C:\" or "\\server\share\" at the start of a path; 0 when a network path is shorter.
size_t RootLength(std::u16string_view path) {
  if (!path.starts_with(u'\\')) return 3;
  // In "\\server\share\" the rounds find the backslashes at 1, 8 and 14, so the root is 15 units
  // long.
  size_t backslash = 0;
  for (int i = 0; i < 3; ++i) {
    backslash = path.find(u'\\', backslash + 1);
    if (backslash == path.npos) return 0;
  }
  return backslash + 1;
}

// The folder that a name starts from, and what is left of the name from there.
struct Start {
  std::u16string folder;
  std::u16string_view rest;
};

Start StartAtDrive(std::u16string_view base, std::u16string_view name) {
  const std::u16string root = DriveRoot(name[0]);
  const std::u16string_view rest = name.substr(2);
  const bool from_root = !rest.empty() && IsSeparator(rest[0]);
  // From "C:\data\", "C:x" goes on in that folder and gives "C:\data\x\", while "D:x" starts at
  // "D:\".
  if (!from_root && base.starts_with(root[0])) return {std::u16string(base), rest};
  return {root, rest};
}

// A name that begins with two separators.
Start StartAtDevice(std::u16string_view name) {
  const bool is_long = name.size() > 3 && name[2] == u'?' && IsSeparator(name[3]);
  if (!is_long) return {u"\\\\", name.substr(2)};

  const std::u16string_view rest = name.substr(4);
  const bool is_network = rest.size() > 3 && (rest[0] | 0x20) == u'u' && (rest[1] | 0x20) == u'n' &&
                          (rest[2] | 0x20) == u'c' && IsSeparator(rest[3]);
  // "\\?\UNC\server\share" starts like "\\server\share", so both spellings give the same path.
  if (is_network) return {u"\\\\", rest.substr(4)};
  if (StartsWithDrive(rest) && (rest.size() == 2 || IsSeparator(rest[2]))) {
    return {DriveRoot(rest[0]), rest.substr(2)};
  }
  return {u"\\\\?\\", rest};
}

std::optional<Start> StartOf(std::u16string_view base, std::u16string_view name) {
  // The drive test comes first, so "a:s" means drive A and not a stream of a file "a".
  if (StartsWithDrive(name)) return StartAtDrive(base, name);
  if (!IsSeparator(name[0])) return Start{std::u16string(base), name};
  if (name.size() > 1 && IsSeparator(name[1])) return StartAtDevice(name);

  // The empty base lies above all drives and has no root from which "\x" could start.
  const size_t root = base.size() < 3 ? 0 : RootLength(base);
  if (root == 0) return std::nullopt;
  return Start{std::u16string(base.substr(0, root)), name.substr(1)};
}

void RemoveLastPart(std::u16string& path) {
  if (!path.empty()) path.pop_back();
  while (!path.empty() && path.back() != u'\\') path.pop_back();
  // By now "C:\" has become empty and "\\server\" is down to "\\"; both end as the empty path.
  if (path.size() < 3) path.clear();
}

// Appends a part as it would be stored, without dots and spaces at its end.
bool AppendPart(std::u16string& path, std::u16string_view part) {
  // For a part of only dots and spaces, npos + 1 wraps to 0 and nothing is left, so "..." is
  // refused, while "a. " is stored as "a".
  part = part.substr(0, part.find_last_not_of(u" .") + 1);
  if (path.empty() || part.empty() || part.size() > kMaxNameLength) return false;
  path.append(part).push_back(u'\\');
  return true;
}

bool AppendParts(std::u16string& path, std::u16string_view parts) {
  while (!parts.empty()) {
    const size_t end = std::min(parts.find_first_of(kSeparators), parts.size());
    const std::u16string_view part = parts.substr(0, end);
    parts.remove_prefix(std::min(end + 1, parts.size()));
    if (part.empty() || part == u".") continue;
    if (part == u"..") {
      RemoveLastPart(path);
    } else if (!AppendPart(path, part)) {
      return false;
    }
  }
  return true;
}

// Turns the path of a file or folder into that of one of its streams.
bool AppendStream(std::u16string& path, std::u16string_view stream) {
  const size_t root = path.size() < 3 ? 0 : RootLength(path);
  if (root == 0 || stream.find_first_of(u"\\/:") != stream.npos) return false;
  // "C:\a\" and "s" give "C:\a:s\". A root keeps its backslash, so "C:\" gives "C:\:s\".
  if (path.size() > root) path.pop_back();
  path.push_back(u':');
  return AppendPart(path, stream);
}

}  // namespace

std::optional<std::u16string> JoinPath(std::u16string_view base, std::u16string_view name,
                                       bool allow_stream) {
  if (name.empty()) return std::nullopt;
  std::optional<Start> start = StartOf(base, name);
  // Only the rest is checked, because the prefix "\\?\" contains a forbidden character itself.
  if (!start || std::ranges::any_of(start->rest, IsForbidden)) return std::nullopt;

  std::u16string& path = start->folder;
  const size_t colon = start->rest.find(u':');
  const std::u16string_view parts = start->rest.substr(0, colon);
  if (!AppendParts(path, parts)) return std::nullopt;
  if (colon != start->rest.npos) {
    const std::u16string_view stream = start->rest.substr(colon + 1);
    const bool names_file = !parts.empty() && !IsSeparator(parts.back());
    const bool is_plain_file = stream.empty() && names_file;  // "file:" is the file itself
    if (!allow_stream || (!is_plain_file && !AppendStream(path, stream))) return std::nullopt;
  }

  // A bare prefix with no name behind it leads nowhere.
  if (path == u"\\\\" || path == u"\\\\?\\") return std::nullopt;
  return std::move(path);
}

bool IsValidName(std::u16string_view name) {
  // The first test turns down the empty name, ".", ".." and whatever else is only dots and spaces.
  return name.find_first_not_of(u" .") != name.npos && name.find_first_of(u"\\/:") == name.npos &&
         std::ranges::none_of(name, IsForbidden);
}

bool IsDriveName(std::u16string_view name) {
  return name.size() == 2 && name[1] == u':' && (name[0] | 0x20) >= u'a' &&
         (name[0] | 0x20) <= u'z';
}
