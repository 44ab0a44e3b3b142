// A device that is read and written in whole sectors: a volume, a partition inside an image, a disk
// that redirects its writes.
#pragma once

#include <cstdint>

#include "kernel/errors/error.h"

namespace Fdisk {

struct DiskGeometry {
  uint8_t sectors_per_track = 63;
  uint8_t highest_head = 15;
  uint64_t cylinders = 0;
};

enum class IoOperation : uint32_t {
  kRead = 2,
  kWrite = 3,
  kCommit = 4,  // make everything written so far durable; position, buffer and count do not count
};

class SimpleDisk {
 public:
  virtual ~SimpleDisk() = default;

  uint32_t GetSectorSize() const { return sector_size_; }
  // The number of the last sector, not their count: see SectorCount below.
  uint64_t LastSector() const { return last_sector_; }
  const DiskGeometry& GetGeometry() const { return geometry_; }

  // Position and count are sectors. Never throws: a failure is stored in `status`, which is empty
  // after success. Nobody calls it from two threads at once unless the class allows it below.
  virtual void Io(Common::Error& status, IoOperation operation, uint64_t position, void* buffer,
                  uint64_t count) = 0;
  // Whether Io may read and write different sectors on several threads at once.
  virtual bool TakesCallsAtOnce() const { return false; }

 protected:
  SimpleDisk() = default;

  // `sector_count` is at least 1.
  void SetSize(uint32_t sector_size, uint64_t sector_count) {
    sector_size_ = sector_size;
    last_sector_ = sector_count - 1;
    geometry_.cylinders = sector_count / (geometry_.highest_head + 1) / geometry_.sectors_per_track;
  }

 private:
  uint32_t sector_size_ = 0;
  uint64_t last_sector_ = 0;
  DiskGeometry geometry_;
};

inline uint64_t SectorCount(const SimpleDisk& disk) { return disk.LastSector() + 1; }

// Makes everything written so far durable.
inline Common::Error CommitDisk(SimpleDisk& disk) {
  Common::Error status;
  disk.Io(status, IoOperation::kCommit, 0, nullptr, 0);
  return status;
}

}  // namespace Fdisk
