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

  // From now on the volume reads as if it had these blocks, whatever happens. False, and nothing
  // happens, when the journal has no room for them.
  [[nodiscard]] bool Write(const ChangedBlocks& blocks);

  // The most that it ever takes, with the lists of what it took.
  uint64_t Capacity() const;

  // The blocks are where they belong.
  void Clear();

 private:
  using Bytes = std::vector<uint8_t>;

  void AppendTransaction(ChangedBlocks::const_iterator first, ChangedBlocks::const_iterator last,
                         uint32_t sequence, Bytes& log) const;
  // Answers where the ring goes on.
  uint64_t WriteRing(uint64_t position, const Bytes& bytes);
  void StoreHeader(Bytes header);

  CachedVolume& volume_;
  const uint64_t first_sector_;
  Bytes header_;  // as it is on the volume
};

}  // namespace hfsplus
