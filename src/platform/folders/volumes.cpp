// The volumes that hold files.

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

#include <fstream>
#include <sstream>

#include "platform/descriptor.h"
#include "platform/folders.h"
#include "platform/internal/failure.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

// The name of the file system that holds the path, as the mount table has it.
bool FindFileSystem(std::u16string_view path, std::string& file_system) {
  std::string name;
  struct statx info;
  if (!PathToLinux(path, name)) return false;
  // The mount id picks out one line of the mount table, so no path prefixes need to be compared.
  // With flags 0 a link is followed to its target's volume.
  if (statx(AT_FDCWD, name.c_str(), 0, STATX_MNT_ID, &info) != 0) return FailFromErrno(name);
  std::ifstream table("/proc/self/mountinfo");
  // A kernel may answer statx without a mount id; the mask tells, and the id field means nothing
  // then.
  if (!(info.stx_mask & STATX_MNT_ID) || !table) return Fail(ERROR_INVALID_FUNCTION);

  // id, parent, device, root, folder, options, any number of tags, "-", file system, ...
  for (std::string line; std::getline(table, line);) {
    std::istringstream fields(line);
    uint64_t id = 0;
    std::string skipped;
    fields >> id;
    if (id != info.stx_mnt_id) continue;
    // Words are dropped up to the lone dash. On a line without one the stream ends, the read below
    // fails and the name stays empty, which becomes an error.
    while (fields >> skipped && skipped != "-") {
    }
    fields >> file_system;
    return !file_system.empty() || Fail(ERROR_INVALID_FUNCTION);
  }
  return Fail(ERROR_INVALID_FUNCTION);  // in a changed root, its volume is mounted out of sight
}

// Empty also where the file system does not tell it.
std::u16string FindLabel(std::u16string_view path) {
  std::string name;
  if (!PathToLinux(path, name)) return {};
  // O_NONBLOCK keeps a FIFO at the path from blocking the open, and O_NOCTTY keeps a terminal from
  // becoming the controlling one.
  const Descriptor entry(open(name.c_str(), O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC));
  char label[FSLABEL_MAX + 1] = {};
  if (!entry || ioctl(entry.get(), FS_IOC_GETFSLABEL, label) != 0) return {};
  return NameFromLinux(label);
}

}  // namespace

// Bit 0 is A:, so C: is bit 2 and the mask is 4. PathToLinux accepts no other letter.
uint32_t GetLogicalDrives() { return 1 << ('C' - 'A'); }

DriveType GetDriveTypeW(std::u16string_view path) {
  std::string name;
  struct statfs info;
  if (!PathToLinux(path, name) || statfs(name.c_str(), &info) != 0) {
    return DriveType::kNoRootDirectory;
  }
  constexpr uint32_t kCifs = 0xFF534D42;
  constexpr uint32_t kSmb2 = 0xFE534D42;
  constexpr uint32_t kCeph = 0x00C36400;
  constexpr uint32_t kUdf = 0x15013346;
  // f_type may be signed; cutting it to 32 bits lets values with the top bit set, such as kCifs,
  // match whatever its width.
  switch (static_cast<uint32_t>(info.f_type)) {
    case NFS_SUPER_MAGIC:
    case SMB_SUPER_MAGIC:
    case AFS_SUPER_MAGIC:
    case CODA_SUPER_MAGIC:
    case V9FS_MAGIC:
    case kCifs:
    case kSmb2:
    case kCeph:
      return DriveType::kRemote;
    case ISOFS_SUPER_MAGIC:
    case kUdf:
      return DriveType::kCdRom;
    default:
      return DriveType::kFixed;
  }
}

bool GetDiskFreeSpaceExW(std::u16string_view path, DiskSpace& space) {
  std::string name;
  struct statvfs info;
  if (!PathToLinux(path, name)) return false;
  if (statvfs(name.c_str(), &info) != 0) return FailFromErrno(name);
  // The counts are in units of f_frsize, not f_bsize: 1000 blocks of 4096 give 4,096,000 bytes.
  // f_bavail leaves out blocks reserved for privileged users, so available can be less than free.
  space = {.available = info.f_bavail * info.f_frsize,
           .total = info.f_blocks * info.f_frsize,
           .free = info.f_bfree * info.f_frsize};
  return true;
}

bool GetSectorSize(std::u16string_view path, uint32_t& bytes) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  if (stat(name.c_str(), &info) != 0) return FailFromErrno(name);
  const std::string device = "/sys/dev/block/" + std::to_string(major(info.st_dev)) + ':' +
                             std::to_string(minor(info.st_dev));
  // For device 8:1, /sys/dev/block/8:1 is a symbolic link to the partition's folder. The kernel
  // resolves ".." from the link's target, so the second try reaches the folder of the disk.
  for (const char* queue : {"/queue", "/../queue"}) {  // a partition has its disk's
    std::ifstream file(device + queue + "/logical_block_size");
    if (file >> bytes) return true;
  }
  return Fail(ERROR_INVALID_FUNCTION);  // not on one block device
}

bool GetVolumeInformationW(std::u16string_view path, VolumeInformation& information) {
  std::string file_system;
  if (!FindFileSystem(path, file_system)) return false;
  // A label that cannot be read stays empty and does not fail the call.
  information = {.label = FindLabel(path), .file_system = {file_system.begin(), file_system.end()}};
  return true;
}

}  // namespace platform
