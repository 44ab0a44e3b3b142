/*
 * Sets errors directly or from errno; given a path, it looks at the file system to refine ENOENT
 * and ENOTDIR.
 */
#include "platform/internal/failure.h"

#include <sys/stat.h>

#include <cerrno>

#include "platform/last_error.h"

namespace platform {
namespace {

bool FolderExists(const std::string& path) {
  const size_t separator = path.rfind('/');
  if (separator == path.npos) return true;  // the current folder
  struct stat info;
  // The slash stays, so "/a" checks "/" and not an empty path.
  return stat(path.substr(0, separator + 1).c_str(), &info) == 0;
}

}  // namespace

bool Fail(uint32_t error) {
  SetLastError(error);
  return false;
}

bool FailFromErrno() {
  SetLastErrorFromErrno(errno);
  return false;
}

bool FailFromErrno(const std::string& path) {
  // Saved first, because the stat calls below may overwrite errno.
  const int error = errno;
  struct stat info;
  if (error == ENOENT && !FolderExists(path)) return Fail(ERROR_PATH_NOT_FOUND);
  // The entry itself exists, so it was the one that had to be a folder.
  if (error == ENOTDIR && lstat(path.c_str(), &info) == 0) return Fail(ERROR_DIRECTORY);
  SetLastErrorFromErrno(error);
  return false;
}

}  // namespace platform
