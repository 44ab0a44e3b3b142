// Folders and volumes as Windows offers them, over Linux. Conventions as in files.h.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

namespace platform {

inline constexpr uint32_t FILE_ATTRIBUTE_READONLY = 0x1;
inline constexpr uint32_t FILE_ATTRIBUTE_HIDDEN = 0x2;
inline constexpr uint32_t FILE_ATTRIBUTE_DIRECTORY = 0x10;
inline constexpr uint32_t FILE_ATTRIBUTE_REPARSE_POINT = 0x400;
inline constexpr uint32_t FILE_ATTRIBUTE_COMPRESSED = 0x800;
inline constexpr uint32_t IO_REPARSE_TAG_SYMLINK = 0xa000000c;

// One entry of a folder. Times are 100-nanosecond steps since 1601.
struct DirectoryEntry {
  std::u16string name;
  uint32_t attributes = 0;
  uint32_t reparse_tag = 0;  // of a reparse point
  uint64_t size = 0;
  uint64_t allocated_size = 0;
  uint64_t file_id = 0;
  int64_t created = 0;
  int64_t accessed = 0;
  int64_t modified = 0;
  int64_t changed = 0;
};

// Lists a folder, without "." and "..". An entry that vanishes while the folder is read is left
// out.
class DirectoryReader {
 public:
  virtual ~DirectoryReader() = default;
  // False at the end (ERROR_NO_MORE_FILES) and on failure.
  virtual bool Next(DirectoryEntry& entry) = 0;
};
std::unique_ptr<DirectoryReader> OpenDirectory(std::u16string_view path);

// One entry by its path, in one look that does not list the folder. Links are not followed.
bool QueryEntry(std::u16string_view path, DirectoryEntry& entry);

// A link's stored target: relative ones as they are, absolute ones as a Windows path.
struct LinkTarget {
  std::u16string text;
  bool relative;
};
bool ReadLink(std::u16string_view path, LinkTarget& target);

// The owner in the text form of a security identifier.
bool GetOwner(std::u16string_view path, std::u16string& owner);

bool CreateDirectoryW(std::u16string_view path);
bool RemoveDirectoryW(std::u16string_view path);

std::u16string GetCurrentDirectoryW();  // empty on failure
std::u16string GetTempPathW();
// Of this library, or of the program it is linked into. Asked for first while the library is being
// loaded: its name may be relative to the folder that is current then.
std::u16string GetModuleFileNameW();

uint32_t GetLogicalDrives();  // bit n: drive 'A' + n

enum class DriveType : uint32_t {
  kUnknown = 0,
  kNoRootDirectory = 1,
  kRemovable = 2,
  kFixed = 3,
  kRemote = 4,
  kCdRom = 5,
  kRamDisk = 6,
};
DriveType GetDriveTypeW(std::u16string_view path);  // of the volume that holds the path

struct DiskSpace {
  uint64_t available;  // to this user
  uint64_t total;
  uint64_t free;
};
bool GetDiskFreeSpaceExW(std::u16string_view path, DiskSpace& space);
bool GetSectorSize(std::u16string_view path, uint32_t& bytes);

struct VolumeInformation {
  std::u16string label;
  std::u16string file_system;  // its name, such as "ext4"
};
bool GetVolumeInformationW(std::u16string_view path, VolumeInformation& information);

}  // namespace platform
