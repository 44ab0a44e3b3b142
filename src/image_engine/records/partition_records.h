// The records in which an image stores a PartitionInfo (docs/formats/partition_record.md).
#pragma once

#include "fs_processors/partition_info.h"
#include "image_engine/records/tagged_store.h"

namespace resizer {

void WritePartitionInfo(const PartitionInfo& info, StoreWriter& store);
PartitionInfo ReadPartitionInfo(StoreReader& store);

}  // namespace resizer
