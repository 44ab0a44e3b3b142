#include <linux/btrfs.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include "platform/files/open_file.h"
#include "platform/internal/failure.h"
#include "platform/last_error.h"

namespace platform {
namespace {

// Other file systems take the mark without a deed.
bool Compresses(int fd) {
  struct statfs info;
  return fstatfs(fd, &info) == 0 && info.f_type == BTRFS_SUPER_MAGIC;
}

// Writes what the file holds anew, now compressed.
bool CompressContent(int fd) {
  struct stat info;
  if (fstat(fd, &info) != 0) return FailFromErrno();
  if (!S_ISREG(info.st_mode) || info.st_size == 0) return true;
  btrfs_ioctl_defrag_range_args everything{};
  everything.len = UINT64_MAX;
  everything.flags = BTRFS_DEFRAG_RANGE_COMPRESS;
  return ioctl(fd, BTRFS_IOC_DEFRAG_RANGE, &everything) >= 0 || FailFromErrno();
}

}  // namespace

bool SetCompression(File& file, bool compress) {
  if (!Compresses(file.fd())) return Fail(ERROR_INVALID_FUNCTION);
  int flags = 0;
  if (ioctl(file.fd(), FS_IOC_GETFLAGS, &flags) != 0) return FailFromErrno();
  // What is overwritten in place cannot be compressed.
  if (compress && flags & FS_NOCOW_FL) return Fail(ERROR_INVALID_FUNCTION);
  int wanted = flags & ~FS_COMPR_FL;
  if (compress) wanted = (flags | FS_COMPR_FL) & ~FS_NOCOMP_FL;
  if (wanted != flags && ioctl(file.fd(), FS_IOC_SETFLAGS, &wanted) != 0) return FailFromErrno();
  return !compress || CompressContent(file.fd());
}

}  // namespace platform
