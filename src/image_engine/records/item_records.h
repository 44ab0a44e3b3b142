// The store that describes one item of an image.
#pragma once

#include "image_engine/image_list.h"
#include "image_engine/records/tagged_store.h"

namespace resizer {

// The last item of a list may have it behind its own records, to fill up a cipher block.
inline constexpr uint16_t kPaddingRecord = 198;

// Of an item that is not deleted. `is_first`: in its list.
void WriteImageItem(const ImageItem& item, bool is_first, StoreWriter& store);

// Leaves alone what it does not know. Of a point in time, identifier and length may be missing.
ImageItem ReadImageItem(StoreReader& store, bool is_first);

}  // namespace resizer
