// Dates are seconds since 1904-01-01 UTC; the library counts milliseconds since 1970-01-01 UTC.
#pragma once

#include <algorithm>
#include <cstdint>

namespace hfsplus {

inline constexpr int64_t kSecondsFrom1904To1970 = 2082844800;

constexpr int64_t MillisecondsFromDate(uint32_t date) {
  return (int64_t{date} - kSecondsFrom1904To1970) * 1000;
}
// Of times that do not fit, the nearest that does.
constexpr uint32_t DateFromMilliseconds(int64_t milliseconds) {
  const int64_t seconds = milliseconds / 1000 + kSecondsFrom1904To1970;
  return static_cast<uint32_t>(std::clamp<int64_t>(seconds, 0, ~uint32_t{0}));
}

}  // namespace hfsplus
