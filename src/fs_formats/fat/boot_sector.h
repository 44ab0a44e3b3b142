// The first sector of a FAT file system, which describes all of it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "fs_formats/fat/directory.h"
#include "fs_formats/fat/layout.h"
#include "fs_formats/fields.h"

namespace fat {

namespace boot_sector {

using fs_formats::Field;

// Every kind, and NTFS too.
inline constexpr uint32_t kSystemName = 3;  // 8 bytes
inline constexpr Field<uint16_t> kSectorSize{11};
inline constexpr Field<uint8_t> kClusterSize{13};  // sectors
inline constexpr Field<uint16_t> kReservedSectors{14};
inline constexpr Field<uint8_t> kFatCount{16};
inline constexpr Field<uint16_t> kRootEntries{17};
inline constexpr Field<uint16_t> kSmallTotalSectors{19};
inline constexpr Field<uint8_t> kMedia{21};
inline constexpr Field<uint16_t> kSectorsPerFat{22};
inline constexpr Field<uint16_t> kSectorsPerTrack{24};
inline constexpr Field<uint16_t> kHeads{26};
inline constexpr Field<uint32_t> kHiddenSectors{28};
inline constexpr Field<uint32_t> kTotalSectors{32};
inline constexpr Field<uint16_t> kSignature{510};
inline constexpr uint16_t kSignatureValue = 0xaa55;

// FAT32. The fields from kDrive on lie 28 bytes lower in FAT12 and FAT16.
inline constexpr Field<uint32_t> kSectorsPerFat32{36};
inline constexpr Field<uint16_t> kMirroring{40};  // bits 0 to 3: the active copy; 7: not mirrored
inline constexpr Field<uint16_t> kVersion{42};
inline constexpr Field<uint32_t> kRootCluster{44};
inline constexpr Field<uint16_t> kInfoSector{48};
inline constexpr Field<uint16_t> kBootSectorCopy{50};
inline constexpr Field<uint8_t> kDrive{64};
inline constexpr Field<uint8_t> kState{65};  // bit 0: to be checked at the next mount
inline constexpr Field<uint8_t> kExtendedSignature{66};
inline constexpr Field<uint32_t> kSerialNumber{67};
inline constexpr uint32_t kLabel = 71;     // 11 bytes
inline constexpr uint32_t kKindName = 82;  // 8 bytes
inline constexpr uint32_t kLowerBy = 28;

// Whether a sector is one, of any of these kinds. It has 512 bytes or more.
inline bool IsBootSector(const uint8_t* sector) {
  return (sector[0] == 0xe9 || sector[0] == 0xeb) && kSignature.Get(sector) == kSignatureValue;
}

// Where a new FAT32 file system keeps these.
inline constexpr uint32_t kInfoPosition = 1;  // sector
inline constexpr uint32_t kCopyPosition = 6;  // sector

template <typename T>
constexpr Field<T> Of(FileSystemKind kind, Field<T> field) {
  return kind == FileSystemKind::kFat32 ? field
                                        : Field<T>{static_cast<uint16_t>(field.offset - kLowerBy)};
}

}  // namespace boot_sector

// The sector of FAT32 that tells how many clusters are free.
namespace info_sector {

using fs_formats::Field;

inline constexpr Field<uint32_t> kFirstMark{0};
inline constexpr uint32_t kFirstMarkValue = 0x41615252;  // "RRaA"
inline constexpr Field<uint32_t> kSecondMark{484};
inline constexpr uint32_t kSecondMarkValue = 0x61417272;  // "rrAa"
inline constexpr Field<uint32_t> kFreeClusters{488};      // not below their count: unknown

}  // namespace info_sector

struct BootSector {
  Layout layout;               // every figure is in its range, and all add up
  uint64_t total_sectors = 0;  // as recorded: may end within a cluster
  uint32_t serial_number = 0;
  bool fat_too_short = false;    // clusters without an entry in the table do not count
  bool unknown_version = false;  // a FAT32 newer than any that is known
};

// `sector` is a whole one of 512 to 4096 bytes. Nothing when it is not the boot sector of a file
// system of `kind`, kFat16 or kFat32.
std::optional<BootSector> ParseBootSector(FileSystemKind kind, std::span<const uint8_t> sector);

// The copy of the boot sector that a FAT32 boot sector names; 0 when there is none.
uint32_t GetBootSectorCopy(const Layout& layout, const uint8_t* sector);

// Writes everything that `layout` tells, and that the file system is clean. Boot program, serial
// number, label and the partition's place stay as they are.
void WriteLayout(const Layout& layout, uint8_t* sector);

void SetLabel(FileSystemKind kind, const ShortName& label, uint8_t* sector);

// `sector` has 512 bytes or more.
bool IsInfoSector(const uint8_t* sector);
void MakeInfoSector(uint32_t free_clusters, uint8_t* sector);

// Asks for a check at the next mount.
void MarkDirty(FileSystemKind kind, uint8_t* sector);

}  // namespace fat
