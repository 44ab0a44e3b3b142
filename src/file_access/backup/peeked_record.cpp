/*
 * Reads the beginning of a record ahead and serves it again before going on with the record
 * itself.
 */
#include "file_access/backup/peeked_record.h"

#include <algorithm>
#include <cstring>

PeekedRecord::PeekedRecord(i_file& record)
    : record_(record), beginning_(std::make_unique_for_overwrite<uint8_t[]>(kSize)) {
  record_.read(beginning_.get(), kSize, size_);
}

void PeekedRecord::read(void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  if (has_error()) return;
  done = std::min(count, size_ - position_);
  if (done != 0) std::memcpy(buffer, beginning_.get() + position_, done);
  position_ += done;
  if (done == count) return;
  uint64_t more = 0;
  // An error met while peeking is held back until a read wants more than the beginning: with 100
  // bytes kept, a read of 150 gives those 100 and the error.
  if (!record_.has_error()) record_.read(static_cast<uint8_t*>(buffer) + done, count - done, more);
  done += more;
  if (record_.has_error()) set_error(record_.take_error());
}
