// Repairs a partition of an image where it can be written: a mounted file system finds itself
// sound, whatever state the backup met it in.
#pragma once

#include "fs_formats/bitmap.h"
#include "fs_formats/sector_device.h"
#include "fs_processors/partition_info.h"
#include "image_engine/item_descriptors.h"

namespace resizer {

// FixupPartition, after which only `kept_files` are there.
void FixupKeptFiles(const PartitionInfo& info, const ResizeParameters& parameters,
                    const Bitmap& kept_files);

// Whether nobody here is to change the file system in `place`: it was stored without regard to one,
// or it is whole and no processor takes it. Whoever mounts it knows how to repair it.
bool StaysAsStored(const PartitionInfo& place, const PartitionDescriptor& descriptor,
                   const Bitmap& kept_files);

// `disk` holds the partition from its sector 0 on; the changes are committed. With bits in
// `kept_files` it loses all other files: the image has no data of them. Throws Common::Error.
void RepairPartition(const PartitionInfo& info, const PartitionDescriptor& descriptor,
                     const Bitmap& kept_files, Fdisk::SimpleDisk& disk);

}  // namespace resizer
