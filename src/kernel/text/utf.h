// UTF-16 to UTF-8 and back.
//
// A text ends at its first NUL or with the view, whichever comes first. Surrogates without a
// partner survive the way there and back.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

std::string WideToUtf8(std::u16string_view text);

// Converts malformed input too: U+FFFD stands for what cannot be decoded, and overlong forms give
// their letter. `valid` tells whether the input was well-formed.
std::u16string Utf8ToWide(std::string_view bytes, bool* valid = nullptr);

// Adds `code_point`, at most U+10FFFF, to `text`: as a surrogate pair when it needs one.
void AppendCodePoint(std::u16string& text, uint32_t code_point);
