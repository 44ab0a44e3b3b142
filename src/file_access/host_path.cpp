/*
 * Puts the current folder before a relative host path and drops, by counting depth alone, each
 * ".." that would climb above the drive, leaving the other ".." in the text.
 */
#include "file_access/host_path.h"

#include <algorithm>

#include "file_access/join_path.h"
#include "file_access/windows/winnt_dir.h"
#include "platform/paths.h"

std::u16string HostPath(std::u16string_view host_name, Common::Error& error) {
  const std::u16string path = platform::PathFromHost(host_name);
  const bool is_absolute = path.starts_with(u'\\') || IsDriveName(path.substr(0, 2));
  if (path.empty() || is_absolute) return StayBelowRoot(path);
  const std::unique_ptr<winnt_dir> current = OpenCurrentDirectory();
  error = current->take_error();
  return error ? std::u16string() : StayBelowRoot(*current->path() + path);
}

std::u16string StayBelowRoot(std::u16string_view path) {
  const size_t drive = path.starts_with(u"\\\\?\\") ? 4 : 0;
  if (!IsDriveName(path.substr(drive, 2))) return std::u16string(path);  // a network place

  std::u16string result(path.substr(0, drive + 2));
  path.remove_prefix(drive + 2);
  size_t depth = 0;
  while (!path.empty()) {  // each round takes a separator and the name behind it
    const size_t end = std::min(path.find(u'\\', 1), path.size());
    const std::u16string_view part = path.substr(0, end);
    path.remove_prefix(end);
    // "C:\a\..\..\b" becomes "C:\a\..\b": "\a" raises the depth to 1, the first ".." lowers it to
    // 0 and is kept, the second finds nothing to take off.
    if (part == u"\\..") {
      if (depth == 0) continue;
      --depth;
    } else if (part != u"\\" && part != u"\\.") {
      // An empty part or "." is copied too, but opens no level that a later ".." could close.
      ++depth;
    }
    result += part;
  }
  return result;
}
