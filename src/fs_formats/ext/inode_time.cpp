/*
 * Converts between milliseconds and the two words of an inode time. The extra word has two more
 * bits of seconds at the bottom and nanoseconds in the thirty above. GetTime and SetTime first ask
 * HasSeconds and HasExtraTime which of the words exist, so that neither goes beyond the record.
 */
#include "fs_formats/ext/inode_time.h"

#include <algorithm>
#include <limits>

#include "fs_formats/ext/inode.h"

namespace ext {

namespace {

constexpr int64_t kEpoch = int64_t{1} << 32;  // seconds; the extra word counts up to 3 of these
constexpr uint32_t kEpochBits = 3;
constexpr int64_t kNanosecondsPerMillisecond = 1'000'000;

// The creation time lies behind the part that every inode has.
bool HasSeconds(std::span<const uint8_t> record, TimeField field) {
  return field.seconds.offset < inode::kSmallestSize || HasExtraTime(record, field);
}

}  // namespace

bool HasExtraTime(std::span<const uint8_t> record, TimeField field) {
  // An inode of the smallest size ends before kExtraSize, which must not be read then.
  if (record.size() <= inode::kSmallestSize) return false;
  const size_t end = inode::kSmallestSize + inode::kExtraSize.Get(record.data());
  return end <= record.size() && field.extra.offset + sizeof(uint32_t) <= end;
}

int64_t GetTime(std::span<const uint8_t> record, TimeField field) {
  if (!HasSeconds(record, field)) return 0;
  const int64_t seconds = static_cast<int32_t>(field.seconds.Get(record.data()));
  if (!HasExtraTime(record, field)) return seconds * 1000;
  const uint32_t extra = field.extra.Get(record.data());
  // Some systems set all these bits for times before 1970.
  const uint32_t epoch = extra & kEpochBits;
  const bool is_old = seconds < 0 && epoch == kEpochBits;
  return (seconds + (is_old ? 0 : epoch * kEpoch)) * 1000 +
         (extra >> 2) / kNanosecondsPerMillisecond;
}

void SetTime(std::span<uint8_t> record, TimeField field, int64_t milliseconds) {
  if (!HasSeconds(record, field)) return;
  const bool has_extra = HasExtraTime(record, field);
  constexpr int64_t kFirst = std::numeric_limits<int32_t>::min();
  // One second later the low word would be negative with both epoch bits set, which GetTime takes
  // for a time before 1970.
  const int64_t last = std::numeric_limits<int32_t>::max() + (has_extra ? 2 * kEpoch : 0);
  milliseconds = std::clamp(milliseconds, kFirst * 1000, last * 1000 + 999);

  // Rounds towards the past, as the fraction cannot be negative: -1 ms becomes second -1 and 999
  // ms.
  const int64_t rest = (milliseconds % 1000 + 1000) % 1000;
  const int64_t seconds = (milliseconds - rest) / 1000;
  field.seconds.Set(record.data(), static_cast<uint32_t>(seconds));
  if (!has_extra) return;
  // Makes up for the sign of the low word: second 2^31 is stored as -2^31, and the difference of
  // 2^32 gives epoch 1.
  const auto epoch = static_cast<uint32_t>((seconds - static_cast<int32_t>(seconds)) / kEpoch);
  field.extra.Set(record.data(), epoch | static_cast<uint32_t>(rest * kNanosecondsPerMillisecond)
                                             << 2);
}

}  // namespace ext
