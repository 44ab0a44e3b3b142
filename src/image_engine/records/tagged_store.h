// Numbered records: the form in which an image keeps everything it says about itself
// (docs/formats/image_list.md).
//
// Values are stored without their trailing zero bytes, and a value of zero is not stored at all. A
// record without data is a flag: that it is there is what it says.
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "kernel/bytes.h"

namespace resizer {

class StoreWriter {
 public:
  // Leaves out what is all zero.
  void Add(uint16_t id, std::span<const uint8_t> data);
  // Adds a record in any case.
  void AddForced(uint16_t id, std::span<const uint8_t> data);

  template <std::unsigned_integral T>
  void AddNumber(uint16_t id, T value) {
    uint8_t bytes[sizeof(T)];
    StoreLe(bytes, value);
    Add(id, bytes);
  }
  template <std::unsigned_integral T>
  void AddNumberForced(uint16_t id, T value) {
    uint8_t bytes[sizeof(T)];
    StoreLe(bytes, value);
    AddForced(id, bytes);
  }
  void AddFlag(uint16_t id) { AddForced(id, {}); }

  // Bytes of the finished store.
  size_t size() const { return bytes_.size(); }

  // The finished store: all records, ordered by number. The writer keeps them.
  std::vector<uint8_t> Sort() const;

 private:
  struct Record {
    uint16_t id;
    size_t offset;
    size_t size;
  };

  std::vector<uint8_t> bytes_;  // the records as they were added
  std::vector<Record> records_;
};

// Finds records in a store, which outlives the reader. Whoever has read all records that it knows
// asks CheckAllRead whether that was all.
class StoreReader {
 public:
  // Throws CorruptImage for anything that is no store.
  explicit StoreReader(std::span<const uint8_t> store);

  // Each of these counts the record as read.
  std::optional<std::span<const uint8_t>> Find(uint16_t id);

  // Fills the field, with zeros behind the record's data; false, and all zeros, when there is no
  // such record. Data that does not fit is UnsupportedImageVersion.
  bool Read(uint16_t id, std::span<uint8_t> field);

  template <std::unsigned_integral T>
  std::optional<T> ReadNumber(uint16_t id) {
    uint8_t bytes[sizeof(T)];
    if (!Read(id, bytes)) return std::nullopt;
    return LoadLe<T>(bytes);
  }
  bool ReadFlag(uint16_t id) { return Read(id, {}); }

  // The same store without this record.
  std::vector<uint8_t> Without(uint16_t id) const;

  // Throws UnsupportedImageVersion when a record below 0x8000 was never read: somebody newer wrote
  // something that must not be ignored.
  void CheckAllRead() const;

 private:
  struct Record {
    uint16_t id;
    bool read;
    std::span<const uint8_t> data;
  };

  std::vector<Record> records_;  // ascending
};

}  // namespace resizer
