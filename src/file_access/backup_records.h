// A file or folder as a sequence of typed records, the way it travels between a folder and whoever
// keeps its backup.
//
// A folder answers two requests (control_requests.h): BackupRequest writes the records of an entry
// into a backup_record_sink, RestoreRequest makes an entry from the records of a
// backup_record_source. Both ask a backup_handler how to go on. The requests' sender implements
// these three; everything is called on its own thread.
//
//   auto record = sink.open_record(backup_record_kind::times);  // null: sink.take_error()
//   auto part = record->create(16);                             // null: memory is exhausted
//   ...                                                         // fill part->data()
//   record->put(std::move(part));                               // look at record->has_error()
//   record.reset();                                             // ends the record
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <span>
#include <string_view>
#include <utility>

#include "file_access/streams.h"

enum class backup_record_kind : uint8_t {
  none = 0,  // no record; tells that no further one follows
  // u32 Windows attributes; 0x10 marks a folder. The first record of every entry.
  attributes = 1,
  backup_data = 2,     // streams, each behind a header (platform/backup_stream_id.h)
  encrypted_data = 3,  // as the system exports an encrypted file; opaque
  plain_data = 4,      // the content alone
  times = 5,  // i64 modification, i64 creation: milliseconds since 1970-01-01 UTC, 0 for none
  posix_attributes = 6,
  named_data = 7,
  driver_data = 8,
};

// One part of a record: a buffer of which a range is in use, at first all of it.
class raw_data {
 public:
  explicit raw_data(std::unique_ptr<uint8_t[]> buffer, size_t capacity)
      : buffer_(std::move(buffer)), capacity_(capacity), size_(capacity) {}

  uint8_t* data() { return buffer_.get() + offset_; }
  const uint8_t* data() const { return buffer_.get() + offset_; }
  size_t size() const { return size_; }
  std::span<const uint8_t> bytes() const { return {data(), size_}; }

  // Uses `size` bytes from `offset` of the buffer; they must lie in it.
  void Use(size_t offset, size_t size) { offset_ = offset, size_ = size; }
  // Uses the first `size` bytes of the present range.
  void Shorten(size_t size) { size_ = size; }

  size_t capacity() const { return capacity_; }

 private:
  std::unique_ptr<uint8_t[]> buffer_;
  size_t capacity_;
  size_t offset_ = 0;
  size_t size_;
};

class file_backup_raw_data_factory {
 public:
  virtual ~file_backup_raw_data_factory() = default;

  // A new part with `size` bytes in use, not initialised; null when memory is exhausted.
  virtual std::unique_ptr<raw_data> create(uint64_t size);
};

// Takes the parts of one record, in order. Releasing it ends the record. It makes the parts that it
// is given, so that it decides where their bytes live.
class file_backup_stream : public virtual file_object, public file_backup_raw_data_factory {
 public:
  virtual void put(std::unique_ptr<raw_data> part) = 0;
};

class backup_record_sink : public virtual file_object {
 public:
  // The last record has been released. Null, with the reason recorded here, when it failed.
  virtual std::unique_ptr<file_backup_stream> open_record(backup_record_kind kind) = 0;
};

class backup_record_source : public virtual file_object {
 public:
  // The next record's bytes; the last record has been released. Null when no record follows or,
  // with the reason recorded here, when the source failed.
  virtual std::unique_ptr<i_file> next_record(backup_record_kind& kind) = 0;
};

class backup_handler {
 public:
  enum class answer : int32_t {
    give_up = 0,  // the request fails with "canceled"
    retry = 1,
    skip = 2,  // the request counts as done
  };

  virtual ~backup_handler() = default;
  virtual void progress(uint64_t total_bytes) = 0;  // moved so far
  virtual bool cancelled() = 0;
  virtual answer on_error(const Common::Error& error, std::u16string_view path) = 0;
};
