// Metadata of a volume, byte by byte, with changes that are held back until they are whole.
//
// What was written is read back at once, but counts only with Apply(), so an operation that fails
// on its way changes nothing; and reaches the volume only with Store(), so that a volume with a
// journal is sound at any time.
#pragma once

#include <algorithm>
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
  void Drop();

  // Where the first changed unit from `position` on begins; `end` when there is none before.
  uint64_t NextChange(uint64_t position, uint64_t end) const;

  // Writes to the volume at once, past all that is held back.
  void StoreNow(uint64_t position, std::span<const uint8_t> bytes);

  // When Store() writes a block, so that a volume that has neither a journal nor room for copies
  // holds every older record at any time. When a node is split, the new node comes first, then the
  // nodes that lead there, and last the old one without what it gave away. A moved file has its new
  // record before the old one goes. A file that grew has its contents first, then what tells where
  // it goes on, then its own record.
  enum Turn : uint32_t {
    kNone,
    kNew,      // nothing on the volume leads there yet; stays so
    kExtents,  // where files go on, before what tells of their lengths
    kHeader,   // of the volume
    kUsual,
    kLeading,  // tells of a new node what the old one does not yet
    kRoot,     // what tells where a tree begins
    kGiving,   // gave records to others; upper nodes first, by adding their distance from the root
    kGaining = kGiving + 64,  // holds the new record of a moved file
    kLosing,                  // holds the old record of a file that has a new one
    kUnused,
  };
  void SetTurn(uint64_t position, size_t size, uint32_t turn);

  // What Store() has to write.
  const ChangedBlocks& changes() const { return changes_; }
  void Store();

 private:
  // When a block is written.
  struct Order {
    uint32_t turn = kNone;
    uint64_t time = 0;  // of the last change, for those with the same turn

    void Add(uint32_t next_turn);
  };
  using Orders = std::map<uint64_t, Order>;  // by first sector

  // How long the unit is that begins there: the volume's last one may be shorter.
  uint64_t SectorsAt(uint64_t first) const {
    return std::min<uint64_t>(unit_sectors_, volume_.SectorCount() - first);
  }

  // The newest bytes of a unit, null when they are those of the volume.
  const std::vector<uint8_t>* FindNewest(uint64_t sector) const;

  CachedVolume& volume_;
  const uint32_t unit_sectors_;
  ChangedBlocks staged_;
  Orders staged_orders_;
  ChangedBlocks changes_;
  Orders orders_;
  uint64_t time_ = 0;
};

}  // namespace hfsplus
