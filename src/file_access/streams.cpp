#include "file_access/streams.h"

#include "file_access/control_requests.h"

namespace {

void RecordNotSupported(file_object& object, ErrorSiteId site) {
  if (!object.has_error()) object.set_error(Common::Error(site, file_errors::kNotSupported));
}

}  // namespace

void file_object::control(control_request&) { RecordNotSupported(*this, Here()); }

uint64_t raccess_file::rewind() { return seek_set(0); }

uint64_t raccess_file::size() {
  const uint64_t position = seek_cur(0);
  const uint64_t size = seek_end(0);
  seek_set(position);
  return size;
}

void raccess_file::unlock(uint64_t, uint64_t) { RecordNotSupported(*this, Here()); }
void ri_file::lock_shared(uint64_t, uint64_t, bool) { RecordNotSupported(*this, Here()); }
void ro_file::lock_exclusive(uint64_t, uint64_t, bool) { RecordNotSupported(*this, Here()); }

void ReadExact(i_file& file, void* buffer, uint64_t count) {
  uint64_t done = 0;
  file.read(buffer, count, done);
  if (!file.has_error() && done < count) {
    file.set_error(Common::Error(Here(), file_errors::kEndOfFile));
  }
}

void WriteExact(o_file& file, const void* buffer, uint64_t count) {
  uint64_t done = 0;
  file.write(buffer, count, done);
  if (!file.has_error() && done < count) {
    file.set_error(Common::Error(Here(), file_errors::kDiskFull));
  }
}

Common::Error ReadAt(ri_file& file, uint64_t position, std::span<uint8_t> bytes) {
  file.seek_set(position);
  ReadExact(file, bytes.data(), bytes.size());
  return file.take_error();
}

Common::Error LockWhereSupported(ri_file& file, uint64_t offset, uint64_t length, bool wait) {
  file.lock_shared(offset, length, wait);
  Common::Error error = file.take_error();
  return error.Is(file_errors::kNotSupported) ? Common::Error() : error;
}
