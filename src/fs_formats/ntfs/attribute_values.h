// Values of attributes that hold a few numbers each, and the names that the system's own files and
// indexes have.
#pragma once

#include <cstdint>
#include <string_view>

#include "fs_formats/fields.h"

namespace ntfs {

using fs_formats::Field;

namespace standard_information {

inline constexpr Field<uint64_t> kCreationTime{0x00};
inline constexpr Field<uint64_t> kModificationTime{0x08};
inline constexpr Field<uint64_t> kChangeTime{0x10};
inline constexpr Field<uint64_t> kAccessTime{0x18};
inline constexpr Field<uint32_t> kAttributes{0x20};
inline constexpr uint32_t kShortSize = 0x30;         // before version 3
inline constexpr Field<uint32_t> kSecurityId{0x34};  // from here on: version 3
inline constexpr Field<uint64_t> kJournalNumber{0x40};
inline constexpr uint32_t kSize = 0x48;

}  // namespace standard_information

namespace volume_information {

inline constexpr Field<uint8_t> kMajorVersion{0x08};
inline constexpr Field<uint8_t> kMinorVersion{0x09};
inline constexpr Field<uint16_t> kFlags{0x0a};
inline constexpr uint32_t kSize = 0x0c;

// kFlags
inline constexpr uint16_t kDirty = 1;  // to be checked at the next mount

}  // namespace volume_information

// An entry of the table of attribute types, which a file of its own holds.
namespace attribute_definition {

inline constexpr uint32_t kNameUnits = 64;  // UTF-16, from the entry's start
inline constexpr Field<uint32_t> kType{0x80};
inline constexpr Field<uint32_t> kDisplayRule{0x84};
inline constexpr Field<uint32_t> kCollation{0x88};
inline constexpr Field<uint32_t> kFlags{0x8c};
inline constexpr Field<uint64_t> kSmallestSize{0x90};
inline constexpr Field<uint64_t> kLargestSize{0x98};  // all ones: any
inline constexpr uint32_t kSize = 0xa0;

}  // namespace attribute_definition

// Names of attributes.
inline constexpr std::u16string_view kFolderIndex = u"$I30";
inline constexpr std::u16string_view kObjectIdIndex = u"$O";
inline constexpr std::u16string_view kReparseIndex = u"$R";
inline constexpr std::u16string_view kSecurityIdIndex = u"$SII";
inline constexpr std::u16string_view kSecurityHashIndex = u"$SDH";
inline constexpr std::u16string_view kSecurityData = u"$SDS";
inline constexpr std::u16string_view kBadClusterData = u"$Bad";
inline constexpr std::u16string_view kEncryptionData = u"$EFS";

// Names of files in the folder $Extend.
inline constexpr std::u16string_view kObjectIdFile = u"$ObjId";
inline constexpr std::u16string_view kReparseFile = u"$Reparse";

}  // namespace ntfs
