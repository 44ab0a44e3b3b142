// Device control of the volume that holds a file. Linux has none of the requests that the library
// makes of volumes, so each fails with ERROR_INVALID_FUNCTION, as it does on a volume without a
// change journal. Tests answer in its place.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

namespace platform {

// Conventions as DeviceIoControl in files.h.
using VolumeControl = std::function<bool(uint32_t code, std::span<const uint8_t> input,
                                         std::span<uint8_t> output, uint32_t& bytes_returned)>;

// Empty, with the last error set, when there is no such path.
VolumeControl OpenVolume(std::u16string_view path);

}  // namespace platform
