/*
 * Brings a restored partition's file system in order and commits the disk. The partition's
 * description is first filled in from the disk itself, and both the decision whether to touch the
 * file system and the fix-up work on that copy.
 */
#include "image_engine/repair_partition.h"

#include "fs_processors/partition_operation.h"

namespace resizer {

void FixupKeptFiles(const PartitionInfo& info, const ResizeParameters& parameters,
                    const Bitmap& kept_files) {
  if (KeepsAll(kept_files)) return FixupPartition(info, parameters);
  FixupPartitionWithExclusions(info, parameters, kept_files);
}

bool StaysAsStored(const PartitionInfo& place, const PartitionDescriptor& descriptor,
                   const Bitmap& kept_files) {
  // Names of files that were left out have to go: where nobody can do that, the fix-up fails.
  return descriptor.sector_by_sector || (KeepsAll(kept_files) && !IsSupported(place));
}

void RepairPartition(const PartitionInfo& info, const PartitionDescriptor& descriptor,
                     const Bitmap& kept_files, Fdisk::SimpleDisk& disk) {
  PartitionInfo place = info;
  PartitionInfoFromSnapshotDrive(place, &disk);
  if (!StaysAsStored(place, descriptor, kept_files)) {
    ResizeParameters parameters;
    // The kind comes from the caller's `info`, not from the copy.
    parameters.kind = info.kind;
    parameters.fixed_layout = true;
    parameters.keep_geometry = true;
    FixupKeptFiles(place, parameters, kept_files);
  }
  // Commits even where the fix-up was left out; an exception from the fix-up passes this by.
  if (Common::Error status = CommitDisk(disk)) throw status;
}

}  // namespace resizer
