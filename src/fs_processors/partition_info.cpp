#include "fs_processors/partition_info.h"

#include "fs_processors/errors.h"

uint64_t GetFatDataStart(const PartitionInfo& info) {
  if (TraitsOf(info.kind).family != FileSystemFamily::kFat) return 0;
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
