// Numbers as text.
#pragma once

#include <cstdint>
#include <string>

// In decimal, without leading zeros.
std::u16string FormatUInt32(uint32_t value);
