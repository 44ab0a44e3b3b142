// Owns a file descriptor, and whatever locks were taken through it.
#pragma once

#include <sys/file.h>
#include <unistd.h>

#include <utility>

namespace platform {

class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int fd) : fd_(fd) {}  // negative: none
  Descriptor(Descriptor&& other) noexcept : fd_(std::exchange(other.fd_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(fd_, other.fd_);
    return *this;
  }
  ~Descriptor() {
    if (fd_ < 0) return;
    // A process that the host is just starting may still hold a copy, which would keep the lock.
    flock(fd_, LOCK_UN);
    close(fd_);
  }

  explicit operator bool() const { return fd_ >= 0; }
  int get() const { return fd_; }

 private:
  int fd_ = -1;
};

}  // namespace platform
