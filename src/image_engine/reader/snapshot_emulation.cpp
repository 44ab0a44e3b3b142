/*
 * Presents a disk as a snapshot volume that can only be read. Reads go through to the disk, other
 * operations are refused, and the origin and the changed blocks are reported as absent.
 */
#include "image_engine/reader/snapshot_emulation.h"

#include "fs_processors/errors.h"

namespace resizer {

SnapshotEmulation::SnapshotEmulation(Fdisk::SimpleDisk& disk) : disk_(disk) {
  SetSize(disk.GetSectorSize(), SectorCount(disk));
}

void SnapshotEmulation::Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position,
                           void* buffer, uint64_t count) {
  // A read without a buffer succeeds and does not touch the disk.
  status = {};
  if (operation != Fdisk::IoOperation::kRead) {
    status = Common::Error(Here(), kInternalError, "Internal error: only read is supported");
  } else if (buffer) {
    disk_.Io(status, operation, position, buffer, count);
  }
}

void SnapshotEmulation::GetOrigin(Common::Error& status, Fdisk::SimpleDisk*& volume,
                                  uint64_t& sector) {
  status = {};
  volume = nullptr;
  sector = kNotFound;
}

void SnapshotEmulation::TakeChangedBlocks(Common::Error& status,
                                          std::vector<uint64_t>& references) {
  status = {};
  references.clear();
}

void SnapshotEmulation::GetChangedBlocks(Common::Error& status, const std::string&,
                                         const Fdisk::SectorRange&,
                                         std::vector<Fdisk::SectorRange>&) {
  // This is an error and not an empty list, which would claim that nothing has changed.
  status = Common::Error(Here(), snapshot_errors::kChangedBlockTracking);
}

}  // namespace resizer
