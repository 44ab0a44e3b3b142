// The journal that a volume was left with.
//
// What it holds is seen in place of the older contents from the mount on, and written to where it
// belongs with the volume's first change. After that the journal is empty, and ready for changes of
// this driver.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs_drivers/cached_volume.h"
#include "fs_drivers/hfsplus/journal_log.h"
#include "fs_formats/hfsplus/volume_header.h"
#include "fs_processors/block_remap_disk.h"

namespace hfsplus {

struct HFSPlusJournal {
  std::vector<Extent> blocks;  // that it takes
  // Reads of the volume go through it until the first change; null when the journal is empty.
  std::unique_ptr<resizer::BlockRemapDisk> replay;
  // For use after the first change.
  std::unique_ptr<JournalLog> log;
};

// `header` was checked and says that there is a journal. Throws "file corrupted" for a damaged one,
// "not supported" for one on another device. Writes nothing.
HFSPlusJournal ReadJournal(CachedVolume& volume, Fdisk::SimpleDisk& device, uint64_t first_sector,
                           const VolumeHeader& header);

}  // namespace hfsplus
