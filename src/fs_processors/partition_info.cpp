#include "fs_processors/partition_info.h"

#include "fs_processors/errors.h"

uint64_t GetFatDataStart(const PartitionInfo& info) {
  const uint64_t fats = uint64_t{info.fat.sectors_per_fat} * info.fat.fat_count;
  switch (info.kind) {
    case FileSystemKind::kFat16:
      return info.fat.reserved_sectors + fats + info.fat.root_directory_sectors;
    case FileSystemKind::kFat32:
      return info.fat.reserved_sectors + fats;
    default:
      return 0;
  }
}

namespace resizer {

void PartitionInfoFromSnapshotDrive(PartitionInfo& info, Fdisk::SimpleDisk* drive) {
  if (!drive) ThrowInternalError(Here(), "Internal error: snapshot drive not specified");
  info.drive = drive;
  info.start_sector = 0;
  info.sector_count = SectorCount(*drive);
}

}  // namespace resizer
