// Directories: lists of entries of 32 bytes. An entry may have a long name, which takes up to 20
// entries in front of it, the last part first.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "fs_formats/fields.h"
#include "fs_formats/file_system_kind.h"

namespace fat {

inline constexpr size_t kEntrySize = 32;
inline constexpr uint32_t kMostLongNameEntries = 20;
inline constexpr uint32_t kLongNamePart = 13;  // characters in each of them

namespace entry {

using fs_formats::Field;

// The first byte of a name may also be one of these.
inline constexpr uint8_t kEndOfDirectory = 0;
inline constexpr uint8_t kDeleted = 0xe5;
inline constexpr uint8_t kStandsForE5 = 0x05;

inline constexpr Field<uint8_t> kAttributes{11};
inline constexpr Field<uint8_t> kLetterCase{12};
inline constexpr Field<uint8_t> kCreationHundredths{13};  // of seconds, 0 to 199
inline constexpr Field<uint16_t> kCreationTime{14};
inline constexpr Field<uint16_t> kCreationDate{16};
inline constexpr Field<uint16_t> kAccessDate{18};
inline constexpr Field<uint16_t> kClusterHigh{20};  // FAT32
inline constexpr Field<uint16_t> kWriteTime{22};
inline constexpr Field<uint16_t> kWriteDate{24};
inline constexpr Field<uint16_t> kClusterLow{26};
inline constexpr Field<uint32_t> kSize{28};

// Of a part of a long name.
inline constexpr Field<uint8_t> kOrder{0};  // counted from 1; the last part has kLastPart too
inline constexpr uint8_t kLastPart = 0x40;
inline constexpr Field<uint8_t> kChecksum{13};  // of the short name that it belongs to

}  // namespace entry

enum Attributes : uint8_t {
  kReadOnly = 0x01,
  kHidden = 0x02,
  kSystem = 0x04,
  kLabel = 0x08,
  kDirectory = 0x10,
  kArchive = 0x20,
  kLongName = 0x0f,  // all of these and no other
};

enum LetterCase : uint8_t { kLowerBase = 0x08, kLowerExtension = 0x10 };

// A short name as it is stored: 8 characters and an extension of 3, padded with spaces.
using ShortName = std::array<uint8_t, 11>;
inline constexpr ShortName kBlankName{' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
inline constexpr ShortName kSelfName{'.', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
inline constexpr ShortName kParentName{'.', '.', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};

ShortName GetName(const uint8_t* entry);
void SetName(uint8_t* entry, const ShortName& name);
uint8_t NameChecksum(const ShortName& name);

// As the table counts; 0 for none and for the root directory.
uint32_t GetFirstCluster(FileSystemKind kind, const uint8_t* entry);

// Fills in the entry for a part of a long name, counted from 1. It stands that far in front of the
// short entry, whose name has this checksum.
void MakeLongNameEntry(std::u16string_view name, uint32_t part, uint8_t checksum, uint8_t* entry);

// The name that a user sees when there is no long one, "readme.txt".
std::u16string DisplayName(const uint8_t* entry);

// Whether `directory` begins with entries for itself and its parent, as all but the root do.
bool BeginsWithDots(std::span<const uint8_t> directory);

struct Entry {
  size_t index = 0;               // of the short entry within the directory
  uint32_t long_entries = 0;      // in front of it
  const uint8_t* data = nullptr;  // valid as long as the directory

  uint32_t size() const { return long_entries + 1; }  // entries
  const uint8_t* begin() const { return data - long_entries * kEntrySize; }
  std::u16string LongName() const;  // empty when there is none
};

// Shows the entries in use, volume labels among them. Parts of long names that belong to no entry
// are skipped.
//
//   for (DirectoryReader reader(bytes); const std::optional<Entry> entry = reader.Next();) ...
class DirectoryReader {
 public:
  explicit DirectoryReader(std::span<const uint8_t> directory, size_t first_entry = 0)
      : directory_(directory), next_(first_entry) {}

  std::optional<Entry> Next();
  bool skipped_long_names() const { return skipped_long_names_; }

 private:
  uint32_t CountLongNameEntries() const;  // 0: they are invalid

  std::span<const uint8_t> directory_;
  size_t next_;
  bool skipped_long_names_ = false;
};

}  // namespace fat
