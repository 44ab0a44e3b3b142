// Knows which parts of a volume have changed since a backup.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "kernel/errors/error.h"

namespace Fdisk {

struct SectorRange {
  uint64_t first = 0;
  uint64_t count = 0;

  bool operator==(const SectorRange&) const = default;
};

class ChangeBlockTracker {
 public:
  virtual ~ChangeBlockTracker() = default;

  // The ranges within `range` that changed since the state that `property` names: what the backup
  // stored with the partition. Sectors count from the partition's start. When `status` is set,
  // nothing is known.
  virtual void GetChangedBlocks(Common::Error& status, const std::string& property,
                                const SectorRange& range, std::vector<SectorRange>& changed) = 0;
};

}  // namespace Fdisk
