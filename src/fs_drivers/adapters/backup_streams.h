// Moves files and directories between a driver and the records of a backup. The caller holds the
// driver's object lock once; while the data waits for the other side, the lock is free.
#pragma once

#include <memory>
#include <string_view>

#include "fs_drivers/driver_objects.h"

// Backs up the entry of `folder` that `child` stands on; without one, the folder itself.
void BackupToStream(const std::shared_ptr<FileSystemDriver>& driver,
                    std::shared_ptr<FileSystemDriver::DirectoryObject> folder,
                    std::unique_ptr<FileSystemDriver::IteratorObject> child,
                    const BackupRequest& request);

// Makes a file or directory `name` in `folder`. After a failure, what was made of it stays.
void RestoreFromStream(const std::shared_ptr<FileSystemDriver>& driver,
                       std::shared_ptr<FileSystemDriver::DirectoryObject> folder,
                       std::u16string_view name, const RestoreRequest& request);
