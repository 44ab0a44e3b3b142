// The requests that streams and folders answer through file_object::control.
//
//   AllocatedRangesRequest request;
//   request.offset = 0, request.length = size;
//   file.control(request);
//
// An answering class compares the code and then takes the request as what it is:
//
//   if (auto* ranges = request.As<AllocatedRangesRequest>()) ...
//
// Here are those of files and folders. Archives have theirs beside them.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "file_access/backup_records.h"
#include "file_access/folders.h"
#include "file_access/usn_journal.h"

// Four ASCII characters.
enum class FileControlCode : uint32_t {};

consteval FileControlCode ControlCode(const char (&text)[5]) {
  uint32_t code = 0;
  for (int i = 0; i < 4; ++i) code |= static_cast<uint32_t>(text[i]) << (8 * i);
  return FileControlCode{code};
}

struct control_request {
  const FileControlCode code;

  // This request as a `Request`, or null when it is another one.
  template <typename Request>
  Request* As() {
    return code == Request::kCode ? static_cast<Request*>(this) : nullptr;
  }

 protected:
  explicit control_request(FileControlCode request_code) : code(request_code) {}
};

// Gives a request its code: `struct X : ControlRequest<ControlCode("ABCD")> { ... };`
template <FileControlCode Code>
struct ControlRequest : control_request {
  static constexpr FileControlCode kCode = Code;
  ControlRequest() : control_request(Code) {}
};

// --- Files of the operating system -------------------------------------------------------------

// Where on its volume the file's current position lies.
struct VolumeSectorRequest : ControlRequest<ControlCode("GSEC")> {
  static constexpr uint64_t kNoSector = ~uint64_t{0};  // the position has no disk space

  uint64_t sector = 0;
  uint64_t count = 0;  // sectors from there to the end of the run
  bool found = false;
};

// Passed to the operating system's device control as it is; never records an error.
struct DeviceControlRequest : ControlRequest<ControlCode("WIOC")> {
  uint32_t device_code = 0;
  std::span<const uint8_t> input;
  std::span<uint8_t> output;
  uint32_t bytes_returned = 0;
  uint32_t win32_error = 0;  // 0 on success
};

struct IoPriorityRequest : ControlRequest<ControlCode("SPHI")> {
  uint32_t priority = 0;
};

struct AllocatedRange {
  uint64_t offset;
  uint64_t length;
};

// Which parts of a range hold disk space, in file order.
struct AllocatedRangesRequest : ControlRequest<ControlCode("ALCM")> {
  uint64_t offset = 0;
  uint64_t length = 0;
  std::vector<AllocatedRange> ranges;
};

// Milliseconds since 1970-01-01 UTC; 0 leaves a time as it is.
struct SetFileTimesRequest : ControlRequest<ControlCode("SFTM")> {
  int64_t modified = 0;
  int64_t created = 0;
  int64_t accessed = 0;
};

// Has the file system compress a file, or the files made in a folder from then on.
struct CompressRequest : ControlRequest<ControlCode("CMPR")> {
  bool compress = false;
};

// Releases the disk space of a range, which then reads as zeros.
struct DiscardRangeRequest : ControlRequest<ControlCode("SDAT")> {
  uint64_t offset = 0;
  uint64_t length = 0;
};

// --- Archives and mounted file systems ----------------------------------------------------------

// Closes the files behind the stream; the next access opens them again. A mounted file system
// writes out what it holds.
struct DismountRequest : ControlRequest<ControlCode("DMNT")> {};

// --- Folders -----------------------------------------------------------------------------------

// Connects the network place of the folder, or of an entry below it.
struct CredentialsRequest : ControlRequest<ControlCode("SPWD")> {
  std::u16string_view user;
  std::u16string_view password;
  std::u16string_view entry;  // empty: the folder itself
};

struct SystemPathRequest : ControlRequest<ControlCode("GSYP")> {
  std::u16string path;
};

// The folder's view for uncached files, valid as long as the folder.
struct NocacheRequest : ControlRequest<ControlCode("NCDR")> {
  nocache_dir* folder = nullptr;
};

// The name of the folder's file system, such as "ext4".
struct FileSystemNameRequest : ControlRequest<ControlCode("GFST")> {
  std::u16string name;
};

// Sets the times of an entry. Milliseconds since 1970-01-01 UTC; 0 leaves a time as it is.
struct SetEntryTimesRequest : ControlRequest<ControlCode("STME")> {
  std::u16string_view name;
  int64_t modified = 0;
  int64_t created = 0;
  int64_t accessed = 0;
};

// Gives an entry the security that an EntrySecurityRequest handed out.
struct SetEntrySecurityRequest : ControlRequest<ControlCode("SRSQ")> {
  std::u16string_view name;
  std::span<const uint8_t> security;
};

// Writes an entry's records into `sink`.
struct BackupRequest : ControlRequest<ControlCode("BKUP")> {
  static constexpr uint32_t kNoSecurity = 1;
  static constexpr uint32_t kDecrypted = 2;  // encrypted files by their content
  static constexpr uint32_t kNoData = 4;
  static constexpr uint32_t kDataOnly = 8;  // no metadata, no times, no folders
  static constexpr uint32_t kFollowLinks = 16;

  backup_record_sink* sink = nullptr;
  backup_handler* handler = nullptr;  // may be null
  uint32_t flags = 0;
  const file_identifier* entry = nullptr;  // null: the folder itself
};

// Makes an entry from the records of `source`.
struct RestoreRequest : ControlRequest<ControlCode("RSTR")> {
  static constexpr uint32_t kNoSecurity = 1;
  static constexpr uint32_t kNoTimes = 2;
  static constexpr uint32_t kFollowLinks = 4;  // and leaves the attributes alone

  backup_record_source* source = nullptr;
  backup_handler* handler = nullptr;  // may be null
  uint32_t flags = 0;
  std::u16string_view name;  // empty: the folder itself
};

// Gives an entry a name of the old 8.3 form beside its own.
struct SetShortNameRequest : ControlRequest<ControlCode("SSFN")> {
  std::u16string_view name;
  std::u16string_view short_name;
};

// Renames or deletes an entry when the system starts next.
struct PendingRenameRequest : ControlRequest<ControlCode("PDRN")> {
  std::u16string_view name;
  std::u16string_view new_name;  // empty: the entry is deleted
};

// Has the system encrypt an entry, or decrypt it.
struct EncryptRequest : ControlRequest<ControlCode("CRPT")> {
  std::u16string_view name;
  bool encrypt = false;
};

// Where the data of an entry starts, on a volume that the library reads itself.
struct PhysicalLocationRequest : ControlRequest<ControlCode("GPHL")> {
  i_dir::iterator* entry = nullptr;  // of this folder's volume
  uint64_t sector = 0;               // from the volume's start; 0 when it has no data
};

// Moves the first bytes of a file to one place of its volume, without a gap.
struct MakeContiguousRequest : ControlRequest<ControlCode("DFRG")> {
  uint64_t size = 0;
};

// Moves files of a FAT volume's root folder to its first entries, where the programs look that
// start old systems. Nobody may have them open; they lose their long names.
struct MakeFirstFilesRequest : ControlRequest<ControlCode("MKFF")> {
  std::u16string_view first;
  std::u16string_view second;  // empty: one file only
};

// The change journal of the folder's volume.
struct ChangeJournalRequest : ControlRequest<ControlCode("USNJ")> {
  std::unique_ptr<UsnJournal> journal;
};

// Finds files of the folder's volume by their reference numbers.
struct FileRecordRequest : ControlRequest<ControlCode("FREI")> {
  std::unique_ptr<FileRecordInfoReader> reader;
};

// --- Folder iterators --------------------------------------------------------------------------

// The Windows security of the entry that the iterator stands on.
struct EntrySecurityRequest : ControlRequest<ControlCode("GRSQ")> {
  std::vector<uint8_t> security;
};
