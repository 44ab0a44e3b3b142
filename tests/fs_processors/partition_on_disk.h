// A partition that fills a disk, as the processors' callers describe it.
#pragma once

#include "fs_processors/partition_info.h"
#include "fs_processors/processor_factory.h"
#include "tests/fixtures/recording_disk.h"

namespace resizer {

inline PartitionInfo Place(fixtures::RecordingDisk& disk) {
  PartitionInfo place;
  place.drive = &disk;
  place.sector_size = disk.GetSectorSize();
  place.sector_count = SectorCount(disk);
  place.probe_mask = ~0u;
  return place;
}

// As a backup finds it.
inline PartitionInfo Record(fixtures::RecordingDisk& disk) {
  return DetectProcessor(Place(disk))->GetInfo();
}

// What a mount asks of a fix-up.
inline ResizeParameters ForMount(FileSystemKind kind) {
  ResizeParameters parameters;
  parameters.kind = kind;
  parameters.keep_geometry = true;
  return parameters;
}

}  // namespace resizer
