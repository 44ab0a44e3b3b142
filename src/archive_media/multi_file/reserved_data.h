// The side file of an archive that is being changed: bytes that belong behind the archive's data
// once the change is final, and the volumes that the archive had before.
//
// It lies beside the volumes until a flush makes the change final, or until the archive is next
// opened for writing and takes the bytes up.
#pragma once

#include <memory>

#include "archive_media/multi_file/volume_place.h"

namespace backupmedia {

struct ReservedData {
  VolumeFile file;                   // its header's data offset is that of the bytes
  uint32_t size = 0;                 // of the bytes
  std::vector<VolumeEntry> volumes;  // that were final when it was written
};

// Null when there is no such file for the archive, or only a damaged one. Throws what keeps a file
// from being read.
std::unique_ptr<ReservedData> LoadReservedData(VolumePlace& place, uint64_t archive_id);

// Puts the file beside the volumes, in place of an older one.
void WriteReservedData(VolumePlace& place, uint64_t archive_id, std::span<const uint8_t> data,
                       std::span<const VolumeEntry> volumes);

// Deletes what WriteReservedData wrote.
void DeleteReservedData(VolumePlace& place, uint64_t archive_id);

}  // namespace backupmedia
