// Little-endian numbers in bytes that come from outside or go there.
//
// Everything read from an archive, a disk or a data file goes through these functions, never
// through a struct laid over a buffer.
#pragma once

#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>
#include <vector>

static_assert(std::endian::native == std::endian::little,
              "numbers are stored as the machine has them");
static_assert(sizeof(size_t) == sizeof(uint64_t),
              "places and lengths of 64 bits, as archives and disks have them, are used as sizes");

// For places whose bounds are known: `bytes` must hold sizeof(T) bytes.
template <std::integral T>
T LoadLe(const uint8_t* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof(T));
  return value;
}

template <std::integral T>
void StoreLe(uint8_t* bytes, T value) {
  std::memcpy(bytes, &value, sizeof(T));
}

// Each puts its value at the end of a record: a number, bytes, or text in UTF-16.
template <std::integral T>
void Append(std::vector<uint8_t>& record, T value) {
  record.resize(record.size() + sizeof(T));
  StoreLe(&record[record.size() - sizeof(T)], value);
}
inline void Append(std::vector<uint8_t>& record, std::span<const uint8_t> bytes) {
  record.insert(record.end(), bytes.begin(), bytes.end());
}
inline void Append(std::vector<uint8_t>& record, std::u16string_view text) {
  for (const char16_t unit : text) Append(record, unit);
}

// Reads one field after the other. A read past the end gives zeros and makes the reader fail for
// good, so a caller reads a whole record and then asks once:
//
//   ByteReader reader(header);
//   const auto magic = reader.Read<uint32_t>();
//   const auto count = reader.Read<uint16_t>();
//   if (!reader.ok()) ...
class ByteReader {
 public:
  explicit ByteReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  template <std::integral T>
  T Read() {
    const std::span<const uint8_t> field = ReadBytes(sizeof(T));
    return field.empty() ? T{0} : LoadLe<T>(field.data());
  }

  // The next `count` bytes, valid as long as the buffer; empty when there are fewer.
  std::span<const uint8_t> ReadBytes(uint64_t count) {
    if (!ok_ || count > remaining()) {
      ok_ = false;
      return {};
    }
    const std::span<const uint8_t> field = bytes_.subspan(position_, count);
    position_ += count;
    return field;
  }

  void Skip(uint64_t count) { ReadBytes(count); }
  void Seek(uint64_t position) {
    ok_ = ok_ && position <= bytes_.size();
    if (ok_) position_ = position;
  }

  bool ok() const { return ok_; }
  size_t position() const { return position_; }
  size_t remaining() const { return bytes_.size() - position_; }

 private:
  std::span<const uint8_t> bytes_;
  size_t position_ = 0;
  bool ok_ = true;
};
