// Finds the driver for a volume.
#pragma once

#include <memory>

#include "fs_drivers/file_system_driver.h"

// The root folder of the file system that a device holds, or null when no driver accepts it. The
// folder, and whatever is opened through it, keeps the driver alive; `device` outlives them all.
// Throws when memory runs out, for then no driver can tell.
std::unique_ptr<rio_dir> TryMountFileSystem(Fdisk::SimpleDisk& device, uint64_t first_sector,
                                            uint64_t sector_count);

// The same, as the driver itself. `volume.boot_sector` may be empty; it is read then.
std::shared_ptr<FileSystemDriver> OpenFileSystemDriver(DriverVolume volume);
