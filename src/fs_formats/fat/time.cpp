/*
 * Converts between the packed date and time and Unix milliseconds by way of std::tm, so both
 * directions depend on the machine's time zone. Seconds are kept in steps of two.
 */
#include "fs_formats/fat/time.h"

#include <algorithm>
#include <ctime>

namespace fat {

int64_t Timestamp::ToUnixTime() const {
  std::tm parts{};
  parts.tm_mday = date & 31;
  parts.tm_mon = (date >> 5 & 15) - 1;
  parts.tm_year = 80 + (date >> 9);
  parts.tm_hour = time >> 11;
  parts.tm_min = time >> 5 & 63;
  parts.tm_sec = (time & 31) * 2;
  parts.tm_isdst = -1;  // not stored
  // Checked before mktime, which would turn month 0 into December of the year before.
  if (parts.tm_mday == 0 || parts.tm_mon < 0 || parts.tm_mon > 11) return 0;
  return int64_t{std::mktime(&parts)} * 1000;
}

Timestamp Timestamp::FromUnixTime(int64_t milliseconds) {
  constexpr Timestamp kFirst{1 << 5 | 1, 0};
  constexpr Timestamp kLast{127 << 9 | 12 << 5 | 31, 23 << 11 | 59 << 5 | 29};
  const std::time_t seconds = milliseconds / 1000;
  std::tm parts{};
  if (milliseconds < 0 || !localtime_r(&seconds, &parts) || parts.tm_year < 80) return kFirst;
  if (parts.tm_year > 80 + 127) return kLast;
  // A leap second of 60 counts as 59, stored as 29. The date 1980-01-01 becomes 0 << 9 | 1 << 5 |
  // 1, or 33.
  return {
      static_cast<uint16_t>((parts.tm_year - 80) << 9 | (parts.tm_mon + 1) << 5 | parts.tm_mday),
      static_cast<uint16_t>(parts.tm_hour << 11 | parts.tm_min << 5 |
                            std::min(parts.tm_sec, 59) / 2)};
}

}  // namespace fat
