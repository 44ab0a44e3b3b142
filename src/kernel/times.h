// The library's time, milliseconds since 1970-01-01 UTC, and that of Windows files, 100-nanosecond
// steps since 1601-01-01 UTC. In both, 0 means that there is no time.
#pragma once

#include <cstdint>

int64_t CurrentTimeMilliseconds();
int64_t TimeZoneBiasMilliseconds();  // UTC minus local time, now

int64_t ExactFileTimeToUnixMs(int64_t file_time);
// The start of 1980 in local time also gives 0: FAT stores it where no time is known.
int64_t FileTimeToUnixMs(int64_t file_time);
int64_t UnixMsToFileTime(int64_t milliseconds);
