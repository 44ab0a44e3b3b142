#include "kernel/times.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <limits>

namespace {

constexpr int64_t kStepsPerMs = 10'000;
constexpr int64_t kEpochDistanceMs = 11'644'473'600'000;  // from 1601 to 1970
constexpr int64_t k1980Ms = 11'960'006'400'000;           // from 1601 to 1980

}  // namespace

int64_t CurrentTimeMilliseconds() {
  using namespace std::chrono;
  return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

int64_t TimeZoneBiasMilliseconds() {
  const std::time_t now = std::time(nullptr);
  std::tm local{};
  if (!localtime_r(&now, &local)) return 0;
  return -local.tm_gmtoff * int64_t{1000};
}

int64_t ExactFileTimeToUnixMs(int64_t file_time) {
  return file_time == 0 ? 0 : file_time / kStepsPerMs - kEpochDistanceMs;
}

int64_t FileTimeToUnixMs(int64_t file_time) {
  static const int64_t fat_epoch = (TimeZoneBiasMilliseconds() + k1980Ms) * kStepsPerMs;
  return file_time == fat_epoch ? 0 : ExactFileTimeToUnixMs(file_time);
}

int64_t UnixMsToFileTime(int64_t milliseconds) {
  if (milliseconds == 0) return 0;
  // Times come from disks and may be anything.
  constexpr int64_t kLatest = std::numeric_limits<int64_t>::max() / kStepsPerMs - kEpochDistanceMs;
  return (std::clamp(milliseconds, -kEpochDistanceMs, kLatest) + kEpochDistanceMs) * kStepsPerMs;
}
