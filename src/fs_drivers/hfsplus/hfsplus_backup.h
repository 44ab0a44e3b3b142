// A file or a folder as backup records: attributes, content, POSIX attributes, times, and
// everything else as named data.
#pragma once

#include <cstdint>
#include <memory>

#include "fs_drivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

// `entry` is no hard link. `flags` are those of BackupRequest. The driver outlives the result.
std::unique_ptr<FileSystemDriver::BackupObject> CreateBackup(HFSPlusDriver& driver,
                                                             const CatalogEntry& entry,
                                                             uint32_t flags);

}  // namespace hfsplus
