/*
 * Builds and parses stores of numbered records. A record is its number in two bytes, low byte
 * first, then a length of one or two bytes, then the data. StoreWriter takes records in any order,
 * and Sort puts them in the ascending order that StoreReader demands and uses for its binary
 * search. The reader notes which records were looked up, so that CheckAllRead can tell at the end
 * whether something was not understood.
 */
#include "image_engine/records/tagged_store.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

namespace {

constexpr size_t kLongestShortForm = 0x7f;  // longer lengths take two bytes, big-endian
constexpr size_t kLongestRecord = 0x7fff;
constexpr uint16_t kFirstOptionalRecord = 0x8000;

}  // namespace

void StoreWriter::Add(uint16_t id, std::span<const uint8_t> data) {
  if (std::ranges::any_of(data, [](uint8_t byte) { return byte != 0; })) AddForced(id, data);
}

// Trims first, so the limit below applies to what is left. Data of zeros only becomes a flag.
void StoreWriter::AddForced(uint16_t id, std::span<const uint8_t> data) {
  while (!data.empty() && data.back() == 0) data = data.first(data.size() - 1);
  if (data.size() > kLongestRecord) {
    ThrowInternalError(Here(), "Internal error: record is greater than 32K");
  }
  const size_t start = bytes_.size();
  bytes_.push_back(static_cast<uint8_t>(id));
  bytes_.push_back(static_cast<uint8_t>(id >> 8));
  if (data.size() > kLongestShortForm) {
    // The top bit marks the long form: length 300 (0x12c) is written as 81 2c.
    bytes_.push_back(static_cast<uint8_t>(data.size() >> 8 | 0x80));
  }
  bytes_.push_back(static_cast<uint8_t>(data.size()));
  bytes_.insert(bytes_.end(), data.begin(), data.end());
  // Keeps an offset rather than a pointer, since bytes_ may move as it grows.
  records_.push_back({id, start, bytes_.size() - start});
}

std::vector<uint8_t> StoreWriter::Sort() const {
  std::vector<Record> sorted = records_;
  std::ranges::sort(sorted, {}, &Record::id);
  // Sorting has put equal numbers side by side. They must not get out, as the reader accepts only
  // strictly ascending numbers.
  if (std::ranges::adjacent_find(sorted, {}, &Record::id) != sorted.end()) {
    ThrowInternalError(Here(), "Internal error: two records with the same id");
  }
  std::vector<uint8_t> store;
  store.reserve(bytes_.size());
  for (const Record& record : sorted) {
    const auto start = bytes_.begin() + record.offset;
    store.insert(store.end(), start, start + record.size);
  }
  return store;
}

StoreReader::StoreReader(std::span<const uint8_t> store) {
  ByteReader bytes(store);
  // Reads a record before asking what remains, so an empty store is corrupt.
  do {
    const auto id = bytes.Read<uint16_t>();
    size_t size = bytes.Read<uint8_t>();
    if (size > kLongestShortForm) size = (size & 0x7f) << 8 | bytes.Read<uint8_t>();
    const std::span<const uint8_t> data = bytes.ReadBytes(size);
    if (!bytes.ok() || (!records_.empty() && id <= records_.back().id)) throw CorruptImage(Here());
    // Optional records start out as read, so CheckAllRead passes over them. The data still points
    // into the caller's store.
    records_.push_back({id, id >= kFirstOptionalRecord, data});
  } while (bytes.remaining() > 0);
}

std::optional<std::span<const uint8_t>> StoreReader::Find(uint16_t id) {
  const auto record = std::ranges::lower_bound(records_, id, {}, &Record::id);
  if (record == records_.end() || record->id != id) return std::nullopt;
  record->read = true;
  return record->data;
}

bool StoreReader::Read(uint16_t id, std::span<uint8_t> field) {
  std::ranges::fill(field, uint8_t{0});
  const auto data = Find(id);
  if (!data) return false;
  // For a flag the field is empty, so a flag that carries data ends here.
  if (data->size() > field.size()) throw UnsupportedImageVersion(Here());
  std::ranges::copy(*data, field.begin());
  return true;
}

std::vector<uint8_t> StoreReader::Without(uint16_t id) const {
  StoreWriter rest;
  for (const Record& record : records_) {
    // Forced, or flags would vanish from the copy.
    if (record.id != id) rest.AddForced(record.id, record.data);
  }
  return rest.Sort();
}

void StoreReader::CheckAllRead() const {
  if (!std::ranges::all_of(records_, &Record::read)) throw UnsupportedImageVersion(Here());
}

}  // namespace resizer
