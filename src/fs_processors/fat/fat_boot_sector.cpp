/*
 * Turns the raw bytes of a FAT boot sector into a layout, and throws as soon as a figure can't be
 * right. ParseFatBootSector reads the fields common to all kinds first, then those of FAT16 or
 * FAT32, and counts the clusters last, because each step calculates with figures that the one
 * before has checked. The other two functions work on a boot sector in memory, and neither reads
 * from nor writes to the drive.
 */
#include "fs_processors/fat/fat_boot_sector.h"

#include <bit>

#include "fs_processors/errors.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

void Require(bool condition) {
  if (!condition) throw InvalidFileSystem(Here());
}

// The 16-bit count of sectors counts first in FAT12 and FAT16, the 32-bit one in FAT32; the other
// is for when it is 0.
uint32_t ReadTotalSectors(FileSystemKind kind, const uint8_t* sector) {
  const uint32_t small = LoadLe<uint16_t>(sector + 19);
  const uint32_t large = LoadLe<uint32_t>(sector + 32);
  if (kind == FileSystemKind::kFat32) return large != 0 ? large : small;
  return small != 0 ? small : large;
}

void ReadCommonFields(const uint8_t* sector, FatLayout& layout) {
  const uint16_t sector_size = LoadLe<uint16_t>(sector + 11);
  layout.cluster_size = sector[13];
  layout.reserved_sectors = LoadLe<uint16_t>(sector + 14);
  layout.fat_count = sector[16];
  // Any other value is ignored, and the layout keeps its default.
  if (sector[21] >= 0xf0) layout.media = sector[21];
  Require(sector[0] == 0xe9 || sector[0] == 0xeb);
  Require(LoadLe<uint16_t>(sector + 510) == 0xaa55);
  // A recorded size of 0 is read as 512. Either way it must match the sectors of the drive, as the
  // layout counts in those.
  Require((sector_size != 0 ? sector_size : 512) == layout.sector_size);
  // Also refuses 0, by which CountClusters would divide.
  Require(std::has_single_bit(layout.cluster_size) && layout.cluster_size <= kLargestFatCluster);
  Require(layout.reserved_sectors != 0);
  Require(layout.fat_count != 0 && layout.fat_count <= kMostFats);
}

void ReadFat16Fields(const uint8_t* sector, FatBootSector& boot) {
  FatLayout& layout = boot.layout;
  const uint32_t root_entries = LoadLe<uint16_t>(sector + 17);
  const uint32_t entries_per_sector = layout.sector_size / 32;
  // The root directory must fill whole sectors. With 512-byte sectors of 16 entries, 512 entries
  // make 32 sectors, while 500 are refused.
  Require(root_entries != 0 && root_entries % entries_per_sector == 0);
  layout.root_directory_sectors = root_entries / entries_per_sector;
  layout.sectors_per_fat = LoadLe<uint16_t>(sector + 22);
  boot.serial_number = LoadLe<uint32_t>(sector + 39);
}

void ReadFat32Fields(const uint8_t* sector, FatBootSector& boot) {
  FatLayout& layout = boot.layout;
  // FAT32 keeps this 16-bit size at 0 and uses the 32-bit one; another value means FAT12 or FAT16.
  Require(LoadLe<uint16_t>(sector + 22) == 0);
  layout.sectors_per_fat = LoadLe<uint32_t>(sector + 36);
  const uint16_t flags = LoadLe<uint16_t>(sector + 40);
  // The low four bits name the active table, and bit 7 turns mirroring off: 0x81 means that only
  // table 1 is current, which takes at least two tables.
  layout.active_fat = flags & 15;
  layout.mirrored = (flags & 0x80) == 0;
  Require(layout.active_fat < layout.fat_count);
  boot.serial_number = LoadLe<uint32_t>(sector + 67);
}

void CountClusters(FatBootSector& boot) {
  FatLayout& layout = boot.layout;
  const uint64_t most = layout.kind == FileSystemKind::kFat32 ? 0x0fffffee : 65525;
  // Keeps the subtraction below from wrapping around.
  Require(layout.sectors_per_fat != 0 && layout.DataStart() < boot.total_sectors);
  // A partial cluster at the end is dropped: 1003 sectors with data from 100 on and 8 to a cluster
  // give 112, and 7 sectors are left over.
  layout.cluster_count = (boot.total_sectors - layout.DataStart()) / layout.cluster_size;
  Require(layout.cluster_count != 0 && layout.cluster_count <= most);

  boot.fat_too_short = layout.SectorsOfEntries() > layout.sectors_per_fat;
  if (!boot.fat_too_short) return;
  // EntryBits depends on the cluster count, so it is read before that changes.
  const uint32_t entry_bits = layout.EntryBits();
  const uint64_t fat_bits = uint64_t{layout.sectors_per_fat} * layout.sector_size * 8;
  // The first two entries belong to no cluster. A table of 20 sectors of 512 bytes has 5120
  // entries of 16 bits, enough for 5118 clusters.
  layout.cluster_count = fat_bits / entry_bits - 2;
  Require(layout.EntryBits() == entry_bits);  // or its entries would be read in the wrong width
}

}  // namespace

FatBootSector ParseFatBootSector(FileSystemKind kind, std::span<const uint8_t> sector) {
  const uint8_t* bytes = sector.data();
  const bool fat32 = kind == FileSystemKind::kFat32;
  FatBootSector boot;
  boot.layout.kind = kind;
  boot.layout.sector_size = sector.size();
  boot.total_sectors = ReadTotalSectors(kind, bytes);
  ReadCommonFields(bytes, boot.layout);
  fat32 ? ReadFat32Fields(bytes, boot) : ReadFat16Fields(bytes, boot);
  CountClusters(boot);
  if (!fat32) return boot;

  const uint32_t root_directory = LoadLe<uint32_t>(bytes + 44);
  // Clusters are numbered from 2, and the upper end is known only after CountClusters.
  Require(root_directory >= 2 && root_directory < boot.layout.EntryCount());
  // Tested last, so that only a sector which is otherwise valid FAT32 is reported as an
  // unsupported version.
  if (LoadLe<uint16_t>(bytes + 42) != 0) {
    throw ErrorInSuperblock(Here(), resizer_errors::kUnsupportedFileSystemVersion);
  }
  return boot;
}

uint32_t GetFatBootSectorCopy(const FatLayout& layout, const uint8_t* sector) {
  if (layout.kind != FileSystemKind::kFat32) return 0;
  const uint16_t copy = LoadLe<uint16_t>(sector + 50);
  const uint16_t info_sector = LoadLe<uint16_t>(sector + 48);
  // A copy outside the reserved sectors, or in place of the info sector, can't be one. Sector 0 is
  // the boot sector itself, so 0 can stand for none.
  return copy < layout.reserved_sectors && copy != info_sector ? copy : 0;
}

void MarkFatDirty(FileSystemKind kind, uint8_t* sector) {
  // Sets the lowest bit and keeps the others. The caller has to write the sector.
  sector[kind == FileSystemKind::kFat32 ? 65 : 37] |= 1;
}

}  // namespace resizer
