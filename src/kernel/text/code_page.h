// The OEM code page, in which FAT stores short names and labels: 437, whatever the host's locale.
//
// A text ends at its first NUL or with the view, whichever comes first.
#pragma once

#include <string>
#include <string_view>

// Letters that the code page lacks become '?'.
std::string WideToOem(std::u16string_view text);

std::u16string OemToWide(std::string_view bytes);
