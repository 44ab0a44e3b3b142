// Memory for sectors: zeroed, and aligned so that a device opened without the system's cache takes
// it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>
#include <new>
#include <span>
#include <utility>

class AlignedBuffer {
 public:
  static constexpr size_t kAlignment = 4096;

  AlignedBuffer() = default;
  explicit AlignedBuffer(size_t size)
      : bytes_(static_cast<uint8_t*>(::operator new(size, std::align_val_t(kAlignment)))),
        size_(size) {
    std::memset(bytes_.get(), 0, size);
  }
  AlignedBuffer(AlignedBuffer&& other) noexcept
      : bytes_(std::move(other.bytes_)), size_(std::exchange(other.size_, 0)) {}
  AlignedBuffer& operator=(AlignedBuffer&& other) noexcept {
    bytes_ = std::move(other.bytes_);
    size_ = std::exchange(other.size_, 0);
    return *this;
  }

  uint8_t* data() { return bytes_.get(); }
  const uint8_t* data() const { return bytes_.get(); }
  size_t size() const { return size_; }

  operator std::span<uint8_t>() { return {data(), size_}; }
  operator std::span<const uint8_t>() const { return {data(), size_}; }

 private:
  struct Free {
    void operator()(uint8_t* bytes) const {
      ::operator delete(bytes, std::align_val_t(kAlignment));
    }
  };

  std::unique_ptr<uint8_t[], Free> bytes_;
  size_t size_ = 0;
};
