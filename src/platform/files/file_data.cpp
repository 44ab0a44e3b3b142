#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "platform/files/open_file.h"
#include "platform/internal/failure.h"
#include "platform/last_error.h"

namespace platform {
namespace {

// Calls `transfer`, which is pread or pwrite, until everything is moved or it moves nothing more:
// one call moves less than 2 GiB, and may always move less than it was asked for.
template <typename Transfer, typename Byte>
bool TransferAll(File& file, Transfer transfer, Byte* bytes, uint64_t count, uint64_t& done) {
  done = 0;
  while (done < count) {
    const ssize_t moved = transfer(file.fd(), bytes + done, count - done, file.position);
    if (moved < 0 && errno == EINTR) continue;
    if (moved < 0) return FailFromErrno();
    if (moved == 0) break;
    done += moved;
    file.position += moved;
  }
  return true;
}

}  // namespace

bool ReadFile(File& file, void* buffer, uint64_t count, uint64_t& done) {
  return TransferAll(file, pread, static_cast<char*>(buffer), count, done);
}

bool WriteFile(File& file, const void* buffer, uint64_t count, uint64_t& done) {
  return TransferAll(file, pwrite, static_cast<const char*>(buffer), count, done) &&
         (done == count || Fail(ERROR_DISK_FULL));
}

bool SetFilePointerEx(File& file, int64_t distance, MoveMethod method, uint64_t& new_position) {
  int64_t base = 0;
  if (method == MoveMethod::kCurrent) base = static_cast<int64_t>(file.position);
  if (method == MoveMethod::kEnd) {
    base = lseek(file.fd(), 0, SEEK_END);  // unlike fstat it knows the size of devices
    if (base < 0) return FailFromErrno();
  }
  int64_t position = 0;
  if (__builtin_add_overflow(base, distance, &position) || position < 0) {
    return Fail(ERROR_INVALID_PARAMETER);
  }
  file.position = new_position = static_cast<uint64_t>(position);
  return true;
}

bool SetEndOfFile(File& file) {
  return TEMP_FAILURE_RETRY(ftruncate(file.fd(), static_cast<off_t>(file.position))) == 0 ||
         FailFromErrno();
}

bool FlushFileBuffers(File& file) {
  // The system drops what it could not write, and the next call would succeed without it.
  if (file.lost_data) return Fail(ERROR_IO_DEVICE);
  if (TEMP_FAILURE_RETRY(fsync(file.fd())) == 0) return true;
  file.lost_data = true;
  return FailFromErrno();
}

}  // namespace platform
