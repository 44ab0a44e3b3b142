// The records in which an image stores a point in time, and those of them that its end repeats.
#pragma once

#include "image_engine/image_list.h"
#include "image_engine/records/tagged_store.h"

namespace resizer {

// Those that an image's end has, too.
inline constexpr uint16_t kPointInTimeRecord = 96;  // its time; no other item has it
inline constexpr uint16_t kNameRecord = 97;
inline constexpr uint16_t kBiasRecord = 136;
inline constexpr uint16_t kIdentifierRecord = 160;
inline constexpr uint16_t kCumulativeDataSizeRecord = 32768;
inline constexpr uint16_t kDataSizeRecord = 32769;
inline constexpr uint16_t kLengthRecord = 32775;

// An image's first point in time has no record for its type.
void WritePointInTime(const PointInTime& point, bool is_first, StoreWriter& store);

// What older images leave out stays empty: identifier and length.
PointInTime ReadPointInTime(StoreReader& store, bool is_first);

void WritePointInTimeType(uint32_t type, StoreWriter& store);
uint32_t ReadPointInTimeType(StoreReader& store, uint32_t absent);

// One number for a bias and its sign.
uint32_t EncodeBias(int32_t bias);
int32_t DecodeBias(uint32_t stored);

// BOCU-1; an empty name is not stored.
void WriteName(std::u16string_view name, StoreWriter& store);

}  // namespace resizer
