// The fields of the records that file systems consist of: where each lies, how wide it is.
//
//   if (inode::kFlags.Get(record) & inode::kHasExtents) ...
//   inode::kUid.Set(record, 70000);
//
// A record is plain bytes, little-endian; whoever holds it has seen to its size.
#pragma once

#include <concepts>
#include <cstdint>

#include "kernel/bytes.h"

namespace fs_formats {

template <std::unsigned_integral T>
struct Field {
  uint16_t offset;

  T Get(const uint8_t* record) const { return LoadLe<T>(record + offset); }
  void Set(uint8_t* record, T value) const { StoreLe<T>(record + offset, value); }

  bool operator==(const Field&) const = default;
};

// A number that outgrew its field and continues in another one. Many file systems have only the low
// part: the caller tells by `whole` whether the high one counts.
template <std::unsigned_integral Low, std::unsigned_integral High>
struct SplitField {
  static constexpr uint32_t kLowBits = 8 * sizeof(Low);

  Field<Low> low;
  Field<High> high;

  uint64_t Get(const uint8_t* record, bool whole = true) const {
    return low.Get(record) | (whole ? uint64_t{high.Get(record)} << kLowBits : 0);
  }
  void Set(uint8_t* record, uint64_t value, bool whole = true) const {
    low.Set(record, static_cast<Low>(value));
    if (whole) high.Set(record, static_cast<High>(value >> kLowBits));
  }

  bool operator==(const SplitField&) const = default;
};

}  // namespace fs_formats
