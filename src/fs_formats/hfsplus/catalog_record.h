// What the catalog says of a folder or a file, and the thread records that lead from an id to its
// name.
#pragma once

#include <cstdint>
#include <span>

#include "fs_formats/hfsplus/extents.h"

namespace hfsplus {

enum class RecordType : uint16_t { kFolder = 1, kFile = 2, kFolderThread = 3, kFileThread = 4 };

namespace catalog_record {
inline constexpr Field<uint16_t> kType{0};
inline constexpr Field<uint16_t> kFlags{2};
inline constexpr Field<uint32_t> kValence{4};  // entries of a folder
inline constexpr Field<uint32_t> kId{8};
inline constexpr Field<uint32_t> kCreateDate{12};
inline constexpr Field<uint32_t> kContentModifyDate{16};
inline constexpr Field<uint32_t> kAttributeModifyDate{20};
inline constexpr Field<uint32_t> kAccessDate{24};

// Owner, group, mode and the special number are 16 bytes together.
inline constexpr size_t kPermissions = 32;
inline constexpr size_t kPermissionsSize = 16;
inline constexpr Field<uint32_t> kOwner{32};
inline constexpr Field<uint32_t> kGroup{36};
inline constexpr Field<uint16_t> kMode{42};
// The reference of a hard link, the number of links of its content, or a device's number.
inline constexpr Field<uint32_t> kSpecial{44};

// Where kHasLinkChain says so, hard links hold their neighbours' ids instead of owner and group,
// and their content the first one's. 0: there is none.
inline constexpr Field<uint32_t> kFirstLink{4};
inline constexpr Field<uint32_t> kPreviousLink{32};
inline constexpr Field<uint32_t> kNextLink{36};

inline constexpr size_t kFinderInfo = 48;
inline constexpr size_t kFinderInfoSize = 32;
inline constexpr Field<uint32_t> kFileType{48};
inline constexpr Field<uint32_t> kFileCreator{52};
inline constexpr Field<uint16_t> kFinderFlags{56};

inline constexpr Field<uint32_t> kTextEncoding{80};
inline constexpr Field<uint32_t> kSubfolderCount{84};  // where kHasSubfolderCount says so
inline constexpr size_t kDataFork = 88;
inline constexpr size_t kResourceFork = 168;

inline constexpr size_t kFolderSize = 88;
inline constexpr size_t kFileSize = 248;

// Flags.
inline constexpr uint16_t kLocked = 1;
inline constexpr uint16_t kHasThread = 2;
inline constexpr uint16_t kHasSubfolderCount = 0x10;
inline constexpr uint16_t kHasLinkChain = 0x20;

// Finder flags.
inline constexpr uint16_t kHasBeenInited = 0x100;
inline constexpr uint16_t kInvisible = 0x4000;

// Types within a mode.
inline constexpr uint16_t kModeType = 0xf000;
inline constexpr uint16_t kFifoMode = 0x1000;
inline constexpr uint16_t kCharacterDeviceMode = 0x2000;
inline constexpr uint16_t kFolderMode = 0x4000;
inline constexpr uint16_t kBlockDeviceMode = 0x6000;
inline constexpr uint16_t kFileMode = 0x8000;
inline constexpr uint16_t kSymbolicLinkMode = 0xa000;
inline constexpr uint16_t kSocketMode = 0xc000;

inline constexpr uint32_t kHardLinkType = 0x686c6e6b;      // "hlnk"
inline constexpr uint32_t kHardLinkCreator = 0x6866732b;   // "hfs+"
inline constexpr uint32_t kSymbolicLinkType = 0x736c6e6b;  // "slnk"
inline constexpr uint32_t kSymbolicLinkCreator = 0x72686170;
}  // namespace catalog_record

// The record of a thread: who the parent is, then the name as in a key.
namespace thread_record {
inline constexpr Field<uint32_t> kParent{4};
inline constexpr Field<uint16_t> kNameLength{8};
inline constexpr size_t kName = 10;
}  // namespace thread_record

inline RecordType TypeOf(const uint8_t* record) {
  return RecordType{catalog_record::kType.Get(record)};
}
inline uint16_t ModeTypeOf(const uint8_t* record) {
  return catalog_record::kMode.Get(record) & catalog_record::kModeType;
}
inline bool IsFolder(const uint8_t* record) { return TypeOf(record) == RecordType::kFolder; }
inline bool IsFile(const uint8_t* record) { return TypeOf(record) == RecordType::kFile; }
inline bool IsSymbolicLink(const uint8_t* record) {
  return IsFile(record) && ModeTypeOf(record) == catalog_record::kSymbolicLinkMode;
}
inline bool IsHardLinkFile(const uint8_t* record) {
  return IsFile(record) && ModeTypeOf(record) == catalog_record::kFileMode &&
         catalog_record::kFileType.Get(record) == catalog_record::kHardLinkType &&
         catalog_record::kFileCreator.Get(record) == catalog_record::kHardLinkCreator;
}
// Devices, sockets and pipes.
inline bool IsDeviceObject(const uint8_t* record) {
  const uint16_t type = ModeTypeOf(record);
  return IsFile(record) &&
         (type == catalog_record::kCharacterDeviceMode ||
          type == catalog_record::kBlockDeviceMode || type == catalog_record::kSocketMode ||
          type == catalog_record::kFifoMode);
}

}  // namespace hfsplus
