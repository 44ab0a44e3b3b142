// Prepares an archive's partitions, in the way that the archive asks for.
#pragma once

#include "mount/mount_context.h"

namespace Kernel::Zar::Mount {

// Throws Common::Error.
void RunMountPreparation(MountContext& context);

// A container: each partition is repaired on a disk whose writes land in a side file.
void BuildMountFiles(const MountContext& context);

// An archive of volumes: each partition gets a writable copy in a new point in time, and
// the items' values become the indices of these copies.
void MapItemIdsToPartitionIndices(MountContext& context);

}  // namespace Kernel::Zar::Mount
