// Path arithmetic of the Windows folders.
//
// A folder's path is absolute and ends with a backslash: "C:\data\" or "\\server\share\data\". The
// empty path is the root above all drives.
#pragma once

#include <optional>
#include <string>
#include <string_view>

// The path that `name` has in the folder `base`, in the same form also when it names a file. A name
// may be plain, have several parts ("a\b", "..\x"), start at the root ("\x") or at a drive ("D:\x",
// "\\?\D:\x"), or name a network share. Both slashes part folders; ".." takes off what is written
// before it, without a look at the disk.
//
// Nothing for a name that Windows would not take. With `allow_stream`, the last part may name a
// stream of a file, as in "file:stream".
std::optional<std::u16string> JoinPath(std::u16string_view base, std::u16string_view name,
                                       bool allow_stream = false);

// Whether `name` can be the name of one entry: no path, no drive.
bool IsValidName(std::u16string_view name);

// A letter and a colon.
bool IsDriveName(std::u16string_view name);
