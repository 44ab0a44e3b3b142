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

  // As in PartitionInfo.
  PartitionInfo::Ntfs figures_;
  uint32_t record_size_ = 0;
  uint64_t record_count_ = 1;
  uint64_t free_records_ = 0;
  uint64_t extra_hard_links_ = 0;
  uint32_t boot_area_sectors_ = 0;
  uint64_t log_file_clusters_ = 0;
};

}  // namespace resizer
