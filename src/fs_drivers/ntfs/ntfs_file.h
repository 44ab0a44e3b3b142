// An open file of an NTFS volume.
#pragma once

#include <memory>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ntfs/file_object.h"

namespace ntfs {

// Reads everything of a file but its main data, to find out whether that can be read.
struct ReadStreamsRequest : ControlRequest<ControlCode("IBSI")> {};

class NTFSFile final : public FileSystemDriver::FileObject {
 public:
  NTFSFile(NTFSDriver& driver, std::shared_ptr<BaseFileRecord> record)
      : object_(driver, std::move(record)) {}

  const NTFSFileObject& object() const { return object_; }

  uint64_t GetSize() override;
  Extent GetExtent(uint64_t offset) override;
  uint64_t Read(void* buffer, uint64_t offset, uint64_t size) override;
  uint64_t Write(const void* buffer, uint64_t offset, uint64_t size) override;
  void SetSize(uint64_t size) override;
  void SetTimes(const FileTimes& times) override;
  void Flush() override;
  void Control(control_request& request) override;
  std::vector<AllocatedRange> GetAllocationMap(uint64_t offset, uint64_t length) override;
  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(uint32_t flags) override;
  std::unique_ptr<FileSystemDriver::RestoreObject> CreateRestoreObject(uint32_t flags) override;

 private:
  // Throws "unsupported file type" for a file that stands for another one.
  Stream& Data();

  NTFSFileObject object_;
  bool written_ = false;
};

}  // namespace ntfs
