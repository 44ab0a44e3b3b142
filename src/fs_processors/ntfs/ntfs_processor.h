// NTFS. A block is a cluster.
//
// Whatever works on the volume reads its boot sector first and goes by that. The figures of a
// partition record are only passed on: a wrong one cannot make a fix-up write in the wrong place.
#pragma once

#include "fs_formats/ntfs/boot_sector.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

class NTFSProcessor : public FSProcessor {
 public:
  NTFSProcessor() { info_.record_count = 1; }

  FileSystemKind GetKind() const override { return FileSystemKind::kNtfs; }
  void Load() override;

  // Makes the boot sector and its copy fit the partition. UnsupportedFS, and nothing is written,
  // when the volume shall be marked for a check.
  void FixupInPlace(const ResizeParameters& parameters) override;

  PartitionInfo GetInfo() const override;
  void SetPartitionInfo(const PartitionInfo& info) override;

 private:
  uint64_t FindBootSectorCopy();
  bool IsBootSectorCopy(uint64_t position);

  ntfs::BootSector boot_;  // zeros before Load
};

}  // namespace resizer
