// A counting semaphore. Failures throw a Common::Error whose cause holds the status.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

class Semaphore {
 public:
  static constexpr uint32_t kMaximumCount = 0x7fffffff;

  explicit Semaphore(uint32_t initial_count);

  void Wait();

  // Going over the maximum fails and leaves the count as it was.
  void Release() { ReleaseN(1); }
  void ReleaseN(uint32_t count);

 private:
  std::mutex mutex_;
  std::condition_variable released_;
  uint32_t count_;
};
