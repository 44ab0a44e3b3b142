// Random bytes for keys, identifiers and padding.
#pragma once

#include <cstdint>
#include <span>

// Fills `buffer` from the system's cryptographic source. When that has none: false if `strong` is
// set, else the bytes come from a generator that only keeps them from repeating.
bool GenerateRandom(std::span<uint8_t> buffer, bool strong);
