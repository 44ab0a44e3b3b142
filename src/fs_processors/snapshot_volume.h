// A volume frozen for a backup. It follows the backup: processors tell it how the partition is laid
// out and ask it what is left to do.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/bitmap.h"
#include "fs_formats/sector_device.h"

namespace Fdisk {

// What a volume needs to know to follow a file system's blocks.
struct BlockLayout {
  uint32_t first_sector = 0;  // of block 0
  uint32_t block_size = 1;    // sectors
  uint64_t block_count = 0;
  const Bitmap* used_blocks = nullptr;  // null: not known
};

// How an ext file system is divided into groups.
struct ExtGroups {
  uint32_t block_size = 0;  // bytes
  uint64_t block_count = 0;
  uint32_t first_data_block = 0;
  uint32_t blocks_per_group = 0;
  struct Group {
    uint64_t block_bitmap = 0;
    bool is_unused = false;  // the bitmap was never written: nothing is in use but the group's own
  };
  std::vector<Group> groups;
};

// Io also reads without a buffer: the sectors are announced, nothing is copied. As there, a failure
// is stored in `status` and nothing is thrown.
class SnapshotVolume : public SimpleDisk {
 public:
  virtual void PrepareLayout(Common::Error& status, uint32_t unit, uint64_t block_size) = 0;
  virtual void SetLayout(Common::Error& status, const BlockLayout& layout) = 0;

  // The sector that the volume delivers next, and the volume it belongs to; a null `volume` when
  // nothing is left.
  virtual void GetOrigin(Common::Error& status, SimpleDisk*& volume, uint64_t& sector) = 0;

  // Finds out which blocks of an ext file system were in use when the volume was frozen. `used` has
  // a bit for each.
  virtual void OptimizeExtSnapshot(Common::Error& status, const ExtGroups& groups,
                                   Bitmap& used) = 0;

  // File references whose files need no digest.
  virtual void TakeChangedBlocks(Common::Error& status, std::vector<uint64_t>& references) = 0;
};

}  // namespace Fdisk
