// A partition that is only read, for operations that expect a snapshot of a volume: nothing changes
// behind it, so there is nothing to follow.
#pragma once

#include "fs_processors/snapshot_volume.h"
#include "image_engine/change_block_tracker.h"

namespace resizer {

class SnapshotEmulation final : public Fdisk::SnapshotVolume, public Fdisk::ChangeBlockTracker {
 public:
  explicit SnapshotEmulation(Fdisk::SimpleDisk& disk);  // outlives it

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override;

  void PrepareLayout(Common::Error& status, uint32_t, uint64_t) override { status = {}; }
  void SetLayout(Common::Error& status, const Fdisk::BlockLayout&) override { status = {}; }
  void GetOrigin(Common::Error& status, Fdisk::SimpleDisk*& volume, uint64_t& sector) override;
  void TakeChangedBlocks(Common::Error& status, std::vector<uint64_t>& references) override;

  // These answer that they are not supported; the first four are for snapshots that a driver made.
  void SetSnapshotHandle(Common::Error& status) {
    status = Common::Error(Here(), snapshot_errors::kSnapshotHandle);
  }
  void SetVssSnapshotParameters(Common::Error& status) {
    status = Common::Error(Here(), snapshot_errors::kVssParameters);
  }
  void GetSnapshotInternalPath(Common::Error& status) {
    status = Common::Error(Here(), snapshot_errors::kInternalPath);
  }
  void GetVolumeList(Common::Error& status) {
    status = Common::Error(Here(), snapshot_errors::kVolumeList);
  }
  void OptimizeExtSnapshot(Common::Error& status, const Fdisk::ExtGroups&, Bitmap&) override {
    status = Common::Error(Here(), snapshot_errors::kExtOptimization);
  }
  void GetChangedBlocks(Common::Error& status, const std::string& property,
                        const Fdisk::SectorRange& range,
                        std::vector<Fdisk::SectorRange>& changed) override;

 private:
  Fdisk::SimpleDisk& disk_;
};

}  // namespace resizer
