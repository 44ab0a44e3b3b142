/*
 * Gathers copies of older items by their original index until AppendTo puts them behind the list.
 * Copied partitions name their source by its index in the old list; RemoveDeletedItems, which has
 * to run after AppendTo, moves these references to the new places.
 */
#include "image_engine/mounter/pending_items.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace resizer {

namespace {

// The nearest item of a kind in front of `index`, within its point in time; 0 when there is none.
uint32_t FindInFront(const ImageList& items, uint32_t index, ImageItemKind wanted) {
  while (index-- > 0) {
    const ImageItemKind kind = items.GetItemKind(index);
    if (kind == wanted) return index;
    if (kind == ImageItemKind::kPointInTime || kind == ImageItemKind::kNone) break;
  }
  return 0;
}

}  // namespace

PartitionItem& PendingItems::Copy(const ImageList& items, uint32_t index) {
  const uint32_t disk = FindInFront(items, index, ImageItemKind::kDisk);
  const uint32_t group = FindInFront(items, index, ImageItemKind::kGroup);
  if (disk != 0) Add(items, disk);
  if (group != 0) Add(items, group);
  if (disk != 0 || group != 0) {
    // With a disk at 1, a group at 2 and partitions at 3 to 5, a copy of 4 brings along 1, 2, 3
    // and 5. With a group behind the disk, the neighbours are those that follow the group.
    uint32_t neighbour = std::max(disk, group) + 1;
    for (; items.Get<PartitionItem>(neighbour); ++neighbour) Add(items, neighbour);
  }
  Add(items, index);  // other items may stand between it and its disk
  return *copies_.at(index).As<PartitionItem>();
}

void PendingItems::Add(const ImageList& items, uint32_t index) {
  // An existing copy is left alone, since its ranges may already point to newly written data. Map
  // elements do not move, so references from Copy stay valid.
  const auto [copy, is_new] = copies_.try_emplace(index, *items.GetItem(index));
  auto* partition = copy->second.As<PartitionItem>();
  if (is_new && partition) partition->descriptor.source_item = index;
}

const PartitionItem* PendingItems::Find(uint32_t index) const {
  const auto copy = copies_.find(index);
  return copy == copies_.end() ? nullptr : copy->second.As<PartitionItem>();
}

bool PendingItems::HasAnyOf(uint32_t first, uint32_t end) const {
  // The first copy at or behind `first` decides: with copies of 3 and 4, [1, 3) finds 3, which is
  // outside, and answers false.
  const auto copy = copies_.lower_bound(first);
  return copy != copies_.end() && copy->first < end;
}

void PendingItems::AppendTo(ImageList& items) const {
  for (const auto& [index, copy] : copies_) items.AppendItem(copy);
}

void RemoveDeletedItems(ImageList& items) {
  ImageList kept;
  std::vector<uint32_t> places;  // by the old index; 0 for items that are gone
  for (ImageItem& item : items) {
    const bool is_deleted = item.kind() == ImageItemKind::kNone;
    // When 1 and 2 of five items are deleted, the places are 0, 0, 0, 1, 2, and a source of 4
    // becomes 2.
    places.push_back(is_deleted ? 0 : kept.count());
    if (!is_deleted) kept.AppendItem(std::move(item));
  }
  for (ImageItem& item : kept) {
    auto* partition = item.As<PartitionItem>();
    if (!partition) continue;
    uint32_t& source = partition->descriptor.source_item;
    // An index beyond the old list names no item and stays as it is.
    if (source < places.size()) source = places[source];
  }
  items = std::move(kept);
}

}  // namespace resizer
