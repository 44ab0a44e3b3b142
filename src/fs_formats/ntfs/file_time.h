// NTFS counts time in units of 100 ns from the beginning of 1601.
#pragma once

#include <cstdint>

namespace ntfs {

inline constexpr int64_t kUnixEpoch = 116444736000000000;

// Since 1970; before it, negative.
constexpr int64_t ToUnixMilliseconds(uint64_t time) {
  return static_cast<int64_t>(time - kUnixEpoch) / 10000;
}
constexpr uint64_t FromUnixSeconds(int64_t seconds) {
  return static_cast<uint64_t>(seconds) * 10000000 + kUnixEpoch;
}

}  // namespace ntfs
