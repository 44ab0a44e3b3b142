#include "platform/files/rename.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

#include "platform/descriptor.h"

namespace platform {

namespace {

// Whether `link` failed because this file can have no second name, whatever that would be.
bool IsWithoutLinks(int error) {
  return error == EPERM || error == EOPNOTSUPP || error == ENOSYS || error == EMLINK;
}

// Takes the new name away again, with errno as it was. It stays when the old one is gone: a network
// file system may report a failure of what it has done.
bool GiveUp(const std::string& from, const std::string& to) {
  const int error = errno;
  struct stat info;
  if (lstat(from.c_str(), &info) == 0) unlink(to.c_str());
  errno = error;
  return false;
}

// An empty file keeps the name free of others' files until the rename replaces it. It is in use
// meanwhile, so that nobody removes it as a leftover.
bool RenameOverClaim(const std::string& from, const std::string& to) {
  const Descriptor claim(open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
  if (!claim) return false;
  if (flock(claim.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    errno = ETXTBSY;  // somebody is removing it
    return false;
  }
  return rename(from.c_str(), to.c_str()) == 0 || GiveUp(from, to);
}

}  // namespace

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
  if (link(from.c_str(), to.c_str()) != 0) {
    return IsWithoutLinks(errno) && RenameOverClaim(from, to);
  }
  return unlink(from.c_str()) == 0 || GiveUp(from, to);
}

}  // namespace platform
