#include "kernel/sync/semaphore.h"

#include "kernel/errors/last_error.h"
#include "platform/last_error.h"

namespace {

constexpr uint32_t kCreateFailed = 20;
constexpr uint32_t kReleaseFailed = 21;

}  // namespace

Semaphore::Semaphore(uint32_t initial_count) : count_(initial_count) {
  if (initial_count <= kMaximumCount) return;
  platform::SetLastError(platform::ERROR_INVALID_PARAMETER);
  throw MakeLastError(Here(), kCreateFailed);
}

void Semaphore::Wait() {
  std::unique_lock lock(mutex_);
  released_.wait(lock, [this] { return count_ > 0; });
  --count_;
}

void Semaphore::ReleaseN(uint32_t count) {
  if (count == 0) return;
  // Held until the waiters are told: the first that returns may destroy the semaphore.
  std::lock_guard lock(mutex_);
  if (count > kMaximumCount - count_) {
    platform::SetLastError(platform::ERROR_TOO_MANY_POSTS);
    throw MakeLastError(Here(), kReleaseFailed);
  }
  count_ += count;
  if (count == 1) {
    released_.notify_one();
  } else {
    released_.notify_all();
  }
}
