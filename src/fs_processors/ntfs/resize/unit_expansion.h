// Expands the compressed parts of files in a copy.
#pragma once

#include "fs_processors/fs_processor.h"
#include "fs_processors/ntfs/resize/cluster_demand.h"

namespace resizer {

// Once the compressed data is where `map` puts it.
void ExpandUnits(const ClusterDemand& demand, const ClusterMap& map, FSProcessor& target);

}  // namespace resizer
