#include "platform/files/rename.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

namespace platform {

bool RenameWithoutReplacing(const std::string& from, const std::string& to) {
  if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  const bool is_unknown = errno == EINVAL || errno == ENOSYS;
  return is_unknown && RenameInSteps(from, to);
}

bool RenameInSteps(const std::string& from, const std::string& to) {
  struct stat info;
  if (lstat(from.c_str(), &info) != 0) return false;
  if (S_ISDIR(info.st_mode)) {
    // Folders have no second link, but one that appears meanwhile is replaced only when empty.
    if (lstat(to.c_str(), &info) == 0) {
      errno = EEXIST;
      return false;
    }
    return rename(from.c_str(), to.c_str()) == 0;
  }
  if (link(from.c_str(), to.c_str()) != 0) return false;
  if (unlink(from.c_str()) == 0) return true;
  const int error = errno;
  unlink(to.c_str());
  errno = error;
  return false;
}

}  // namespace platform
