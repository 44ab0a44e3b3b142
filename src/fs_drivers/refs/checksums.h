// The checksums of ReFS.
#pragma once

#include <cstdint>
#include <span>

// Of the boot sector. `seed` is the checksum of the bytes before.
uint16_t ReFSChecksum16(std::span<const uint8_t> bytes, uint16_t seed = 0);

// Of pages: CRC-64 with the polynomial of NVMe.
uint64_t TableChecksum64(std::span<const uint8_t> bytes);
