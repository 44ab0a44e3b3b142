// Arrays of numbers that take only as many bits as their largest value needs.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

class NumberArray {
 public:
  NumberArray() = default;
  NumberArray(const NumberArray&) = default;
  NumberArray& operator=(const NumberArray&) = default;
  // A moved-from array is empty.
  NumberArray(NumberArray&& other) noexcept { *this = std::move(other); }
  NumberArray& operator=(NumberArray&& other) noexcept {
    count_ = std::exchange(other.count_, 0);
    maximum_ = std::exchange(other.maximum_, 0);
    bits_ = std::exchange(other.bits_, 0);
    words_ = std::exchange(other.words_, {});
    return *this;
  }

  // `count` zeros, none of which may ever exceed `maximum`.
  void Init(uint64_t count, uint64_t maximum);
  void Shrink(uint64_t count);

  uint64_t count() const { return count_; }

  // A position outside the array, and a value above the maximum, is an internal error.
  uint64_t Get(uint64_t position) const {
    if (position >= count_) ThrowIndexError();
    if (bits_ == 0) return 0;
    const uint64_t word = position * bits_ / 64;
    const unsigned shift = position * bits_ % 64;
    uint64_t value = words_[word] >> shift;
    if (shift > 0) value |= words_[word + 1] << (64 - shift);
    return value & MaskOf(bits_);
  }
  void Set(uint64_t position, uint64_t value);

  // Values from -3 upward.
  int64_t GetBiased(uint64_t position) const { return static_cast<int64_t>(Get(position)) - 3; }
  void SetBiased(uint64_t position, int64_t value) {
    Set(position, static_cast<uint64_t>(value + 3));
  }

 private:
  [[noreturn]] void ThrowIndexError() const;
  static constexpr uint64_t MaskOf(uint8_t bits) {
    return bits < 64 ? (uint64_t{1} << bits) - 1 : ~uint64_t{0};
  }

  uint64_t count_ = 0;
  uint64_t maximum_ = 0;
  uint8_t bits_ = 0;  // of each value
  std::vector<uint64_t> words_;
};

// Pairs of numbers, appended one after the other; memory grows with them.
class ChunkedNumberArray {
 public:
  void Init(uint64_t capacity, uint64_t maximum_first, uint64_t maximum_second);
  void Append(uint64_t first, uint64_t second);
  void Set(uint64_t position, uint64_t first, uint64_t second);

  uint64_t count() const { return count_; }
  uint64_t GetFirst(uint64_t position) const;
  uint64_t GetSecond(uint64_t position) const;

 private:
  static constexpr uint64_t kChunkLength = 4096;
  struct Chunk {
    NumberArray first;
    NumberArray second;
  };

  void CheckPosition(uint64_t position) const;

  uint64_t count_ = 0;
  uint64_t capacity_ = 0;
  uint64_t maximum_first_ = 0;
  uint64_t maximum_second_ = 0;
  std::vector<Chunk> chunks_;
};
