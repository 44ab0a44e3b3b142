// File times: 100-nanosecond steps since 1601 on the one side, seconds since 1970 and nanoseconds
// on the other.
#pragma once

#include <algorithm>
#include <cstdint>
#include <ctime>

namespace platform {

inline constexpr int64_t kStepsPerSecond = 10'000'000;
inline constexpr int64_t kSecondsTo1970 = 11'644'473'600;

// Linux can keep times that the other form cannot tell: they become the nearest that it can.
inline int64_t ToFileTime(int64_t seconds, uint32_t nanoseconds) {
  constexpr int64_t kLastSecond = INT64_MAX / kStepsPerSecond - kSecondsTo1970 - 1;
  seconds = std::clamp(seconds, -kSecondsTo1970, kLastSecond);
  return (seconds + kSecondsTo1970) * kStepsPerSecond + nanoseconds / 100;
}

inline timespec ToTimespec(int64_t file_time) {
  return {.tv_sec = file_time / kStepsPerSecond - kSecondsTo1970,
          .tv_nsec = file_time % kStepsPerSecond * 100};
}

}  // namespace platform
