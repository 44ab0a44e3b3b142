// The requests that streams and folders answer through file_object::control.
//
//   AllocatedRangesRequest request;
//   request.offset = 0, request.length = size;
//   file.control(request);
//
// An answering class compares the code and then takes the request as what it is:
//
//   if (auto* ranges = request.As<AllocatedRangesRequest>()) ...
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "file_access/folders.h"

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

// Of a file; a folder takes the name of the entry that is meant.
struct CompressRequest : ControlRequest<ControlCode("CMPR")> {
  bool compress = false;
  std::u16string_view name;
};

// Releases the disk space of a range, which then reads as zeros.
struct DiscardRangeRequest : ControlRequest<ControlCode("SDAT")> {
  uint64_t offset = 0;
  uint64_t length = 0;
};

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
