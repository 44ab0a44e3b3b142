// Bit fields packed without gaps, the least significant bit first.
//
// Both throw Common::Error when a field would pass the end of the buffer.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "kernel/errors/error.h"

namespace backupmedia {

class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  // A field of at most 63 bits.
  uint64_t Read(unsigned width) {
    if (width > remaining()) throw Common::Error(Here(), file_errors::kFileCorrupted);
    uint64_t value = 0;
    for (unsigned done = 0; done < width;) {
      const unsigned offset = position_ % 8;
      const unsigned part = std::min(8 - offset, width - done);
      const uint64_t bits = (bytes_[position_ / 8] >> offset) & ((1u << part) - 1);
      value |= bits << done;
      done += part;
      position_ += part;
    }
    return value;
  }

  uint64_t remaining() const { return bytes_.size() * 8 - position_; }

 private:
  std::span<const uint8_t> bytes_;
  uint64_t position_ = 0;
};

class BitWriter {
 public:
  explicit BitWriter(std::span<uint8_t> bytes) : bytes_(bytes) { std::ranges::fill(bytes, 0); }

  // The low `width` bits of `value`, at most 63.
  void Write(uint64_t value, unsigned width) {
    if (width > bytes_.size() * 8 - position_) {
      throw Common::Error(Here(), file_errors::kInvalidUsage);
    }
    for (unsigned done = 0; done < width;) {
      const unsigned offset = position_ % 8;
      const unsigned part = std::min(8 - offset, width - done);
      const uint64_t bits = (value >> done) & ((1u << part) - 1);
      bytes_[position_ / 8] |= static_cast<uint8_t>(bits << offset);
      done += part;
      position_ += part;
    }
  }

 private:
  std::span<uint8_t> bytes_;
  uint64_t position_ = 0;
};

}  // namespace backupmedia
