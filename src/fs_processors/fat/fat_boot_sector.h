// The first sector of a FAT file system, which describes all of it.
#pragma once

#include <cstdint>
#include <span>

#include "fs_processors/fat/fat_layout.h"

namespace resizer {

struct FatBootSector {
  FatLayout layout;            // every figure is in its range, and all add up
  uint64_t total_sectors = 0;  // as recorded: may end within a cluster
  uint32_t serial_number = 0;
  bool fat_too_short = false;  // clusters without an entry in the table do not count
};

// `sector` is a whole one of 512 to 4096 bytes. InvalidFileSystem when it is not the boot sector of
// a file system of `kind`, kFat16 or kFat32.
FatBootSector ParseFatBootSector(FileSystemKind kind, std::span<const uint8_t> sector);

// The copy of the boot sector that a FAT32 boot sector names; 0 when there is none.
uint32_t GetFatBootSectorCopy(const FatLayout& layout, const uint8_t* sector);

// Asks for a check at the next mount.
void MarkFatDirty(FileSystemKind kind, uint8_t* sector);

}  // namespace resizer
