// BOCU-1, the compact Unicode encoding in which image lists store names.
//
// A text ends at its first NUL or with the view, whichever comes first.
#pragma once

#include <string>
#include <string_view>

// Encodes each unit by itself, surrogates included: stored names look so, and decode to the same
// units.
std::string EncodeBocu1(std::u16string_view text);

// Also reads what other encoders write, where a letter above U+FFFF is one sequence. `valid` tells
// whether the input was well-formed; malformed parts are left out of the text.
std::u16string DecodeBocu1(std::string_view bytes, bool* valid = nullptr);
