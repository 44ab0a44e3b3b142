// A volume frozen for a backup, over a test's disk.
#pragma once

#include "fs_processors/snapshot_volume.h"
#include "tests/fixtures/recording_disk.h"

namespace resizer {

class SnapshotOnDisk : public Fdisk::SnapshotVolume {
 public:
  explicit SnapshotOnDisk(fixtures::RecordingDisk& disk) : disk_(disk) {
    SetSize(disk.GetSectorSize(), SectorCount(disk));
  }

  std::vector<uint64_t> without_digest;  // what TakeChangedBlocks answers
  uint64_t announced_sectors = 0;        // by reads without a buffer
  std::vector<uint64_t> to_deliver;      // sectors, the next one last
  Bitmap used_blocks;                    // of an ext file system; empty: it cannot tell

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override {
    if (!buffer) {
      announced_sectors += count;
      return;
    }
    disk_.Io(status, operation, position, buffer, count);
  }
  void PrepareLayout(Common::Error&, uint32_t, uint64_t) override {}
  void SetLayout(Common::Error&, const Fdisk::BlockLayout&) override {}
  void GetOrigin(Common::Error&, SimpleDisk*& volume, uint64_t& sector) override {
    volume = to_deliver.empty() ? nullptr : this;
    if (!volume) return;
    sector = to_deliver.back();
    to_deliver.pop_back();
  }
  void OptimizeExtSnapshot(Common::Error& status, const Fdisk::ExtGroups&, Bitmap& used) override {
    if (used_blocks.count() == 0) {
      status = Common::Error(Here(), snapshot_errors::kExtOptimization);
    } else {
      used = used_blocks;
    }
  }
  void TakeChangedBlocks(Common::Error&, std::vector<uint64_t>& references) override {
    references = without_digest;
  }

 private:
  fixtures::RecordingDisk& disk_;
};

}  // namespace resizer
