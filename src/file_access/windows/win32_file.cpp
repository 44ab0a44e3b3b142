/*
 * Carries out reads, writes, seeks, locks and control requests on one system handle that it owns.
 * Reads and writes name no offset: they work at the handle's file pointer, which the seeks and
 * set_size() move as well. Once an error is recorded, everything but the seeks does nothing until
 * it is cleared. Running out of space is no error but a write that ends short.
 */
#include "file_access/windows/win32_file.h"

#include <algorithm>

#include "file_access/windows/win32_errors.h"
#include "kernel/times.h"
#include "platform/last_error.h"

namespace {

// Failures that show as a short write: callers learn from it how much fitted.
bool EndsWriting(uint32_t error) {
  // No error is recorded for these, so a caller has to compare the count done with the count asked
  // for; a missing error does not mean that all was written.
  switch (error) {
    case platform::ERROR_ACCESS_DENIED:
    case platform::ERROR_WRITE_PROTECT:
    case platform::ERROR_INVALID_PARAMETER:
    case platform::ERROR_DISK_FULL:
      return true;
    default:
      return false;
  }
}

}  // namespace

win32_file::win32_file(platform::FileHandle handle) : handle_(std::move(handle)) {}

void win32_file::read(void* buffer, uint64_t count, uint64_t& done) {
  // Set before the error is looked at, so that the caller finds 0 when nothing was tried.
  done = 0;
  if (has_error()) return;
  if (!platform::ReadFile(*handle_, buffer, count, done)) {
    set_error(Win32ErrorToError(Here(), "ReadFile", file_errors::kReadFailed));
  }
}

void win32_file::write(const void* buffer, uint64_t count, uint64_t& done) {
  // A unit of 1 lets the pieces shrink to single bytes, which fills a nearly full disk to the last
  // one.
  WriteUnits(buffer, count, 1, "WriteFile", done);
}

// Tries everything at once and halves a piece of which nothing was written. Take 4096 bytes, a
// unit of 512 and room for 1024 on a file system that refuses whole pieces: 4096 and 2048 are
// refused, 1024 is written, then 1024 and 512 are refused, and done is 1024.
void win32_file::WriteUnits(const void* buffer, uint64_t count, uint32_t unit, const char* function,
                            uint64_t& done) {
  done = 0;
  if (has_error()) return;
  const auto* bytes = static_cast<const uint8_t*>(buffer);
  uint64_t piece = count;
  while (done < count) {
    uint64_t written = 0;
    const bool ok = platform::WriteFile(*handle_, bytes + done, piece, written);
    const bool failed = !ok && !EndsWriting(platform::GetLastError());
    // Added before the failure returns, so that bytes written by a failing call are counted too.
    done += written;
    if (failed) return set_error(Win32ErrorToError(Here(), function, file_errors::kWriteFailed));
    if (written == 0) {
      // Some file systems refuse a piece that does not fit as a whole: a smaller one may.
      if (piece <= unit) return;
      // Half the piece, rounded up to whole units: 3 units become 2, and 2 become 1. The piece is
      // larger than a unit here, so the result is always smaller and never 0, which lets the loop
      // end.
      piece = (piece + unit) / 2 / unit * unit;
    } else if (written < piece) {
      // A piece that went through in part is taken as the end of the space.
      return;
    }
    // A reduced size stays in force for the rest, so a size once refused is not tried again; the
    // last piece stops at the end of the buffer.
    piece = std::min(piece, count - done);
  }
}

void win32_file::flush() {
  if (has_error()) return;
  if (!platform::FlushFileBuffers(*handle_)) {
    set_error(Win32ErrorToError(Here(), "FlushFileBuffers", file_errors::kWriteFailed));
  }
}

uint64_t win32_file::Seek(int64_t distance, platform::MoveMethod method) {
  uint64_t position = 0;
  if (platform::SetFilePointerEx(*handle_, distance, method, position)) return position;
  set_error(Win32ErrorToError(Here(), "SetFilePointer", file_errors::kSeekFailed));
  // Also a valid position: only the recorded error tells a failed seek from one to the start.
  return 0;
}

// A position beyond the signed range turns negative and is refused as such.
uint64_t win32_file::seek_set(uint64_t position) {
  return Seek(static_cast<int64_t>(position), platform::MoveMethod::kBegin);
}

uint64_t win32_file::seek_cur(int64_t delta) { return Seek(delta, platform::MoveMethod::kCurrent); }

uint64_t win32_file::seek_end(int64_t delta) { return Seek(delta, platform::MoveMethod::kEnd); }

void win32_file::set_size(uint64_t size) {
  if (has_error()) return;
  // SetEndOfFile() cuts or extends the file at the file pointer, so the pointer has to go there
  // first. It stays at the new end afterwards.
  seek_set(size);
  // After a failed seek the pointer is still at its old place, and the file would be cut there.
  if (has_error()) return;
  if (!platform::SetEndOfFile(*handle_)) {
    set_error(Win32ErrorToError(Here(), "SetEndOfFile", file_errors::kWriteFailed));
  }
}

void win32_file::Lock(uint64_t offset, uint64_t length, bool exclusive, bool wait) {
  if (has_error()) return;
  if (!platform::LockFileEx(*handle_, offset, length, exclusive, wait)) {
    set_error(Win32ErrorToError(Here(), "LockFileEx", file_errors::kLockFailed));
  }
}

void win32_file::lock_shared(uint64_t offset, uint64_t length, bool wait) {
  Lock(offset, length, false, wait);
}

void win32_file::lock_exclusive(uint64_t offset, uint64_t length, bool wait) {
  Lock(offset, length, true, wait);
}

void win32_file::unlock(uint64_t offset, uint64_t length) {
  if (has_error()) return;
  // The system frees a range only as it was locked: offset and length must be those of the earlier
  // lock, not a part of it.
  if (!platform::UnlockFileEx(*handle_, offset, length)) {
    set_error(Win32ErrorToError(Here(), "UnlockFileEx", file_errors::kLockFailed));
  }
}

void win32_file::control(control_request& request) {
  if (has_error()) return;
  // The first type that matches answers. A new kind of request needs its line above the call of
  // the base class.
  if (auto* sector = request.As<VolumeSectorRequest>()) return FindVolumeSector(*sector);
  if (auto* device = request.As<DeviceControlRequest>()) return ControlDevice(*device);
  if (auto* ranges = request.As<AllocatedRangesRequest>()) return QueryAllocatedRanges(*ranges);
  if (auto* times = request.As<SetFileTimesRequest>()) return SetTimes(*times);
  if (auto* compress = request.As<CompressRequest>()) return Compress(*compress);
  if (auto* discard = request.As<DiscardRangeRequest>()) return DiscardRange(*discard);
  rio_file::control(request);
}

void win32_file::FindVolumeSector(VolumeSectorRequest& request) {
  constexpr uint64_t kSectorSize = 512;  // the system's unit, whatever the device's own
  // Stays false on each early return below.
  request.found = false;
  // Moves nothing and just tells the position.
  const uint64_t position = seek_cur(0);
  if (has_error()) return;
  // Only a position at the start of a sector can be answered: 1024 passes, 1000 is refused.
  if (position % kSectorSize != 0) {
    return set_error(Common::Error(Here(), file_errors::kEndOfFile));
  }
  platform::VolumeExtent extent{};
  if (!platform::GetVolumeExtent(*handle_, position, extent)) {
    return set_error(
        Win32ErrorToError(Here(), "FSCTL_GET_RETRIEVAL_POINTERS", file_errors::kEndOfFile));
  }
  // An extent without space, such as a hole in a sparse file, lies nowhere on the volume, yet its
  // length is still told. With space, a volume offset of 1048576 and a length of 4096 give sector
  // 2048 and count 8.
  request.sector =
      extent.has_space ? extent.volume_offset / kSectorSize : VolumeSectorRequest::kNoSector;
  request.count = extent.length / kSectorSize;
  request.found = true;
}

void win32_file::ControlDevice(DeviceControlRequest& request) {
  request.bytes_returned = 0;
  const bool ok = platform::DeviceIoControl(*handle_, request.device_code, request.input,
                                            request.output, request.bytes_returned);
  // The failure goes into the request and not into the file's error: the caller judges it, and the
  // file stays usable.
  request.win32_error = ok ? 0 : platform::GetLastError();
}

void win32_file::QueryAllocatedRanges(AllocatedRangesRequest& request) {
  // Emptied first, so that a failure leaves no ranges of an earlier question.
  request.ranges.clear();
  std::vector<platform::FileRange> ranges;
  if (!platform::QueryAllocatedRanges(*handle_, request.offset, request.length, ranges)) {
    return set_error(
        Win32ErrorToError(Here(), "FSCTL_QUERY_ALLOCATED_RANGES", file_errors::kNotSupported));
  }
  for (const auto& [offset, length] : ranges) request.ranges.push_back({offset, length});
}

void win32_file::SetTimes(const SetFileTimesRequest& request) {
  if (!platform::SetFileTime(*handle_, UnixMsToFileTime(request.created),
                             UnixMsToFileTime(request.accessed),
                             UnixMsToFileTime(request.modified))) {
    set_error(Win32ErrorToError(Here(), "SetFileTime", file_errors::kWriteFailed));
  }
}

void win32_file::Compress(const CompressRequest& request) {
  if (!platform::SetCompression(*handle_, request.compress)) {
    set_error(Win32ErrorToError(Here(), "FSCTL_SET_COMPRESSION", file_errors::kNotSupported));
  }
}

void win32_file::DiscardRange(const DiscardRangeRequest& request) {
  // The range reads as zeros afterwards and the file keeps its size. In a sparse or compressed
  // file the system may also give back the space.
  if (!platform::SetZeroData(*handle_, request.offset, request.length)) {
    set_error(Win32ErrorToError(Here(), "FSCTL_SET_ZERO_DATA", file_errors::kWriteFailed));
  }
}
