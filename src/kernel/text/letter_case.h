// Case mapping for names that are compared without regard to it.
//
// Maps unit by unit, so the length stays; surrogates and letters without a partner stay as they
// are. The same in every locale.
#pragma once

#include <string>
#include <string_view>

std::u16string ToUpper(std::u16string_view text);
std::u16string ToLower(std::u16string_view text);
