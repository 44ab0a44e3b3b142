/*
 * Writes one item of the image list as records and reads it back. Marker records tell the kind,
 * and the descriptor's own functions do the rest. Disks, extra files and partitions also have
 * ranges, stored as pairs of offset and length. Reading looks for the markers in a fixed order,
 * and what has none of them is taken for a partition.
 */
#include "image_engine/records/item_records.h"

#include <utility>

#include "fs_processors/errors.h"
#include "image_engine/records/descriptor_records.h"
#include "image_engine/records/partition_records.h"
#include "image_engine/records/point_in_time_records.h"

namespace resizer {

namespace {

// What tells the items apart. A partition has none of these.
constexpr uint16_t kGroupRecord = 105;
constexpr uint16_t kDiskRecord = 72;
constexpr uint16_t kExtraFileRecord = 233;

struct RangeRecords {
  uint16_t offset;
  uint16_t length;
};
// Disks and extra files keep their only range under these records, and a partition its first one.
// They do not clash, as each item is written on its own.
constexpr RangeRecords kChunkIndexRecords{0, 1};

// In the order of PartitionItem::Range.
constexpr RangeRecords kPartitionRecords[PartitionItem::kRangeCount] = {
    kChunkIndexRecords, {93, 94},       {204, 205},     {147, 148},
    {32771, 32772},     {32778, 32779}, {32783, 32784}, {32781, 32782}};

void WriteRange(ImageRange range, RangeRecords records, StoreWriter& store) {
  store.AddNumber(records.offset, range.offset);
  store.AddNumber(records.length, range.length);
}

ImageRange ReadRange(RangeRecords records, StoreReader& store) {
  ImageRange range;
  // A missing record reads as 0, so a range that the image does not have comes back with length 0,
  // which callers test for.
  range.offset = store.ReadNumber<uint64_t>(records.offset).value_or(0);
  range.length = store.ReadNumber<uint64_t>(records.length).value_or(0);
  return range;
}

void WritePartition(const PartitionItem& partition, StoreWriter& store) {
  WritePartitionInfo(partition.info, store);
  WritePartitionDescriptor(partition.descriptor, store);
  for (size_t i = 0; i < partition.ranges.size(); ++i) {
    WriteRange(partition.ranges[i], kPartitionRecords[i], store);
  }
}

PartitionItem ReadPartition(StoreReader& store) {
  // A braced list is evaluated from left to right, so the info is read before the descriptor.
  PartitionItem partition{ReadPartitionInfo(store), ReadPartitionDescriptor(store), {}};
  for (size_t i = 0; i < partition.ranges.size(); ++i) {
    partition.ranges[i] = ReadRange(kPartitionRecords[i], store);
  }
  // Kept files imply that others were left out, so the flag is set even if its own record did not
  // say so.
  if (partition.ranges[PartitionItem::kKeptFiles].length != 0) {
    partition.descriptor.files_left_out = true;
  }
  return partition;
}

}  // namespace

void WriteImageItem(const ImageItem& item, bool is_first, StoreWriter& store) {
  if (const auto* point = item.As<PointInTime>()) {
    WritePointInTime(*point, is_first, store);
  } else if (const auto* group = item.As<GroupDescriptor>()) {
    store.AddFlag(kGroupRecord);
    WriteGroupDescriptor(*group, store);
  } else if (const auto* disk = item.As<DiskItem>()) {
    store.AddFlag(kDiskRecord);
    WriteDiskDescriptor(disk->descriptor, store);
    WriteRange(disk->chunk_index, kChunkIndexRecords, store);
  } else if (const auto* file = item.As<ExtraFileItem>()) {
    store.AddFlag(kExtraFileRecord);
    WriteExtraFileDescriptor(file->descriptor, store);
    WriteRange(file->chunk_index, kChunkIndexRecords, store);
  } else if (const auto* partition = item.As<PartitionItem>()) {
    WritePartition(*partition, store);
  } else {
    // An item of none of these kinds has no form in the image, and writing it would yield
    // something that reads back as a partition.
    ThrowInternalError(Here(), "Internal error: deleted item in image list");
  }
}

ImageItem ReadImageItem(StoreReader& store, bool is_first) {
  if (store.Find(kPointInTimeRecord)) return ImageItem(ReadPointInTime(store, is_first));
  // This is tested before the disk record because a group may carry record 72, too, and would
  // otherwise be read as a disk.
  if (store.ReadFlag(kGroupRecord)) return ImageItem(ReadGroupDescriptor(store));
  if (store.ReadFlag(kDiskRecord)) {
    DiskDescriptor descriptor = ReadDiskDescriptor(store);
    return ImageItem(DiskItem{std::move(descriptor), ReadRange(kChunkIndexRecords, store)});
  }
  if (store.ReadFlag(kExtraFileRecord)) {
    ExtraFileDescriptor descriptor = ReadExtraFileDescriptor(store);
    return ImageItem(ExtraFileItem{std::move(descriptor), ReadRange(kChunkIndexRecords, store)});
  }
  return ImageItem(ReadPartition(store));
}

}  // namespace resizer
