/*
 * Counts files by their Unix type, finds where the data area of a FAT partition begins, and points
 * a record at a whole drive.
 */
#include "fs_processors/partition_info.h"

#include "fs_processors/errors.h"

void FileCounts::CountFile(uint16_t mode, uint64_t size, uint32_t links) {
  switch (mode & 0xf000) {
    case 0x8000:
      ++file_count;
      total_file_bytes += size;
      // The first name is no extra link, so 3 links add 2. A count of 0 adds nothing, where 0 - 1
      // would wrap around.
      extra_hard_links += links > 0 ? links - 1 : 0;
      break;
    case 0x4000:
      ++directory_count;
      break;
    case 0xa000:
      ++symbolic_links;
      break;
    case 0xc000:
      ++sockets;
      break;
    case 0x6000:
      ++block_devices;
      break;
    case 0x2000:
      ++character_devices;
      break;
    case 0x1000:
      ++fifos;
      break;
  }
}

uint64_t GetFatDataStart(const PartitionInfo& info) {
  if (TraitsOf(info.kind).family != FileSystemFamily::kFat) return 0;
  // FAT32 keeps its root directory in clusters, so the field counts for FAT16 alone: 1 reserved
  // sector, 2 FATs of 200 and 32 root sectors give 433.
  const uint64_t root = info.kind == FileSystemKind::kFat16 ? info.fat.root_directory_sectors : 0;
  return info.fat.reserved_sectors + uint64_t{info.fat.sectors_per_fat} * info.fat.fat_count + root;
}

namespace resizer {

void PartitionInfoFromSnapshotDrive(PartitionInfo& info, Fdisk::SimpleDisk* drive) {
  if (!drive) ThrowInternalError(Here(), "Internal error: snapshot drive not specified");
  info.drive = drive;
  info.start_sector = 0;
  info.sector_count = SectorCount(*drive);
}

}  // namespace resizer
