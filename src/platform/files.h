// Files as Windows offers them, over Linux.
//
// Paths are Windows paths (paths.h tells how they name Linux files). Every function answers false
// or null when it fails and then sets the last error (last_error.h); success leaves that alone.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// Access. An opening that asks for none of the first two takes no part in sharing.
inline constexpr uint32_t GENERIC_READ = 0x80000000;
inline constexpr uint32_t GENERIC_WRITE = 0x40000000;
inline constexpr uint32_t FILE_READ_ATTRIBUTES = 0x80;
inline constexpr uint32_t FILE_WRITE_ATTRIBUTES = 0x100;

// Sharing of files (not folders or devices): 0 keeps everybody else out, any other value lets
// others in that share as well.
inline constexpr uint32_t FILE_SHARE_READ = 1;
inline constexpr uint32_t FILE_SHARE_ALL = 7;

enum class Disposition : uint32_t {
  kCreateNew = 1,
  kCreateAlways = 2,
  kOpenExisting = 3,
  kOpenAlways = 4,
  kTruncateExisting = 5,
};

// Flags. Folders open only with FILE_FLAG_BACKUP_SEMANTICS.
inline constexpr uint32_t FILE_ATTRIBUTE_NORMAL = 0x80;
inline constexpr uint32_t FILE_FLAG_OPEN_REPARSE_POINT = 0x00200000;  // a link, not its target
inline constexpr uint32_t FILE_FLAG_BACKUP_SEMANTICS = 0x02000000;
inline constexpr uint32_t FILE_FLAG_NO_BUFFERING = 0x20000000;
// Not one of Windows: what is created is its owner's alone.
inline constexpr uint32_t FILE_FLAG_PRIVATE = 0x00080000;

// An open file or folder with its own position; closed by its destructor. Used by one thread at a
// time.
class File;
struct CloseFile {
  void operator()(File* file) const;
};
using FileHandle = std::unique_ptr<File, CloseFile>;

// A file without any write permission is read-only to everybody, administrators included. Pipes and
// sockets open only for questions about them.
FileHandle CreateFileW(std::u16string_view path, uint32_t access, uint32_t share,
                       Disposition disposition, uint32_t flags);

// Reads or writes at the file's position and moves it. A read that succeeds with fewer bytes has
// met the end of the file. `done` also counts what a failed call had transferred.
bool ReadFile(File& file, void* buffer, uint64_t count, uint64_t& done);
bool WriteFile(File& file, const void* buffer, uint64_t count, uint64_t& done);

enum class MoveMethod { kBegin, kCurrent, kEnd };
bool SetFilePointerEx(File& file, int64_t distance, MoveMethod method, uint64_t& new_position);
bool SetEndOfFile(File& file);  // at the file's position
// Once it failed, it fails for as long as the file is open: what was written before may be lost.
bool FlushFileBuffers(File& file);

// Advisory locks that belong to this opening, also within one process. A busy range fails with
// ERROR_LOCK_VIOLATION unless `wait` is set.
bool LockFileEx(File& file, uint64_t offset, uint64_t length, bool exclusive, bool wait);
bool UnlockFileEx(File& file, uint64_t offset, uint64_t length);

// File times: 100-nanosecond steps since 1601; 0 leaves a time alone. Linux keeps no settable
// creation time, so that one is ignored.
bool SetFileTime(File& file, int64_t created, int64_t accessed, int64_t modified);

struct FileInformation {
  uint32_t link_count;
  uint64_t file_id;
  uint64_t volume_id;
  uint32_t attributes;
  uint64_t size;
  int64_t modified;
};
bool GetFileInformationByHandle(File& file, FileInformation& information);

// --- What Windows does through device control ----------------------------------------------------

struct FileRange {
  uint64_t offset;
  uint64_t length;
};
// The parts of a range that hold disk space, in file order.
bool QueryAllocatedRanges(File& file, uint64_t offset, uint64_t length,
                          std::vector<FileRange>& ranges);
// Gives the disk space of a range back; it then reads as zeros. The file keeps its size.
bool SetZeroData(File& file, uint64_t offset, uint64_t length);

// Has the file system compress a file, or what is made in a folder from now on. Without `compress`,
// what is written from now on is stored as it is. Fails with ERROR_INVALID_FUNCTION where the file
// system cannot compress.
bool SetCompression(File& file, bool compress);

// Where the file's byte `offset` lies on its volume: the run from there on, in bytes.
struct VolumeExtent {
  bool has_space;  // false: a hole, or space that was never written
  uint64_t volume_offset;
  uint64_t length;
};
bool GetVolumeExtent(File& file, uint64_t offset, VolumeExtent& extent);

// Any other code, by its Windows number. Those that Linux has no equivalent for fail with
// ERROR_INVALID_FUNCTION.
bool DeviceIoControl(File& file, uint32_t code, std::span<const uint8_t> input,
                     std::span<uint8_t> output, uint32_t& bytes_returned);

// --- Entries by name -----------------------------------------------------------------------------

// Refuses a file that is open here or elsewhere with ERROR_SHARING_VIOLATION, and a read-only one
// or a folder with ERROR_ACCESS_DENIED.
bool DeleteFileW(std::u16string_view path);
// Never replaces an existing entry. Works across file systems for files.
bool MoveFileW(std::u16string_view from, std::u16string_view to);
bool CreateHardLinkW(std::u16string_view new_link, std::u16string_view existing);
// `target` is stored as given when relative, else translated. A directory must exist for it to be
// followed, but not for the link to be made.
bool CreateSymbolicLinkW(std::u16string_view link, std::u16string_view target);
// The same in the place of an existing link or file, without a moment in which there is none.
bool ReplaceSymbolicLinkW(std::u16string_view link, std::u16string_view target);
// Read-only or not. Changes nothing on a folder, which the attribute does not protect on Windows.
bool SetFileAttributesW(std::u16string_view path, uint32_t attributes);

}  // namespace platform
