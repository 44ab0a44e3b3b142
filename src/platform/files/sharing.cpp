#include "platform/files/sharing.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <cerrno>

#include "platform/internal/failure.h"
#include "platform/last_error.h"

namespace platform {
namespace {

bool StillHasName(const struct stat& file, const std::string& path, int flags) {
  struct stat named;
  const int follow = flags & O_NOFOLLOW ? AT_SYMLINK_NOFOLLOW : 0;
  return fstatat(AT_FDCWD, path.c_str(), &named, follow) == 0 && named.st_dev == file.st_dev &&
         named.st_ino == file.st_ino;
}

}  // namespace

Descriptor OpenShared(const std::string& path, int flags, Sharing sharing, mode_t new_mode) {
  // Between opening and locking, another may delete or move the file: then the name is looked up
  // again. Some file systems never answer the same number twice, hence the limit.
  for (int attempts_left = 10;; --attempts_left) {
    Descriptor file(static_cast<int>(
        TEMP_FAILURE_RETRY(open(path.c_str(), flags | O_CLOEXEC | O_NOCTTY, new_mode))));
    struct stat info;
    if (!file || fstat(file.get(), &info) != 0) {
      FailFromErrno(path);
      return {};
    }
    if (!S_ISREG(info.st_mode)) return file;
    const int lock = sharing == Sharing::kAlone ? LOCK_EX : LOCK_SH;
    if (flock(file.get(), lock | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
      Fail(ERROR_SHARING_VIOLATION);
      return {};
    }
    if (attempts_left == 0 || StillHasName(info, path, flags)) return file;
  }
}

Descriptor OpenToRemove(const std::string& path) {
  // Network file systems lock only what is open for writing.
  Descriptor file = OpenShared(path, O_RDWR | O_NOFOLLOW, Sharing::kAlone);
  if (file || GetLastError() != ERROR_ACCESS_DENIED) return file;
  return OpenShared(path, O_RDONLY | O_NOFOLLOW, Sharing::kAlone);
}

}  // namespace platform
