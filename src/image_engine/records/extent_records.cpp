/*
 * Stores a table of entries, each with its own number of extents, as columns. Every field becomes
 * one record that holds its values in little-endian order, split into planes. The extents of all
 * entries follow each other in their columns, and the column of counts tells where one entry ends.
 * The counts are read before the other columns because their sum gives the length of those for the
 * extents.
 */
#include "image_engine/records/extent_records.h"

#include "fs_processors/errors.h"
#include "image_engine/records/planes.h"

namespace resizer {

namespace {

// No record could hold the columns of a longer table.
constexpr uint32_t kMostExtents = 32767;

// The width of T goes into the planes, so ReadColumn has to be called with the same type for the
// same record.
template <typename T>
void WriteColumn(uint16_t id, const std::vector<T>& column, StoreWriter& store) {
  std::vector<uint8_t> bytes(column.size() * sizeof(T));
  for (size_t i = 0; i < column.size(); ++i) StoreLe(&bytes[i * sizeof(T)], column[i]);
  store.Add(id, ToPlanes(bytes, sizeof(T)));
}

template <typename T>
std::vector<T> ReadColumn(uint16_t id, size_t count, StoreReader& store) {
  std::vector<uint8_t> planes(count * sizeof(T));
  store.Read(id, planes);
  const std::vector<uint8_t> bytes = FromPlanes(planes, sizeof(T));
  std::vector<T> column(count);
  for (size_t i = 0; i < count; ++i) column[i] = LoadLe<T>(&bytes[i * sizeof(T)]);
  return column;
}

}  // namespace

void WriteExtentTable(const ExtentTable& table, StoreWriter& store) {
  std::vector<uint32_t> values_188, extent_counts, values_192;
  std::vector<uint64_t> values_190, values_191;
  // Two entries with 2 and 1 extents give the counts {2, 1} and three values in each of the
  // columns 190 to 192.
  for (const ExtentTable::Entry& entry : table.entries) {
    values_188.push_back(entry.value_188);
    extent_counts.push_back(static_cast<uint32_t>(entry.extents.size()));
    for (const ExtentTable::Extent& extent : entry.extents) {
      values_190.push_back(extent.value_190);
      values_191.push_back(extent.value_191);
      values_192.push_back(extent.value_192);
    }
  }
  store.AddNumber(186, table.value_186);
  store.AddNumber(187, static_cast<uint32_t>(table.entries.size()));
  WriteColumn(188, values_188, store);
  WriteColumn(189, extent_counts, store);
  WriteColumn(190, values_190, store);
  WriteColumn(191, values_191, store);
  WriteColumn(192, values_192, store);
}

ExtentTable ReadExtentTable(StoreReader& store) {
  ExtentTable table;
  table.value_186 = store.ReadNumber<uint32_t>(186).value_or(0);
  const uint32_t entry_count = store.ReadNumber<uint32_t>(187).value_or(0);
  // Both counts come from the image and are checked before they size a buffer.
  if (entry_count > kMostExtents) throw CorruptImage(Here());

  const auto extent_counts = ReadColumn<uint32_t>(189, entry_count, store);
  // The sum has 64 bits, so at most 32767 counts of 32 bits cannot wrap around and slip past the
  // check.
  uint64_t extent_count = 0;
  for (const uint32_t count : extent_counts) extent_count += count;
  if (extent_count > kMostExtents) throw CorruptImage(Here());

  const auto values_188 = ReadColumn<uint32_t>(188, entry_count, store);
  const auto values_190 = ReadColumn<uint64_t>(190, extent_count, store);
  const auto values_191 = ReadColumn<uint64_t>(191, extent_count, store);
  const auto values_192 = ReadColumn<uint32_t>(192, extent_count, store);
  size_t next = 0;
  for (uint32_t i = 0; i < entry_count; ++i) {
    ExtentTable::Entry& entry = table.entries.emplace_back();
    entry.value_188 = values_188[i];
    // The index next runs on across entries and is not reset, as the columns do not repeat per
    // entry.
    for (uint32_t k = 0; k < extent_counts[i]; ++k, ++next) {
      entry.extents.push_back({values_190[next], values_191[next], values_192[next]});
    }
  }
  return table;
}

}  // namespace resizer
