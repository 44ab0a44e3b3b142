// Times of FAT: a date and a time of 16 bits each, in the local time of whoever wrote them.
#pragma once

#include <cstdint>

namespace fat {

struct Timestamp {
  uint16_t date = 0;  // bits 0 to 4: day; 5 to 8: month; 9 to 15: years since 1980
  uint16_t time = 0;  // bits 0 to 4: seconds / 2; 5 to 10: minutes; 11 to 15: hours

  // Milliseconds since 1970, read as local time of this machine; 0 for a date that does not exist.
  int64_t ToUnixTime() const;
  // The nearest time that can be stored.
  static Timestamp FromUnixTime(int64_t milliseconds);
};

}  // namespace fat
