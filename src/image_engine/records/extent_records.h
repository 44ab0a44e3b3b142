// The records in which an image stores where a volume lies on its disks.
#pragma once

#include "image_engine/item_descriptors.h"
#include "image_engine/records/tagged_store.h"

namespace resizer {

void WriteExtentTable(const ExtentTable& table, StoreWriter& store);
ExtentTable ReadExtentTable(StoreReader& store);

}  // namespace resizer
