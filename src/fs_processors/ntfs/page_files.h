// Files that need not be carried, because the system makes them anew.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_processors/ntfs/ntfs_volume.h"

namespace resizer {

// File references of the paging, swap and hibernation files in the volume's root, sorted by record.
std::vector<uint64_t> FindPageFiles(NtfsVolume& volume);

}  // namespace resizer
