// The stream interfaces: what archives, volumes, images and data files are read and written
// through.
//
// The letters before "_file" tell what a stream can do: i reads, o writes, s knows its size, r is
// random access. Positions, sizes and counts are bytes. Every stream has one position, shared by
// reading and writing, and is used by one thread at a time.
#pragma once

#include <cstdint>
#include <span>

#include "file_access/file_object.h"

class sized_file : public virtual file_object {
 public:
  virtual uint64_t rewind() = 0;  // to the start; the new position
  virtual uint64_t size() = 0;
};

class raccess_file : public virtual sized_file {
 public:
  // Each answers the new position.
  virtual uint64_t seek_set(uint64_t position) = 0;
  virtual uint64_t seek_cur(int64_t delta) = 0;
  virtual uint64_t seek_end(int64_t delta) = 0;

  // Releases a range that lock_shared or lock_exclusive took.
  virtual void unlock(uint64_t offset, uint64_t length);

  uint64_t rewind() override;
  uint64_t size() override;  // leaves the position where it was
};

class i_file : public virtual file_object {
 public:
  // `done` tells how many bytes came; fewer than `count` without an error means that the stream
  // ended. ReadExact makes that an error.
  virtual void read(void* buffer, uint64_t count, uint64_t& done) = 0;
};

class o_file : public virtual file_object {
 public:
  // Fewer bytes than `count` without an error means that the space ran out. WriteExact makes that
  // an error.
  virtual void write(const void* buffer, uint64_t count, uint64_t& done) = 0;
  virtual void flush() {}
};

class si_file : public virtual i_file, public virtual sized_file {};

class ri_file : public virtual si_file, public virtual raccess_file {
 public:
  // Locks a range against writers; without `wait` a busy range fails at once.
  virtual void lock_shared(uint64_t offset, uint64_t length, bool wait);
};

class ro_file : public virtual o_file, public virtual raccess_file {
 public:
  virtual void set_size(uint64_t size) = 0;  // the position moves to the new end

  // Locks a range against everybody else.
  virtual void lock_exclusive(uint64_t offset, uint64_t length, bool wait);
};

class rio_file : public virtual ri_file, public virtual ro_file {};

// All of `count` bytes, or an error recorded on the stream: "end of file" or "disk full" for a
// short transfer. The stream's own error stays in place.
void ReadExact(i_file& file, void* buffer, uint64_t count);
void WriteExact(o_file& file, const void* buffer, uint64_t count);

// ri_file::lock_shared, with the outcome as the answer. File systems without locks answer none.
Common::Error LockWhereSupported(ri_file& file, uint64_t offset, uint64_t length, bool wait);

// ReadExact from a position on, with the outcome as the answer; the stream is usable again.
Common::Error ReadAt(ri_file& file, uint64_t position, std::span<uint8_t> bytes);
