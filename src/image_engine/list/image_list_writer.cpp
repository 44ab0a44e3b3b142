/*
 * Turns the items into stores, pads the last one and writes them as one segment, followed by the
 * image's end, which tells where the list lies. Item sizes are checked before the segment is
 * opened, and the padding depends on where the segment starts, so OpenSegment has to come between
 * DescribeItems and PadLastStore.
 */
#include "image_engine/list/image_list_writer.h"

#include <vector>

#include "fs_processors/errors.h"
#include "image_engine/list/image_end.h"
#include "image_engine/records/item_records.h"

namespace resizer {

namespace {

constexpr size_t kRecordHeader = 3;  // with less than 128 bytes of data
constexpr size_t kLengthField = 2;

// What the length field can tell, less the padding of the last item.
constexpr size_t kLargestStore = 0xffff - kLengthField - kRecordHeader - 127;

std::vector<StoreWriter> DescribeItems(const ImageList& items) {
  std::vector<StoreWriter> stores(items.count());
  for (uint32_t i = 0; i < items.count(); ++i) {
    WriteImageItem(*items.GetItem(i), i == 0, stores[i]);
    // The limit is 65535 - 2 - 3 - 127 = 65403 bytes. Serialise narrows the length to 16 bits,
    // which would cut off a larger one.
    if (stores[i].size() > kLargestStore) {
      ThrowInternalError(Here(), "Internal error: image item is too large for the list");
    }
  }
  return stores;
}

// Lets the list end at a multiple of `alignment`, so that the output has nothing to add.
void PadLastStore(std::vector<StoreWriter>& stores, uint64_t start, uint32_t alignment) {
  if (stores.empty()) return;
  uint64_t end = start;
  for (const StoreWriter& store : stores) end += kLengthField + store.size();
  if (end % alignment == 0) return;
  // The padding record's own header counts too. With an alignment of 16 and an end at 100, 103 %
  // 16 is 7, so 3 bytes of header and 9 of data lead to 112. From 109 the header alone is enough,
  // and the modulo below turns 16 into 0.
  const uint64_t missing = alignment - (end + kRecordHeader) % alignment;
  stores.back().AddForced(kPaddingRecord, std::vector<uint8_t>(missing % alignment, 0xff));
}

std::vector<uint8_t> Serialise(const std::vector<StoreWriter>& stores) {
  std::vector<uint8_t> list;
  for (const StoreWriter& writer : stores) {
    const std::vector<uint8_t> store = writer.Sort();
    uint8_t length[kLengthField];
    // The length includes its own field: a store of 10 bytes is announced as 12.
    StoreLe(length, static_cast<uint16_t>(kLengthField + store.size()));
    list.insert(list.end(), std::begin(length), std::end(length));
    list.insert(list.end(), store.begin(), store.end());
  }
  return list;
}

}  // namespace

void WriteImageList(ImageFileWriter& writer, const ImageStreamInfo& info) {
  std::vector<StoreWriter> stores = DescribeItems(info.items);
  writer.OpenSegment();
  const uint64_t start = writer.position();
  PadLastStore(stores, start, writer.alignment());
  const std::vector<uint8_t> list = Serialise(stores);
  writer.Write(list, DataClass::kMetadata);
  if (writer.CloseSegment() != 0) {
    ThrowInternalError(Here(), "Internal error: padding miscalculated");
  }
  writer.WriteRaw(MakeImageEnd(info, {start, list.size()}));
  writer.Finish();
}

uint64_t WriteProtectionEnd(ImageFileWriter& writer, const ImageStreamInfo& info) {
  if (info.protection_info.empty()) return 0;
  writer.OpenRaw();
  writer.WriteRaw(MakeProtectionEnd(info.protection_info));
  return writer.position();
}

}  // namespace resizer
