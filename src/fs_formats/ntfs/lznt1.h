// LZNT1, in which NTFS keeps compressed files. Each unit of a file is compressed by itself.
#pragma once

#include <cstdint>
#include <span>

namespace ntfs {

// Fills all of `output`. Whatever `input` does not give, because it ends early or is damaged, is
// zeros: there is no failure.
void DecompressLznt1(std::span<const uint8_t> input, std::span<uint8_t> output);

}  // namespace ntfs
