// Metadata of a volume, byte by byte, with changes that are held back until they are whole.
//
// What was written is read back at once, but reaches the volume's cached blocks only with Apply().
// So an operation that fails on its way leaves the volume as it was.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <vector>

#include "fs_drivers/cached_volume.h"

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

  // All or, when it throws, nothing.
  void Apply();
  void Drop() { staged_.clear(); }

 private:
  CachedVolume& volume_;
  const uint32_t unit_sectors_;
  std::map<uint64_t, std::vector<uint8_t>> staged_;  // by number of the unit
};

}  // namespace hfsplus
