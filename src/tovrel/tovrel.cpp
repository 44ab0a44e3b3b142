#include "tovrel/tovrel.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <new>
#include <string>

#include "kernel/aligned_buffer.h"
#include "platform/descriptor.h"
#include "platform/last_error.h"
#include "platform/paths.h"

// Several users may read a volume at once; who writes to it is alone. Writes are on the medium when
// they return, so that nobody closes a volume without having heard of a failure.
struct TovrelHandleBody {
  platform::Descriptor file;
  uint32_t sector_size = 512;
  uint64_t sector_count = 0;
  std::u16string name;
  bool writable = false;
  bool alone = false;
};

namespace {

constexpr uint32_t kSuccess = 0;

uint32_t ErrorFromErrno() {
  platform::SetLastErrorFromErrno(errno);
  return platform::GetLastError();
}

// Asks for the whole file. False when somebody else has it; a network share without a lock service
// keeps nobody out.
bool Lock(const TovrelHandleBody& volume, short kind) {
  struct flock lock = {};
  lock.l_type = kind;
  lock.l_whence = SEEK_SET;
  return fcntl(volume.file.get(), F_OFD_SETLK, &lock) == 0 || (errno != EAGAIN && errno != EACCES);
}

// A device that is mounted can be read, but O_EXCL keeps it from being written to. One that is
// write-protected opens for writing as well; only the writes would fail.
bool Open(const std::string& path, bool is_device, TovrelHandleBody& volume) {
  const int exclusive = is_device ? O_EXCL : 0;
  volume.file = platform::Descriptor(open(path.c_str(), O_RDWR | O_DSYNC | O_CLOEXEC | exclusive));
  int is_protected = 0;
  if (is_device) ioctl(volume.file.get(), BLKROGET, &is_protected);
  volume.writable = volume.file && !is_protected;
  if (!volume.file) volume.file = platform::Descriptor(open(path.c_str(), O_RDONLY | O_CLOEXEC));
  return static_cast<bool>(volume.file);
}

// FAT, NTFS and ReFS count in the sectors of the disk that they were made on, and say so in the
// first one; the others do with the smallest. The disk that they lie on now may have larger ones.
void TakeSectorSizeOfFileSystem(TovrelHandleBody& volume) {
  uint8_t boot[512] = {};
  if (pread(volume.file.get(), boot, sizeof(boot), 0) == sizeof(boot)) {
    const bool is_refs = std::memcmp(boot + 3, "ReFS", 4) == 0;
    const bool is_bootable =
        (boot[0] == 0xEB || boot[0] == 0xE9) && boot[510] == 0x55 && boot[511] == 0xAA;
    const uint8_t* const field = boot + (is_refs ? 32 : 11);
    const uint32_t told = field[0] | field[1] << 8;
    const bool is_size = told == 512 || told == 1024 || told == 2048 || told == 4096;
    if (is_size && (is_refs || is_bootable)) volume.sector_size = told;
  }
}

// Moves all bytes of a run of sectors; `move` is pread or pwrite.
template <typename Byte, typename Move>
uint32_t Transfer(const TovrelHandleBody& volume, uint64_t first, uint32_t count, Byte* buffer,
                  Move move) {
  if (count > volume.sector_count || first > volume.sector_count - count) {
    return platform::ERROR_INVALID_PARAMETER;
  }
  uint64_t position = first * volume.sector_size;
  for (uint64_t left = uint64_t{count} * volume.sector_size; left > 0;) {
    const ssize_t done = move(volume.file.get(), buffer, left, static_cast<off_t>(position));
    if (done < 0 && errno == EINTR) continue;
    if (done < 0) return ErrorFromErrno();
    if (done == 0) return platform::ERROR_HANDLE_EOF;
    buffer += done;
    position += static_cast<uint64_t>(done);
    left -= static_cast<uint64_t>(done);
  }
  return kSuccess;
}

// The system's cache takes a write page by page; a host that is killed in between would leave half
// a structure of a file system behind. Past the cache, all of it goes to the device.
ssize_t WriteWhole(int file, const void* bytes, size_t size, off_t position) {
  constexpr size_t kMostAtOnce = 4 << 20;
  size = std::min(size, kMostAtOnce);
  AlignedBuffer aligned(size);
  std::memcpy(aligned.data(), bytes, size);
  if (fcntl(file, F_SETFL, O_DIRECT) == 0) {
    const ssize_t done = pwrite(file, aligned.data(), size, position);
    const int error = errno;
    fcntl(file, F_SETFL, 0);
    errno = error;
    if (done >= 0 || error != EINVAL) return done;
  }
  return pwrite(file, bytes, size, position);  // of an image on a file system that has no such way
}

uint32_t OpenByName(std::u16string_view name, TovrelHandle* result) {
  std::string path;
  struct stat info;
  if (!platform::PathToLinux(platform::PathFromHost(name), path) ||
      stat(path.c_str(), &info) != 0) {
    return kTovrelNoSuchVolume;
  }
  const bool is_device = S_ISBLK(info.st_mode);
  if (!is_device && !S_ISREG(info.st_mode)) return kTovrelNoSuchVolume;

  TovrelHandleBody volume;
  if (!Open(path, is_device, volume)) return ErrorFromErrno();
  auto size = static_cast<uint64_t>(info.st_size);
  if (is_device && ioctl(volume.file.get(), BLKGETSIZE64, &size) != 0) return ErrorFromErrno();
  TakeSectorSizeOfFileSystem(volume);
  volume.sector_count = size / volume.sector_size;
  if (!Lock(volume, F_RDLCK)) return platform::ERROR_SHARING_VIOLATION;
  volume.name = name;
  *result = new TovrelHandleBody(std::move(volume));
  return kSuccess;
}

}  // namespace

uint32_t tvOpenVolume(uint32_t, TovrelHandle*) { return kTovrelNoSuchVolume; }

uint32_t tvOpenVolumeByName(const char16_t* name, TovrelHandle* volume) {
  try {
    return OpenByName(name, volume);
  } catch (const std::bad_alloc&) {
    return platform::ERROR_NOT_ENOUGH_MEMORY;
  }
}

uint32_t tvGetVolumeInfo(TovrelHandle volume, TovrelVolumeInfo* info) {
  if (info->record_size != sizeof(*info)) return platform::ERROR_INVALID_PARAMETER;
  std::memset(info, 0, sizeof(*info));
  info->record_size = sizeof(*info);
  info->bytes_per_sector = volume->sector_size;
  info->sector_count = volume->sector_count;
  volume->name.copy(info->wide_name, std::size(info->wide_name) - 1);
  return kSuccess;
}

uint32_t tvReadVolume(TovrelHandle volume, uint64_t first, uint32_t count, void* buffer) {
  return Transfer(*volume, first, count, static_cast<char*>(buffer), pread);
}

uint32_t tvWriteVolume(TovrelHandle volume, uint64_t first, uint32_t count, const void* buffer) {
  if (!volume->writable) return platform::ERROR_WRITE_PROTECT;
  if (!volume->alone && !Lock(*volume, F_WRLCK)) return platform::ERROR_SHARING_VIOLATION;
  volume->alone = true;
  try {
    return Transfer(*volume, first, count, static_cast<const char*>(buffer), WriteWhole);
  } catch (const std::bad_alloc&) {
    return platform::ERROR_NOT_ENOUGH_MEMORY;
  }
}

uint32_t tvClose(TovrelHandle volume) {
  // A process that the host is just starting may still hold a copy of the descriptor, which would
  // keep the lock.
  Lock(*volume, F_UNLCK);
  delete volume;
  return kSuccess;
}
