// FAT12, FAT16 and FAT32.
//
// Whatever works on the partition reads its boot sector first and goes by that. The figures of a
// partition record are only passed on: a wrong one cannot make a fix-up write in the wrong place.
#pragma once

#include "fs_formats/fat/layout.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

class FATProcessor : public FSProcessor {
 public:
  FileSystemKind GetKind() const override { return layout_.kind; }
  void Load() override;

  // Makes all copies of the table equal to the active one, which may be the only one that a backup
  // holds, and the boot sector fit the partition's place.
  void FixupInPlace(const ResizeParameters& parameters) override;

  PartitionInfo GetInfo() const override;
  void SetPartitionInfo(const PartitionInfo& info) override;

  // The parts of the partition in turn: what a backup needs, and copies of the table that it can do
  // without.
  NumberArray GetRegionBoundaries() override;

 protected:
  explicit FATProcessor(FileSystemKind kind);

 private:
  void FixBootSector(const ResizeParameters& parameters);
  void CopyActiveFat();

  fat::Layout layout_;
  uint64_t recorded_sectors_ = 0;  // that the boot sector tells; 0 when it was not read
};

class FAT16Processor : public FATProcessor {  // FAT12 too
 public:
  FAT16Processor() : FATProcessor(FileSystemKind::kFat16) {}
};

class FAT32Processor : public FATProcessor {
 public:
  FAT32Processor() : FATProcessor(FileSystemKind::kFat32) {}
};

}  // namespace resizer
