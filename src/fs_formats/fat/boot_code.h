// The program in a boot sector that loads an operating system, as far as it matters here: which one
// it looks for, and what a new file system gets in its place.
#pragma once

#include <cstdint>

#include "fs_formats/fat/directory.h"
#include "fs_formats/file_system_kind.h"

namespace fat {

// By the file that the program loads.
enum class BootLoader : uint8_t {
  kNone = 0,
  kIoSys = 1,
  kCmldr = 2,
  kNtldr = 3,
  kBootmgr = 4,
  kPtsDos = 5,
  // A boot manager's, in three versions. Its file may have any name.
  kManager1 = 6,
  kManager2 = 7,
  kManager3 = 8,
};

struct BootCode {
  BootLoader loader = BootLoader::kNone;
  ShortName manager_file{'Q', 'U', 'E', 'N', 'D', 'O', 'R', ' ', 'S', 'Y', 'S'};
};

// `sector` has 512 bytes or more, in a volume of `kind`: kFat16 or kFat32.
BootCode DetectBootCode(FileSystemKind kind, const uint8_t* sector);

// Makes `sector` a boot sector without the figures of a file system. Its program says that the disk
// starts no system and names the files that `code` stands for, so that a repair of the system,
// which lays down its own program, finds what was there. Only the first 512 bytes change.
void MakeBootSector(FileSystemKind kind, const BootCode& code, uint8_t* sector);

}  // namespace fat
