// Copies of an image's items, on their way into a new point in time.
//
// A partition comes with its disk, the group in front of it and its neighbours, so that the new
// point in time shows the disk as a whole. Each copied partition names the one that it is made
// from.
#pragma once

#include <cstdint>
#include <map>

#include "image_engine/image_list.h"

namespace resizer {

class PendingItems {
 public:
  // Answers the copy of the partition at `index`, which is made with all that comes along when it
  // is not there yet. Valid as long as this object.
  PartitionItem& Copy(const ImageList& items, uint32_t index);

  // Null when it was not copied.
  const PartitionItem* Find(uint32_t index) const;

  // Whether a copy was made of an item in [first, end).
  bool HasAnyOf(uint32_t first, uint32_t end) const;

  void AppendTo(ImageList& items) const;  // in the order of the originals

 private:
  void Add(const ImageList& items, uint32_t index);

  std::map<uint32_t, ImageItem> copies_;  // by the index of the original
};

// Closes the gaps that deleted items left, and lets partitions name their sources' new places.
void RemoveDeletedItems(ImageList& items);

}  // namespace resizer
