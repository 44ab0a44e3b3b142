// Upper and lower case of UTF-16 units, one by one, the same whatever the host's locale.
#pragma once

#include <span>

namespace platform {

void ToUpperCase(std::span<char16_t> letters);
void ToLowerCase(std::span<char16_t> letters);

}  // namespace platform
