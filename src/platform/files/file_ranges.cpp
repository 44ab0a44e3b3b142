// Which parts of a file hold disk space, and where.

#include <fcntl.h>
#include <linux/fiemap.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include "platform/files/open_file.h"
#include "platform/internal/failure.h"
#include "platform/last_error.h"

namespace platform {
namespace {

// Offsets up to this one survive the casts to off_t without turning negative.
constexpr uint64_t kLastOffset = std::numeric_limits<off_t>::max();

// Subtracts because a sum could wrap around: offset 1 with the largest uint64_t length would add
// up to 0 and pass. The first test keeps the subtraction from wrapping.
bool IsRange(uint64_t offset, uint64_t length) {
  return offset <= kLastOffset && length <= kLastOffset - offset;
}

// Elsewhere the places that the system reports are not bytes of the volume.
bool HasPlainExtents(int fd) {
  struct statfs info;
  return fstatfs(fd, &info) == 0 &&
         (info.f_type == EXT4_SUPER_MAGIC || info.f_type == XFS_SUPER_MAGIC);
}

}  // namespace

// Walks from data to hole and cuts the last range at the end of the request. With data from 4096
// to 12288, a request for 10000 bytes from 0 gives one range at 4096 of 5904 bytes. An empty
// request gives none. The lseek calls move only the system's position; ReadFile and WriteFile use
// the one kept in File.
bool QueryAllocatedRanges(File& file, uint64_t offset, uint64_t length,
                          std::vector<FileRange>& ranges) {
  ranges.clear();
  if (!IsRange(offset, length)) return Fail(ERROR_INVALID_PARAMETER);
  const auto end = static_cast<off_t>(offset + length);
  for (auto position = static_cast<off_t>(offset); position < end;) {
    const off_t data = lseek(file.fd(), position, SEEK_DATA);
    if (data < 0 && errno == ENXIO) break;  // nothing but a hole up to the end
    if (data < 0) return FailFromErrno();
    if (data >= end) break;
    // The end of the file counts as a hole, so data that reaches it still gets an end here.
    const off_t hole = lseek(file.fd(), data, SEEK_HOLE);
    if (hole < 0) return FailFromErrno();
    position = std::min(hole, end);
    ranges.push_back({static_cast<uint64_t>(data), static_cast<uint64_t>(position - data)});
  }
  return true;
}

bool SetZeroData(File& file, uint64_t offset, uint64_t length) {
  if (!IsRange(offset, length)) return Fail(ERROR_INVALID_PARAMETER);
  // fallocate refuses a length of zero, which here is simply nothing to do.
  if (length == 0) return true;
  constexpr int kMode = FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE;
  return TEMP_FAILURE_RETRY(fallocate(file.fd(), kMode, static_cast<off_t>(offset),
                                      static_cast<off_t>(length))) == 0 ||
         FailFromErrno();
}

// Asks the file system for the first extent at or after the offset and describes the run from the
// offset on. An extent may begin before the offset, so the part in front is taken off.
bool GetVolumeExtent(File& file, uint64_t offset, VolumeExtent& extent) {
  struct stat info;
  if (fstat(file.fd(), &info) != 0) return FailFromErrno();
  if (!S_ISREG(info.st_mode) || !HasPlainExtents(file.fd())) return Fail(ERROR_INVALID_FUNCTION);
  const auto size = static_cast<uint64_t>(info.st_size);
  // Also keeps the length asked for below above zero.
  if (offset >= size) return Fail(ERROR_HANDLE_EOF);

  // The record ends with an array; this one has room for one element.
  alignas(fiemap) char buffer[sizeof(fiemap) + sizeof(fiemap_extent)] = {};
  auto& map = reinterpret_cast<fiemap&>(buffer);
  map.fm_start = offset;
  map.fm_length = size - offset;
  map.fm_flags = FIEMAP_FLAG_SYNC;  // what is only in memory has no place yet
  map.fm_extent_count = 1;
  if (ioctl(file.fd(), FS_IOC_FIEMAP, &map) != 0) return FailFromErrno();
  const fiemap_extent& first = map.fm_extents[0];

  const bool found = map.fm_mapped_extents != 0;
  if (!found || first.fe_logical > offset) {
    // The hole lasts until the next extent, or to the end of the file if there is none: at offset
    // 4096 with the next extent at 12288 it is 8192 bytes long.
    extent = {false, 0, (found ? first.fe_logical : size) - offset};
    return true;
  }
  // With one of these flags, the physical place is unknown or does not hold the file's bytes as
  // they are read.
  constexpr uint32_t kNoPlainBytes = FIEMAP_EXTENT_UNKNOWN | FIEMAP_EXTENT_ENCODED |
                                     FIEMAP_EXTENT_NOT_ALIGNED | FIEMAP_EXTENT_DATA_INLINE;
  if (first.fe_flags & kNoPlainBytes) return Fail(ERROR_INVALID_FUNCTION);
  const uint64_t skipped = offset - first.fe_logical;
  const bool written = !(first.fe_flags & FIEMAP_EXTENT_UNWRITTEN);
  // For offset 10000 in an extent of 8192 bytes at logical 8192 and physical 1048576, 1808 bytes
  // are skipped: the place is 1050384 and 6384 bytes remain. Unwritten space keeps its length but
  // gets no place.
  extent = {written, written ? first.fe_physical + skipped : 0, first.fe_length - skipped};
  return true;
}

bool DeviceIoControl(File&, uint32_t code, std::span<const uint8_t>, std::span<uint8_t>,
                     uint32_t& bytes_returned) {
  constexpr uint32_t kSetSparse = 0x900C4;  // every file can have holes
  // Set before the code is looked at, so a refused call reports no output either.
  bytes_returned = 0;
  return code == kSetSparse || Fail(ERROR_INVALID_FUNCTION);
}

}  // namespace platform
