// Lets a stream that can only be read stand where one that is also written is expected.
#pragma once

#include "file_access/streams.h"

namespace resizer {

class ReadOnlyStream final : public rio_file {
 public:
  explicit ReadOnlyStream(ri_file& stream) : stream_(stream) {}  // outlives this one

  void read(void* buffer, uint64_t count, uint64_t& done) override {
    done = 0;
    if (has_error()) return;
    stream_.read(buffer, count, done);
    TakeErrorFrom(stream_, *this);
  }

  void write(const void*, uint64_t, uint64_t& done) override {
    done = 0;
    Refuse();
  }
  void set_size(uint64_t) override { Refuse(); }

  uint64_t seek_set(uint64_t position) override {
    return has_error() ? 0 : Sought(stream_.seek_set(position));
  }
  uint64_t seek_cur(int64_t delta) override {
    return has_error() ? 0 : Sought(stream_.seek_cur(delta));
  }
  uint64_t seek_end(int64_t delta) override {
    return has_error() ? 0 : Sought(stream_.seek_end(delta));
  }

 private:
  void Refuse() {
    if (!has_error()) set_error(Common::Error(Here(), file_errors::kAccessDenied));
  }
  uint64_t Sought(uint64_t position) {
    TakeErrorFrom(stream_, *this);
    return position;
  }

  ri_file& stream_;
};

}  // namespace resizer
