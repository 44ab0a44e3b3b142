/*
 * Offers a file of a driver as a stream with its own position, and counts its users so that
 * conflicting opens are refused. The counts sit in the shared FileObject, where other streams on
 * it find them, and change under the driver's object lock. Operations go through CallDriver(),
 * which takes that lock and records what is thrown. Once an error is recorded, reads, writes and
 * seeks leave the position alone.
 */
#include "fs_drivers/adapters/file_reference.h"

#include "fs_drivers/adapters/record_outcome.h"
#include "fs_drivers/failure.h"

FileSystemDriver::FileReference::FileReference(std::shared_ptr<FileSystemDriver> driver,
                                               std::shared_ptr<FileObject> file, bool writable,
                                               bool share)
    : driver_(std::move(driver)), file_(std::move(file)), writable_(writable), share_(share) {
  FileObject::Users& users = file_->users;
  // A writer that shares is stopped by anyone exclusive, one that does not by any user. A reader
  // is stopped only by writers: two readers get along even if both are exclusive.
  const bool refused = writable ? (share ? users.exclusive > 0 : users.all > 0)
                                : users.writers > 0 && (!share || users.exclusive > 0);
  if (refused) Fail(Here(), file_errors::kOpenFailed);

  // Before the counts change: if this throws, no destructor runs to take them back.
  if (writable && users.writers == 0) driver_->AddWriter(file_);
  users.all += 1;
  users.writers += writable;
  users.exclusive += !share;
}

FileSystemDriver::FileReference::~FileReference() {
  CriticalSectionGuard guard(driver_->ObjectLock());
  FileObject::Users& users = file_->users;
  users.all -= 1;
  users.writers -= writable_;
  users.exclusive -= !share_;
  if (writable_ && users.writers == 0) driver_->StoreClosedFiles();
  // Let go while the lock is still held; the member itself is destroyed after the guard.
  file_ = nullptr;
}

template <typename Steps>
void FileSystemDriver::FileReference::Call(Steps steps) {
  if (!has_error()) CallDriver(*this, *driver_, steps);
}

void FileSystemDriver::FileReference::read(void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  // A throwing Read() leaves `done` at 0, so the position stays too.
  Call([&] { done = file_->Read(buffer, position_, count); });
  position_ += done;
}

void FileSystemDriver::FileReference::write(const void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  Call([&] {
    RequireWritable();
    done = file_->Write(buffer, position_, count);
  });
  position_ += done;
}

void FileSystemDriver::FileReference::flush() {
  Call([&] { driver_->Flush(); });
}

void FileSystemDriver::FileReference::set_size(uint64_t size) {
  Call([&] {
    RequireWritable();
    file_->SetSize(size);
    position_ = size;
  });
}

uint64_t FileSystemDriver::FileReference::size() {
  return CallDriver(*this, *driver_, [&] { return file_->GetSize(); });
}

uint64_t FileSystemDriver::FileReference::seek_set(uint64_t position) {
  if (!has_error()) position_ = position;
  return position_;
}

uint64_t FileSystemDriver::FileReference::seek_cur(int64_t delta) {
  // A negative delta wraps round in unsigned arithmetic: 10 and -3 give 7.
  return seek_set(position_ + delta);
}

uint64_t FileSystemDriver::FileReference::seek_end(int64_t delta) {
  // If size() fails, it has recorded the error by the time seek_set() runs, which then keeps the
  // position.
  return has_error() ? position_ : seek_set(size() + delta);
}

void FileSystemDriver::FileReference::control(control_request& request) {
  Call([&] {
    if (auto* place = request.As<VolumeSectorRequest>()) {
      const FileObject::Extent extent = file_->GetExtent(position_);
      place->sector =
          extent.first == FileObject::Extent::kHole ? VolumeSectorRequest::kNoSector : extent.first;
      place->count = extent.count;
      place->found = true;
      return;
    }
    const bool changes = request.As<SetFileTimesRequest>() || request.As<MakeContiguousRequest>();
    if (changes) RequireWritable();
    file_->Control(request);
  });
}

void FileSystemDriver::FileReference::RequireWritable() const {
  if (!writable_) Fail(Here(), file_errors::kReadOnly);
}
