// What this driver puts into a volume's journal: changes of metadata, before they go where they
// belong. When the device fails on the way, the next mount finishes them.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "fs_drivers/cached_volume.h"

namespace hfsplus {

// Blocks of metadata by their first sector.
using ChangedBlocks = std::map<uint64_t, std::vector<uint8_t>>;

class JournalLog {
 public:
  // `header` is the whole first sector of a journal without transactions, at `first_sector`.
  JournalLog(CachedVolume& volume, uint64_t first_sector, std::vector<uint8_t> header);

  // Into the empty journal. False, and nothing happens, when it has no room for them. Others may
  // replay them from now on, so that Announce() has to follow before anything else is written.
  [[nodiscard]] bool Write(const ChangedBlocks& blocks);

  // From now on the volume reads as if it had the blocks that were written, whatever happens.
  void Announce();

  // The most that it ever takes, with the lists of what it took.
  uint64_t Capacity() const;

  // The blocks are where they belong. This and Announce() can be repeated when they failed.
  void Clear();

 private:
  using Bytes = std::vector<uint8_t>;

  void AppendTransaction(ChangedBlocks::const_iterator first, ChangedBlocks::const_iterator last,
                         uint32_t sequence, Bytes& log) const;
  // Answers where the ring goes on.
  uint64_t WriteRing(uint64_t position, const Bytes& bytes);
  void StoreHeader();

  CachedVolume& volume_;
  const uint64_t first_sector_;
  Bytes header_;  // as it is on the volume, or is to be
};

}  // namespace hfsplus
