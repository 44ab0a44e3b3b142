// The number by which partitions name their file system, in records and in archives.
#pragma once

#include <cstdint>

enum class FileSystemKind : uint32_t {
  kNone = 0,  // raw: copied sector by sector
  kReiserFs = 2,
  kExt4 = 4,
  kExt3 = 5,
  kExt2 = 6,
  kNtfs = 10,
  kFat16 = 13,  // FAT12 too
  kFat32 = 14,
};

// Archives may name any number up to this one; most have no processor here.
inline constexpr uint32_t kLastFileSystemKind = 20;

namespace resizer {

// Whether files of such a partition can be listed, left out and hashed one by one.
constexpr bool HasFileLevelSupport(FileSystemKind kind) {
  switch (kind) {
    case FileSystemKind::kExt4:
    case FileSystemKind::kExt3:
    case FileSystemKind::kExt2:
    case FileSystemKind::kNtfs:
    case FileSystemKind::kFat16:
    case FileSystemKind::kFat32:
      return true;
    default:
      return false;
  }
}

}  // namespace resizer
