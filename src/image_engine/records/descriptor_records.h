// The records in which an image stores its descriptors (docs/formats/image_list.md).
#pragma once

#include "image_engine/item_descriptors.h"
#include "image_engine/records/tagged_store.h"

namespace resizer {

void WriteDiskDescriptor(const DiskDescriptor& disk, StoreWriter& store);
// Throws UnsupportedImageVersion if the sector count is missing or 0, or if the sectors per track
// are 0.
DiskDescriptor ReadDiskDescriptor(StoreReader& store);

void WriteGroupDescriptor(const GroupDescriptor& group, StoreWriter& store);
// Members come back in ascending order and without duplicates.
GroupDescriptor ReadGroupDescriptor(StoreReader& store);

// Extents are written only for schemes that have them.
void WritePartitionDescriptor(const PartitionDescriptor& partition, StoreWriter& store);
PartitionDescriptor ReadPartitionDescriptor(StoreReader& store);

void WriteExtraFileDescriptor(const ExtraFileDescriptor& file, StoreWriter& store);
ExtraFileDescriptor ReadExtraFileDescriptor(StoreReader& store);

}  // namespace resizer
