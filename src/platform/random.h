// Random bytes from the system.
#pragma once

#include <cstdint>
#include <span>

namespace platform {

// Cryptographically strong. False, with the last error set, when the system has none; the buffer's
// contents are then unspecified.
bool CryptGenRandom(std::span<uint8_t> buffer);

}  // namespace platform
