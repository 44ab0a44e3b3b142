// Security identifiers, which name the owners of files in a security descriptor.
#pragma once

#include <cstdint>
#include <span>
#include <string>

// The text form, such as S-1-5-32-544, of the identifier at the start of `sid`; empty when there is
// no valid one within these bytes.
std::u16string SidToString(std::span<const uint8_t> sid);
