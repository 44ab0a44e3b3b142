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

enum class FileSystemFamily { kOther, kFat, kNtfs, kExt };

// What code that serves all kinds has to know of one, also of those without a processor.
struct FileSystemTraits {
  FileSystemFamily family = FileSystemFamily::kOther;
  bool has_place_in_boot_sector = false;  // the drive's geometry and the partition's start
  bool is_bound_to_sector_size = false;
};

constexpr FileSystemTraits TraitsOf(FileSystemKind kind) {
  using enum FileSystemFamily;
  switch (static_cast<uint32_t>(kind)) {
    case 4:
    case 5:
    case 6:
      return {.family = kExt};
    case 9:
      return {.is_bound_to_sector_size = true};
    case 10:
      return {kNtfs, true, true};
    case 13:
    case 14:
      return {kFat, true, true};
    case 12:
    case 15:
      return {kOther, true, true};
    default:
      return {};
  }
}
