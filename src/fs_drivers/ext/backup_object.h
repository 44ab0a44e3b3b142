// An object of a volume as the records of a backup: attributes, owner and permissions, extended
// attributes, content, times, flags.
#pragma once

#include <memory>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ext/inode.h"

namespace extfs {

class ExtfsFile;

// `flags` are those of BackupRequest. `file` is a regular file's, else null.
std::unique_ptr<FileSystemDriver::BackupObject> CreateBackup(
    const InodeRef& inode, uint32_t flags, std::shared_ptr<ExtfsFile> file = nullptr);

}  // namespace extfs
