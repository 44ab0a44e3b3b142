#include "fs_formats/fat/boot_sector.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string_view>

namespace fat {

namespace {

// The 16-bit count of sectors counts first in FAT12 and FAT16, the 32-bit one in FAT32; the other
// is for when it is 0.
uint32_t ReadTotalSectors(FileSystemKind kind, const uint8_t* sector) {
  const uint32_t small = boot_sector::kSmallTotalSectors.Get(sector);
  const uint32_t large = boot_sector::kTotalSectors.Get(sector);
  if (kind == FileSystemKind::kFat32) return large != 0 ? large : small;
  return small != 0 ? small : large;
}

// Each of these answers whether the fields are possible.

bool ReadCommonFields(const uint8_t* sector, Layout& layout) {
  const uint16_t sector_size = boot_sector::kSectorSize.Get(sector);
  layout.cluster_size = boot_sector::kClusterSize.Get(sector);
  layout.reserved_sectors = boot_sector::kReservedSectors.Get(sector);
  layout.fat_count = boot_sector::kFatCount.Get(sector);
  if (boot_sector::kMedia.Get(sector) >= 0xf0) layout.media = boot_sector::kMedia.Get(sector);
  return boot_sector::IsBootSector(sector) &&
         (sector_size != 0 ? sector_size : 512) == layout.sector_size &&
         std::has_single_bit(layout.cluster_size) && layout.cluster_size <= kLargestCluster &&
         layout.reserved_sectors != 0 && layout.fat_count != 0 && layout.fat_count <= kMostTables;
}

bool ReadFat16Fields(const uint8_t* sector, BootSector& boot) {
  Layout& layout = boot.layout;
  const uint32_t root_entries = boot_sector::kRootEntries.Get(sector);
  const uint32_t entries_per_sector = layout.sector_size / 32;
  layout.root_directory_sectors = root_entries / entries_per_sector;
  layout.sectors_per_fat = boot_sector::kSectorsPerFat.Get(sector);
  return root_entries != 0 && root_entries % entries_per_sector == 0;
}

bool ReadFat32Fields(const uint8_t* sector, BootSector& boot) {
  Layout& layout = boot.layout;
  layout.sectors_per_fat = boot_sector::kSectorsPerFat32.Get(sector);
  layout.root_cluster = boot_sector::kRootCluster.Get(sector);
  const uint16_t mirroring = boot_sector::kMirroring.Get(sector);
  layout.active_fat = mirroring & 15;
  layout.mirrored = (mirroring & 0x80) == 0;
  boot.unknown_version = boot_sector::kVersion.Get(sector) != 0;
  return boot_sector::kSectorsPerFat.Get(sector) == 0 && layout.active_fat < layout.fat_count;
}

bool CountClusters(BootSector& boot) {
  Layout& layout = boot.layout;
  const uint64_t most = layout.kind == FileSystemKind::kFat32 ? 0x0fffffee : 65525;
  if (layout.sectors_per_fat == 0 || layout.DataStart() >= boot.total_sectors) return false;
  layout.cluster_count = (boot.total_sectors - layout.DataStart()) / layout.cluster_size;
  if (layout.cluster_count == 0 || layout.cluster_count > most) return false;

  boot.fat_too_short = layout.SectorsOfEntries() > layout.sectors_per_fat;
  if (!boot.fat_too_short) return true;
  const uint32_t entry_bits = layout.EntryBits();
  const uint64_t fat_bits = uint64_t{layout.sectors_per_fat} * layout.sector_size * 8;
  layout.cluster_count = fat_bits / entry_bits - 2;
  return layout.EntryBits() == entry_bits;  // or its entries would be read in the wrong width
}

}  // namespace

std::optional<BootSector> ParseBootSector(FileSystemKind kind, std::span<const uint8_t> sector) {
  const uint8_t* bytes = sector.data();
  const bool fat32 = kind == FileSystemKind::kFat32;
  BootSector boot;
  boot.layout.kind = kind;
  boot.layout.sector_size = sector.size();
  boot.total_sectors = ReadTotalSectors(kind, bytes);
  boot.serial_number = boot_sector::Of(kind, boot_sector::kSerialNumber).Get(bytes);
  const bool possible = ReadCommonFields(bytes, boot.layout) &&
                        (fat32 ? ReadFat32Fields(bytes, boot) : ReadFat16Fields(bytes, boot)) &&
                        CountClusters(boot) &&
                        (!fat32 || (boot.layout.root_cluster >= 2 &&
                                    boot.layout.root_cluster < boot.layout.EntryCount()));
  if (!possible) return std::nullopt;
  return boot;
}

uint32_t GetBootSectorCopy(const Layout& layout, const uint8_t* sector) {
  if (layout.kind != FileSystemKind::kFat32) return 0;
  const uint16_t copy = boot_sector::kBootSectorCopy.Get(sector);
  return copy < layout.reserved_sectors && copy != boot_sector::kInfoSector.Get(sector) ? copy : 0;
}

void WriteLayout(const Layout& layout, uint8_t* sector) {
  using namespace boot_sector;
  const bool fat32 = layout.kind == FileSystemKind::kFat32;
  const uint64_t sectors = layout.SectorCount();
  kSectorSize.Set(sector, layout.sector_size);
  kClusterSize.Set(sector, layout.cluster_size);
  kReservedSectors.Set(sector, layout.reserved_sectors);
  kFatCount.Set(sector, layout.fat_count);
  kRootEntries.Set(sector, layout.root_directory_sectors * (layout.sector_size / kEntrySize));
  kSmallTotalSectors.Set(sector, !fat32 && sectors < 0x10000 ? sectors : 0);
  kMedia.Set(sector, layout.media);
  kSectorsPerFat.Set(sector, fat32 ? 0 : layout.sectors_per_fat);
  kTotalSectors.Set(sector, sectors);
  if (fat32) {
    constexpr uint32_t kLeastForCopy = 9;  // of three sectors
    kSectorsPerFat32.Set(sector, layout.sectors_per_fat);
    kMirroring.Set(sector, 0);
    kVersion.Set(sector, 0);
    kRootCluster.Set(sector, layout.root_cluster);
    kInfoSector.Set(sector, layout.reserved_sectors > kInfoPosition ? kInfoPosition : 0);
    kBootSectorCopy.Set(sector, layout.reserved_sectors >= kLeastForCopy ? kCopyPosition : 0);
  }
  Of(layout.kind, kDrive).Set(sector, 0x80);
  Of(layout.kind, kState).Set(sector, 0);
  Of(layout.kind, kExtendedSignature).Set(sector, 0x29);
  const std::string_view name = fat32                      ? "FAT32   "
                                : layout.EntryBits() == 12 ? "FAT12   "
                                                           : "FAT16   ";
  std::ranges::copy(name, sector + kKindName - (fat32 ? 0 : kLowerBy));
  kSignature.Set(sector, kSignatureValue);
}

void SetLabel(FileSystemKind kind, const ShortName& label, uint8_t* sector) {
  const bool fat32 = kind == FileSystemKind::kFat32;
  const std::string_view text(reinterpret_cast<const char*>(label.data()), label.size());
  std::ranges::copy(label == kBlankName ? "NO NAME    " : text,
                    sector + boot_sector::kLabel - (fat32 ? 0 : boot_sector::kLowerBy));
}

bool IsInfoSector(const uint8_t* sector) {
  return info_sector::kFirstMark.Get(sector) == info_sector::kFirstMarkValue &&
         info_sector::kSecondMark.Get(sector) == info_sector::kSecondMarkValue &&
         boot_sector::kSignature.Get(sector) == boot_sector::kSignatureValue;
}

void MakeInfoSector(uint32_t free_clusters, uint8_t* sector) {
  std::memset(sector, 0, 512);
  info_sector::kFirstMark.Set(sector, info_sector::kFirstMarkValue);
  info_sector::kSecondMark.Set(sector, info_sector::kSecondMarkValue);
  info_sector::kFreeClusters.Set(sector, free_clusters);
  boot_sector::kSignature.Set(sector, boot_sector::kSignatureValue);
}

void MarkDirty(FileSystemKind kind, uint8_t* sector) {
  const auto state = boot_sector::Of(kind, boot_sector::kState);
  state.Set(sector, state.Get(sector) | 1);
}

}  // namespace fat
