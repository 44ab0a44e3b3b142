// Metadata of a volume, byte by byte, with changes that are held back until they are whole.
//
// What was written is read back at once, but counts only with Apply(), so an operation that fails
// on its way changes nothing; and reaches the volume only with Store(), so that a volume with a
// journal is sound at any time.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs_drivers/cached_volume.h"
#include "fs_drivers/hfsplus/journal_log.h"

namespace hfsplus {

class StagedBlocks {
 public:
  // All access to the volume's cached blocks keeps to runs of `unit_sectors`, so that none overlap.
  StagedBlocks(CachedVolume& volume, uint32_t unit_sectors)
      : volume_(volume), unit_sectors_(unit_sectors) {}

  uint32_t UnitBytes() const { return unit_sectors_ * volume_.SectorSize(); }
  // The cached block that holds a byte of the volume.
  BlockRef GetUnit(uint64_t position);

  // Positions are bytes from the volume's start.
  void Read(uint64_t position, std::span<uint8_t> bytes);
  void Write(uint64_t position, std::span<const uint8_t> bytes);

  // Keeps what was written since the last call, or drops it.
  void Apply();
  void Drop() { staged_.clear(); }

  // What Store() has to write.
  const ChangedBlocks& changes() const { return changes_; }
  void Store();

 private:
  // The newest bytes of a unit, null when they are those of the volume.
  const std::vector<uint8_t>* FindNewest(uint64_t sector) const;

  CachedVolume& volume_;
  const uint32_t unit_sectors_;
  ChangedBlocks staged_;
  ChangedBlocks changes_;
};

}  // namespace hfsplus
