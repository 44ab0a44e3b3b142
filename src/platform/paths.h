// Between Windows paths, which the library uses throughout, and Linux paths, which only this layer
// sees.
//
// The drive C: is the root folder, '\' parts folders, and a leading "\\?\" is dropped. Letter case
// matters. Characters that Linux allows in a name and Windows does not (: * ? " < > |, controls, a
// dot or space at the end) stand in Windows names as private code points, U+F000 plus the
// character, and bytes that are not UTF-8 as lone surrogates U+DC80 to U+DCFF: every Linux name
// survives the way there and back.
#pragma once

#include <string>
#include <string_view>

namespace platform {

// One folder entry's name.
std::u16string NameFromLinux(std::string_view name);

// The same for a name that is text already, as other volumes than the system's give it, and back.
// The way back leaves alone what no Windows name holds.
std::u16string VeilName(std::u16string_view name);
std::u16string UnveilName(std::u16string_view name);

// A whole path; an absolute one gets the drive C:.
std::u16string PathFromLinux(std::string_view path);

// A path as a host gives it, in either form: "/data/b.zar", "C:\data\b.zar", "b.zar". Characters
// that Windows names cannot hold are carried over as above.
std::u16string PathFromHost(std::u16string_view path);

// False, with the last error set, for a path that names nothing on this machine: another drive, a
// network share, an empty path, a NUL inside.
bool PathToLinux(std::u16string_view path, std::string& result);

}  // namespace platform
