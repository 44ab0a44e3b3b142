// A file record: the header and attributes of a file, or, when a file has too many for one record,
// some of them. All records together are the data of the first file, the MFT.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "fs_formats/fields.h"
#include "fs_formats/ntfs/attribute.h"
#include "fs_formats/ntfs/file_reference.h"

namespace ntfs {

namespace file_record {

using fs_formats::Field;

inline constexpr uint32_t kMagic = 0x454c4946;  // "FILE"
inline constexpr Field<uint32_t> kMagicField{0x00};
inline constexpr Field<uint64_t> kLogPosition{0x08};
inline constexpr Field<uint16_t> kSequence{0x10};
inline constexpr Field<uint16_t> kLinkCount{0x12};
inline constexpr Field<uint16_t> kFirstAttribute{0x14};
inline constexpr Field<uint16_t> kFlags{0x16};
inline constexpr Field<uint32_t> kUsedBytes{0x18};  // with the end mark and four bytes behind it
inline constexpr Field<uint32_t> kAllocatedBytes{0x1c};
inline constexpr Field<uint64_t> kBaseReference{0x20};  // of the file's first record; 0 in that one
inline constexpr Field<uint16_t> kNextAttributeId{0x28};
// Only where the update sequence lies behind it; older volumes have none.
inline constexpr Field<uint32_t> kNumber{0x2c};
inline constexpr uint32_t kNumberEnd = 0x30;

// kFlags
inline constexpr uint16_t kInUse = 1;
inline constexpr uint16_t kDirectory = 2;  // has an index of names
inline constexpr uint16_t kViewIndex = 8;

}  // namespace file_record

// The attributes of a record, for range-based loops. An attribute may grow or shrink in its turn.
class AttributeRange {
 public:
  struct End {};
  class Iterator {
   public:
    explicit Iterator(uint8_t* bytes) : bytes_(bytes) {}
    Attribute operator*() const { return Attribute(bytes_); }
    Iterator& operator++() {
      bytes_ += attribute::kLength.Get(bytes_);
      return *this;
    }
    bool operator!=(End) const { return Attribute(bytes_).type() != AttributeType::kEnd; }

   private:
    uint8_t* bytes_;
  };

  explicit AttributeRange(uint8_t* first) : first_(first) {}
  Iterator begin() const { return Iterator(first_); }
  End end() const { return {}; }

 private:
  uint8_t* first_;
};

// A view of a whole record. Its update sequence is removed and it passed IsSoundFileRecord, or it
// was made by Format.
class FileRecord {
 public:
  explicit FileRecord(std::span<uint8_t> bytes) : bytes_(bytes) {}

  std::span<uint8_t> bytes() const { return bytes_; }
  uint16_t sequence() const { return file_record::kSequence.Get(bytes_.data()); }
  uint16_t flags() const { return file_record::kFlags.Get(bytes_.data()); }
  bool in_use() const { return flags() & file_record::kInUse; }
  bool is_directory() const { return flags() & file_record::kDirectory; }
  uint64_t base_reference() const { return file_record::kBaseReference.Get(bytes_.data()); }
  uint32_t used_bytes() const { return file_record::kUsedBytes.Get(bytes_.data()); }
  uint32_t free_bytes() const { return bytes_.size() - used_bytes(); }

  AttributeRange attributes() const {
    return AttributeRange(bytes_.data() + file_record::kFirstAttribute.Get(bytes_.data()));
  }

  enum class NameMatch { kExact, kIgnoreCase };
  // The piece of an attribute that begins at `first_vcn`.
  std::optional<Attribute> Find(AttributeType type, std::u16string_view name = {},
                                uint64_t first_vcn = 0,
                                NameMatch match = NameMatch::kIgnoreCase) const;

  // Both answer false, and change nothing, when the record has no room. Lengths are rounded up
  // to 8.
  [[nodiscard]] bool Resize(Attribute attribute, uint32_t length) const;
  // Puts a copy of a whole attribute record behind those of its type and gives it a free id.
  [[nodiscard]] bool Insert(std::span<const uint8_t> attribute) const;
  // The same, in the order of names, which a volume's table decides.
  [[nodiscard]] bool InsertSorted(std::span<const uint8_t> attribute,
                                  std::span<const char16_t> upcase) const;
  void Remove(Attribute attribute) const;
  // Gives a resident attribute another value.
  [[nodiscard]] bool SetValue(Attribute attribute, std::span<const uint8_t> value) const;

  // Makes an empty record in use of `bytes`, whose contents do not matter; with the layout of
  // `like`, a record of the same volume, when there is one.
  static FileRecord Format(std::span<uint8_t> bytes, uint64_t number, uint16_t sequence,
                           const FileRecord* like = nullptr);

 private:
  void MoveTail(uint32_t from, int64_t distance) const;
  uint16_t TakeAttributeId() const;
  bool InsertAt(uint8_t* place, std::span<const uint8_t> attribute) const;

  std::span<uint8_t> bytes_;
};

// What a record that was read goes through before it is a FileRecord. The first checks that it is
// one and was written whole, and removes its update sequence; the second, that its attributes are
// sound. Whether it is in use is another question.
[[nodiscard]] bool UnprotectFileRecord(std::span<uint8_t> bytes);
bool IsSoundFileRecord(std::span<const uint8_t> bytes);

}  // namespace ntfs
