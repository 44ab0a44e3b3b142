// An open file of an HFS+ volume: its data fork.
#pragma once

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/hfsplus/hfsplus_driver.h"
#include "kernel/rounding.h"

namespace hfsplus {

// Into the record; 0 leaves a time as it is. Somebody changed the entry now.
void StoreTimes(CatalogEntry& entry, const FileTimes& times);

class HFSPlusFileObject final : public FileSystemDriver::FileObject {
 public:
  // `file` is no hard link. The driver outlives this object.
  HFSPlusFileObject(HFSPlusDriver& driver, const CatalogEntry& file);

  uint64_t GetSize() override { return size_; }
  Extent GetExtent(uint64_t offset) override;
  uint64_t Read(void* buffer, uint64_t offset, uint64_t size) override;
  uint64_t Write(const void* buffer, uint64_t offset, uint64_t size) override;
  void SetSize(uint64_t size) override;
  void SetTimes(const FileTimes& times) override;
  void Flush() override;
  std::vector<AllocatedRange> GetAllocationMap(uint64_t offset, uint64_t length) override;
  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(uint32_t flags) override;

  // Fills a new file, within the change that makes it.
  void SetFirstContents(std::span<const uint8_t> bytes);

 private:
  CatalogEntry GetChangeableEntry();
  uint64_t Capacity() const { return extents_.total() * block_size_; }
  uint32_t BlocksFor(uint64_t size) const {
    return static_cast<uint32_t>(DivideUp(size, block_size_));
  }

  // Runs `steps`, which may change extents and size, and stores both. When it throws, all is as
  // before.
  template <typename Steps>
  void Resize(Steps steps);
  // Likewise, within a change; after a failure this object is of no use.
  template <typename Steps>
  void StoreResized(Steps steps);
  void Grow(uint64_t size);
  void MakeRoomFor(uint64_t size);

  // Where a byte lies on the volume, and how many of `size` do from there on.
  struct Place {
    uint64_t position;
    uint64_t size;
  };
  Place Locate(uint64_t offset, uint64_t size);
  void WriteBytes(uint64_t offset, std::span<const uint8_t> bytes);
  void FillWithZeros(uint64_t from, uint64_t to);

  HFSPlusDriver& driver_;
  const uint32_t id_;
  const uint64_t block_size_;
  const uint32_t stored_blocks_;  // when it was opened
  ExtentsDescriptorArray extents_;
  Common::Error damage_;  // why they are not all; then the file can only be read
  uint64_t size_;
  bool written_ = false;  // since the last flush
};

}  // namespace hfsplus
