#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <limits>

#include "platform/files/open_file.h"
#include "platform/internal/failure.h"
#include "platform/last_error.h"

namespace platform {
namespace {

constexpr uint64_t kLastOffset = std::numeric_limits<off_t>::max();

// Locks of the open file, not of the process: those would end as soon as the process closes any
// other handle to the file.
bool ChangeLock(File& file, int command, short type, uint64_t offset, uint64_t length) {
  if (length == 0) return true;  // to Linux, it would mean everything up to the end
  struct flock lock = {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = static_cast<off_t>(std::min(offset, kLastOffset));
  const bool to_the_end = length > kLastOffset - lock.l_start;
  lock.l_len = to_the_end ? 0 : static_cast<off_t>(length);
  if (TEMP_FAILURE_RETRY(fcntl(file.fd(), command, &lock)) == 0) return true;
  if (errno == EINVAL) errno = ENOLCK;  // kernels before 3.15 do not know these locks
  return errno == EACCES ? Fail(ERROR_LOCK_VIOLATION) : FailFromErrno();
}

}  // namespace

// As for the lock on the whole file: a copy of the descriptor must not keep them.
File::~File() {
  if (has_locks) ChangeLock(*this, F_OFD_SETLK, F_UNLCK, 0, kLastOffset);
}

bool LockFileEx(File& file, uint64_t offset, uint64_t length, bool exclusive, bool wait) {
  file.has_locks = true;
  return ChangeLock(file, wait ? F_OFD_SETLKW : F_OFD_SETLK, exclusive ? F_WRLCK : F_RDLCK, offset,
                    length);
}

bool UnlockFileEx(File& file, uint64_t offset, uint64_t length) {
  return ChangeLock(file, F_OFD_SETLK, F_UNLCK, offset, length);
}

}  // namespace platform
