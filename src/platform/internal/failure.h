// How the functions of this layer fail: they set the last error and answer false.
#pragma once

#include <cstdint>
#include <string>

namespace platform {

bool Fail(uint32_t error);
bool FailFromErrno();

// For a call on `path`, a Linux path. Tells a missing entry from a missing folder above it, which
// errno does not.
bool FailFromErrno(const std::string& path);

}  // namespace platform
