// A file of the operating system: every volume, side file and data file on its file systems.
#pragma once

#include "file_access/control_requests.h"
#include "file_access/streams.h"
#include "platform/files.h"

class win32_file : public rio_file {
 public:
  explicit win32_file(platform::FileHandle handle);

  void read(void* buffer, uint64_t count, uint64_t& done) override;
  void write(const void* buffer, uint64_t count, uint64_t& done) override;
  void flush() override;

  // These move also while an error is recorded. Only seek_end asks the system.
  uint64_t seek_set(uint64_t position) override;
  uint64_t seek_cur(int64_t delta) override;
  uint64_t seek_end(int64_t delta) override;
  void set_size(uint64_t size) override;

  void lock_shared(uint64_t offset, uint64_t length, bool wait) override;
  void lock_exclusive(uint64_t offset, uint64_t length, bool wait) override;
  void unlock(uint64_t offset, uint64_t length) override;

  // Answers VolumeSectorRequest, DeviceControlRequest, AllocatedRangesRequest, SetFileTimesRequest,
  // CompressRequest and DiscardRangeRequest.
  void control(control_request& request) override;

 protected:
  // Writes `count` bytes, a multiple of `unit`, or as many units as there is space for.
  void WriteUnits(const void* buffer, uint64_t count, uint32_t unit, const char* function,
                  uint64_t& done);

 private:
  uint64_t Seek(int64_t distance, platform::MoveMethod method);
  void Lock(uint64_t offset, uint64_t length, bool exclusive, bool wait);

  void FindVolumeSector(VolumeSectorRequest& request);
  void ControlDevice(DeviceControlRequest& request);
  void QueryAllocatedRanges(AllocatedRangesRequest& request);
  void SetTimes(const SetFileTimesRequest& request);
  void Compress(const CompressRequest& request);
  void DiscardRange(const DiscardRangeRequest& request);

  platform::FileHandle handle_;
};
