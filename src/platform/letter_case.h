// Upper and lower case of single UTF-16 units, the same whatever the host's locale.
//
// Slow: callers keep the answers.
#pragma once

namespace platform {

char16_t UpperCase(char16_t letter);
char16_t LowerCase(char16_t letter);

}  // namespace platform
