// Moves the fields of a description between a struct and its records.
//
// RecordReader and RecordWriter have the same operations, so that one function names each record
// once, for both ways:
//
//   template <typename Fields, typename Disk>
//   void Visit(Fields& fields, Disk& disk) {
//     fields.Number(2, disk.sector_size);
//     fields.Flag(152, disk.flag_152);
//   }
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "image_engine/records/tagged_store.h"

namespace resizer {

// A value of 1 and more, each with a flag of its own: entry i is the record of value i + 1.
struct Choice {
  std::span<const uint16_t> records;
  std::string_view unknown;  // the internal error for a value that has no record; empty: left out
};

// UTF-16 up to its first NUL. Zero bytes at its end may be missing.
std::u16string DecodeUtf16(std::span<const uint8_t> bytes);

class RecordReader {
 public:
  explicit RecordReader(StoreReader& store) : store_(store) {}

  template <std::unsigned_integral T>
  void Number(uint16_t id, T& field) {
    field = store_.ReadNumber<T>(id).value_or(0);
  }
  // Not stored when it is `usual`.
  template <std::unsigned_integral T>
  void NumberUnless(T usual, uint16_t id, T& field) {
    field = store_.ReadNumber<T>(id).value_or(usual);
  }
  void Flag(uint16_t id, bool& field) { field = store_.ReadFlag(id); }
  template <size_t N>
  void Bytes(uint16_t id, std::array<uint8_t, N>& field) {
    store_.Read(id, field);
  }

  // The first record that is there decides.
  void Value(const Choice& choice, uint32_t& field);

  // At most `longest` units. Texts end at their first NUL.
  void Text(uint16_t id, std::u16string& field, size_t longest);
  void NarrowText(uint16_t id, std::string& field, size_t longest);

 private:
  StoreReader& store_;
};

class RecordWriter {
 public:
  explicit RecordWriter(StoreWriter& store) : store_(store) {}

  template <std::unsigned_integral T>
  void Number(uint16_t id, T field) {
    store_.AddNumber(id, field);
  }
  template <std::unsigned_integral T>
  void NumberUnless(T usual, uint16_t id, T field) {
    if (field != usual) store_.AddNumberForced(id, field);
  }
  void Flag(uint16_t id, bool field) {
    if (field) store_.AddFlag(id);
  }
  template <size_t N>
  void Bytes(uint16_t id, const std::array<uint8_t, N>& field) {
    store_.Add(id, field);
  }

  void Value(const Choice& choice, uint32_t field);

  // Longer texts are cut.
  void Text(uint16_t id, std::u16string_view field, size_t longest) {
    if (!field.empty()) ForcedText(id, field, longest);
  }
  void ForcedText(uint16_t id, std::u16string_view field, size_t longest);
  void NarrowText(uint16_t id, std::string_view field, size_t longest);

 private:
  StoreWriter& store_;
};

}  // namespace resizer
