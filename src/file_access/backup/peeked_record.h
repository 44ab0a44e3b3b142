// A record that is looked into before it is read: what it begins with comes again.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "file_access/streams.h"

class PeekedRecord : public i_file {
 public:
  // `record` outlives this.
  explicit PeekedRecord(i_file& record);

  // Its first bytes, up to kSize.
  std::span<const uint8_t> beginning() const { return {beginning_.get(), size_}; }
  // Whether that is all of it.
  bool is_whole() const { return size_ < kSize; }

  void read(void* buffer, uint64_t count, uint64_t& done) override;

 private:
  static constexpr uint64_t kSize = 1 << 18;

  i_file& record_;
  const std::unique_ptr<uint8_t[]> beginning_;
  uint64_t size_ = 0;
  uint64_t position_ = 0;  // in the beginning
};
