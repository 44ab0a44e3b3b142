// The number of a device, which lies in its inode in place of a block map.
#pragma once

#include <cstdint>

#include "fs_formats/ext/inode.h"

namespace ext {

struct DeviceNumber {
  uint32_t major = 0;
  uint32_t minor = 0;

  // Small numbers have a form of their own, in the first word; the second one holds the others.
  static constexpr fs_formats::Field<uint32_t> kSmall{inode::kBlockMap};
  static constexpr fs_formats::Field<uint32_t> kLarge{inode::kBlockMap + 4};

  // Zeros for an inode that is no device.
  static DeviceNumber Read(const uint8_t* record) {
    if (!inode::IsDevice(inode::kMode.Get(record))) return {};
    const uint32_t small = kSmall.Get(record);
    if (small != 0) return {small >> 8 & 0xff, small & 0xff};
    const uint32_t large = kLarge.Get(record);
    return {large >> 8 & 0xfff, (large >> 12 & 0xfff00) | (large & 0xff)};
  }

  void Store(uint8_t* record) const {
    if (major < 256 && minor < 256) {
      kSmall.Set(record, major << 8 | minor);
    } else {
      kLarge.Set(record, (minor & 0xff) | major << 8 | minor >> 8 << 20);
    }
  }
};

}  // namespace ext
