/*
 * Writes a point in time as numbered records and reads it back, with helpers for type, bias and
 * name that can also be used on their own. Fields that need no conversion go through
 * VisitPointInTime in both directions. Whether the point is first in its image is not stored but
 * passed in, and must be the same for writing and reading, as it decides what a missing type
 * means. When reading, the name comes last, because it may carry sizes that fill gaps.
 */
#include "image_engine/records/point_in_time_records.h"

#include <algorithm>
#include <string>

#include "image_engine/records/record_fields.h"
#include "kernel/text/bocu1.h"

namespace resizer {

namespace {

// No real bias encodes to this: 0 gives 0 and -1 gives 3.
constexpr uint32_t kNoBias = 1;  // as it is stored: a zero with a sign

struct TypeRecord {
  uint32_t type;
  uint16_t id;
};
// A type without a row is written as nothing and reads back as the caller's `absent`.
constexpr TypeRecord kTypeRecords[] = {{0, 145}, {1, 146}, {4, 32780}, {3, 158}};  // 2 has none

template <typename Fields, typename Point>
void VisitPointInTime(Fields& fields, Point& point) {
  fields.Bytes(kIdentifierRecord, point.identifier);
  fields.Bytes(32777, point.second_identifier);
  fields.Number(kLengthRecord, point.length);
  fields.Number(kDataSizeRecord, point.data_size);
  fields.Number(kCumulativeDataSizeRecord, point.cumulative_data_size);
  fields.Number(214, point.metadata.offset);
  fields.Number(215, point.metadata.length);
}

// Some images keep the sizes behind the name, as a store of their own.
void ReadName(PointInTime& point, StoreReader& store) {
  const auto data = store.Find(kNameRecord);
  if (!data) return;
  // The name ends at the first zero byte. Without one, the whole record is the name and no inner
  // store follows.
  const auto end = std::ranges::find(*data, uint8_t{0});
  point.name = DecodeBocu1(
      {reinterpret_cast<const char*>(data->data()), static_cast<size_t>(end - data->begin())});
  if (end == data->end()) return;
  StoreReader inner({end + 1, data->end()});
  // A size in the outer store wins. The inner one may then stay unread, which CheckAllRead allows
  // for numbers from 0x8000 on.
  if (!store.Find(kDataSizeRecord)) {
    point.data_size = inner.ReadNumber<uint64_t>(kDataSizeRecord).value_or(0);
  }
  if (!store.Find(kCumulativeDataSizeRecord)) {
    point.cumulative_data_size = inner.ReadNumber<uint64_t>(kCumulativeDataSizeRecord).value_or(0);
  }
  inner.CheckAllRead();
}

}  // namespace

void WritePointInTime(const PointInTime& point, bool is_first, StoreWriter& store) {
  // Forced, since this record marks the item as a point in time, even when the time is 0.
  store.AddNumberForced(kPointInTimeRecord, point.time);
  store.AddNumber(kBiasRecord, EncodeBias(point.bias));
  WriteName(point.name, store);
  if (!is_first) WritePointInTimeType(point.type, store);
  store.AddNumberForced(211, point.start_offset);
  // The flag means "not compressed", so the reader negates it.
  if (!point.metadata_compressed) store.AddFlag(99);
  RecordWriter fields(store);
  VisitPointInTime(fields, point);
}

PointInTime ReadPointInTime(StoreReader& store, bool is_first) {
  PointInTime point;
  point.time = store.ReadNumber<uint32_t>(kPointInTimeRecord).value_or(0);
  point.bias = DecodeBias(store.ReadNumber<uint32_t>(kBiasRecord).value_or(0));
  point.type = ReadPointInTimeType(store, is_first ? PointInTime::kFirst : PointInTime::kLater);
  point.start_offset = store.ReadNumber<uint64_t>(211).value_or(0);
  point.metadata_compressed = !store.ReadFlag(99);
  RecordReader fields(store);
  VisitPointInTime(fields, point);
  // Must follow VisitPointInTime, which would set sizes taken from the name back to 0.
  ReadName(point, store);
  return point;
}

void WritePointInTimeType(uint32_t type, StoreWriter& store) {
  const auto* record = std::ranges::find(kTypeRecords, type, &TypeRecord::type);
  if (record != std::end(kTypeRecords)) store.AddFlag(record->id);
}

uint32_t ReadPointInTimeType(StoreReader& store, uint32_t absent) {
  for (const TypeRecord& record : kTypeRecords) {
    // If several type flags are present, the first in the table decides.
    if (store.ReadFlag(record.id)) return record.type;
  }
  return absent;
}

uint32_t EncodeBias(int32_t bias) {
  if (bias == PointInTime::kNoBias) return kNoBias;
  const auto value = static_cast<uint32_t>(bias);
  // The lowest bit is the sign: 60 becomes 120 and -60 becomes 121. Negating as unsigned avoids
  // signed overflow.
  return bias >= 0 ? 2 * value : 2 * (0 - value) + 1;
}

int32_t DecodeBias(uint32_t stored) {
  // Must be tested first, as the arithmetic below would turn 1 into a bias of 0.
  if (stored == kNoBias) return PointInTime::kNoBias;
  const auto value = static_cast<int32_t>(stored / 2);
  return stored % 2 == 0 ? value : -value;
}

void WriteName(std::u16string_view name, StoreWriter& store) {
  const std::string bytes = EncodeBocu1(name);
  store.Add(kNameRecord, {reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size()});
}

}  // namespace resizer
