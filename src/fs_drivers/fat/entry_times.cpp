/*
 * Translates the dates and times of a directory entry to milliseconds since 1970 and back.
 * SetTimes sends each time through ToFatTime first and leaves the fields alone when that gives
 * nothing.
 */
#include "fs_drivers/fat/entry_times.h"

#include <cstdlib>
#include <optional>

#include "fs_formats/fat/directory.h"
#include "fs_formats/fat/time.h"

namespace entry = fat::entry;

namespace {

std::optional<fat::Timestamp> ToFatTime(int64_t time) {
  constexpr int64_t kDay = 24 * 60 * 60 * 1000;
  // What cannot be stored gives the nearest time that can; that one is far away.
  const fat::Timestamp stored = fat::Timestamp::FromUnixTime(time);
  // Stored times are rounded, so a small difference is no failure.
  if (time <= 0 || std::abs(stored.ToUnixTime() - time) > kDay) return std::nullopt;
  return stored;
}

}  // namespace

FileTimes GetTimes(const uint8_t* data) {
  const fat::Timestamp modified{entry::kWriteDate.Get(data), entry::kWriteTime.Get(data)};
  const fat::Timestamp created{entry::kCreationDate.Get(data), entry::kCreationTime.Get(data)};
  const fat::Timestamp accessed{entry::kAccessDate.Get(data), 0};
  FileTimes times{modified.ToUnixTime(), created.ToUnixTime(), accessed.ToUnixTime()};
  // A creation time that is not stored has to stay 0, whatever the hundredths say.
  if (times.created != 0) times.created += entry::kCreationHundredths.Get(data) * 10;
  return times;
}

void SetTimes(uint8_t* data, const FileTimes& times) {
  if (const auto modified = ToFatTime(times.modified)) {
    entry::kWriteDate.Set(data, modified->date);
    entry::kWriteTime.Set(data, modified->time);
  }
  if (const auto created = ToFatTime(times.created)) {
    entry::kCreationDate.Set(data, created->date);
    entry::kCreationTime.Set(data, created->time);
    // The time field counts in steps of two seconds, and this holds the rest: 1456 ms are stored
    // as 145 and read back as 1450.
    entry::kCreationHundredths.Set(data, times.created % 2000 / 10);
  }
  if (const auto accessed = ToFatTime(times.accessed)) {
    entry::kAccessDate.Set(data, accessed->date);
  }
}
