#include "platform/random.h"

#include <sys/random.h>

#include <cerrno>

#include "platform/internal/failure.h"

namespace platform {

bool CryptGenRandom(std::span<uint8_t> buffer) {
  while (!buffer.empty()) {
    const ssize_t count = getrandom(buffer.data(), buffer.size(), 0);
    if (count >= 0) {
      buffer = buffer.subspan(count);
    } else if (errno != EINTR) {
      return FailFromErrno();
    }
  }
  return true;
}

}  // namespace platform
