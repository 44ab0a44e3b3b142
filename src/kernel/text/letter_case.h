// Case mapping for names that are compared without regard to it.
//
// Maps unit by unit, so the length stays; surrogates and letters without a partner stay as they
// are. The same in every locale.
#pragma once

#include <string>

void ToUpper(std::u16string& text);
void ToLower(std::u16string& text);
