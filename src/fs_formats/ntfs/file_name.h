// A name of a file: the value of an attribute of the file and, the same, the key of an entry in the
// index of the folder that holds it.
#pragma once

#include <cstdint>
#include <cstring>
#include <span>
#include <string>

#include "fs_formats/fields.h"

namespace ntfs {

namespace file_name {

using fs_formats::Field;

inline constexpr Field<uint64_t> kParent{0x00};  // file reference
inline constexpr Field<uint64_t> kCreationTime{0x08};
inline constexpr Field<uint64_t> kModificationTime{0x10};
inline constexpr Field<uint64_t> kChangeTime{0x18};
inline constexpr Field<uint64_t> kAccessTime{0x20};
inline constexpr Field<uint64_t> kAllocatedSize{0x28};
inline constexpr Field<uint64_t> kDataSize{0x30};
inline constexpr Field<uint32_t> kAttributes{0x38};
inline constexpr Field<uint32_t> kReparseTag{0x3c};
inline constexpr Field<uint8_t> kLength{0x40};  // UTF-16 units
inline constexpr Field<uint8_t> kNamespace{0x41};
inline constexpr uint32_t kName = 0x42;

// kAttributes, also those of a file's standard information
inline constexpr uint32_t kHidden = 0x2;
inline constexpr uint32_t kSystem = 0x4;
inline constexpr uint32_t kMoving = 0x40;   // ours: the folder may have an older name, too
inline constexpr uint32_t kSparse = 0x200;  // its main data is
inline constexpr uint32_t kReparsePoint = 0x400;
inline constexpr uint32_t kCompressed = 0x800;      // its main data is, or that of new files in it
inline constexpr uint32_t kDirectory = 0x10000000;  // has an index of names

// kNamespace. A file whose name is not one of DOS has a second, short name.
inline constexpr uint8_t kPosix = 0;
inline constexpr uint8_t kWin32 = 1;
inline constexpr uint8_t kDos = 2;
inline constexpr uint8_t kWin32AndDos = 3;

}  // namespace file_name

// Whether the name lies within `value`.
inline bool IsSoundFileName(std::span<const uint8_t> value) {
  return value.size() >= file_name::kName &&
         value.size() >= file_name::kName + 2 * size_t{file_name::kLength.Get(value.data())};
}

// Whether it is the second, short name beside a long one.
inline bool IsShortName(std::span<const uint8_t> value) {
  return file_name::kNamespace.Get(value.data()) == file_name::kDos;
}

inline std::u16string NameOf(const uint8_t* value) {
  std::u16string name(file_name::kLength.Get(value), u'\0');
  std::memcpy(name.data(), value + file_name::kName, 2 * name.size());
  return name;
}

}  // namespace ntfs
