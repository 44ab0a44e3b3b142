// A file of a driver as a stream.
#pragma once

#include <memory>

#include "fs_drivers/driver_objects.h"

class FileSystemDriver::FileReference final : public rio_file {
 public:
  // Opens the file for one more user. Throws "open failed" when others have it open in a way that
  // does not go together: a writer beside anybody who does not share, or one who does not share
  // beside a writer. The driver's object lock is held by the caller.
  FileReference(std::shared_ptr<FileSystemDriver> driver, std::shared_ptr<FileObject> file,
                bool writable, bool share);
  ~FileReference() override;

  FileObject& object() { return *file_; }

  void read(void* buffer, uint64_t count, uint64_t& done) override;
  void write(const void* buffer, uint64_t count, uint64_t& done) override;
  void flush() override;  // of everything that was changed on the volume
  void set_size(uint64_t size) override;
  uint64_t size() override;
  uint64_t seek_set(uint64_t position) override;
  uint64_t seek_cur(int64_t delta) override;
  uint64_t seek_end(int64_t delta) override;
  void control(control_request& request) override;

 private:
  template <typename Steps>
  void Call(Steps steps);  // unless an error is recorded
  void RequireWritable() const;

  const std::shared_ptr<FileSystemDriver> driver_;
  std::shared_ptr<FileObject> file_;
  const bool writable_;
  const bool share_;
  uint64_t position_ = 0;
};
