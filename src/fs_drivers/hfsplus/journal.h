// The journal that another system has left on a volume.
//
// What it holds is seen in place of the older contents from the mount on, and written to where it
// belongs with the volume's first change. After that the journal is empty and stays so: this driver
// changes the volume in place.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs_drivers/cached_volume.h"
#include "fs_formats/hfsplus/volume_header.h"
#include "fs_processors/block_remap_disk.h"

namespace hfsplus {

struct HFSPlusJournal {
  std::vector<Extent> blocks;  // that it takes
  // Reads of the volume go through it until the first change; null when the journal is empty.
  std::unique_ptr<resizer::BlockRemapDisk> replay;
};

// `header` was checked and says that there is a journal. Throws "file corrupted" for a damaged one,
// "not supported" for one on another device. Writes nothing.
HFSPlusJournal ReadJournal(CachedVolume& volume, Fdisk::SimpleDisk& device, uint64_t first_sector,
                           const VolumeHeader& header);

}  // namespace hfsplus
