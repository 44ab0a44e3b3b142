// A regular file: its bytes, from one end to the other. Holes read as zeros and take no room.
#pragma once

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ext/inode.h"

namespace extfs {

class ExtfsFile final : public FileSystemDriver::FileObject,
                        public std::enable_shared_from_this<ExtfsFile> {
 public:
  // The driver outlives it. Throws "file corrupted" for an inode that is something else.
  ExtfsFile(ExtfsDriver& driver, InodeRef inode);

  uint64_t GetSize() override { return inode_->GetSize(); }
  Extent GetExtent(uint64_t offset) override;
  uint64_t Read(void* buffer, uint64_t offset, uint64_t size) override;
  uint64_t Write(const void* buffer, uint64_t offset, uint64_t size) override;
  void SetSize(uint64_t size) override;
  void SetTimes(const FileTimes& times) override;
  void Flush() override;
  std::vector<AllocatedRange> GetAllocationMap(uint64_t offset, uint64_t length) override;
  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(uint32_t flags) override;

 private:
  // Writes a part of what is asked, and answers how much.
  uint64_t WritePiece(const uint8_t* from, uint64_t offset, uint64_t size);

  ExtfsDriver& driver_;
  const InodeRef inode_;
  bool written_ = false;  // since the last Flush()
};

}  // namespace extfs
