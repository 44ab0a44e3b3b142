// A partition as a run of sectors, whatever it holds.
//
// It copies between drives of different sector sizes too, as far as the sizes allow, and keeps one
// thing of the contents right: a FAT or NTFS boot sector tells the drive's geometry and the
// partition's start, so both are written anew where the partition comes to lie.
#pragma once

#include "fs_processors/fs_processor.h"

namespace resizer {

class NoFSProcessor : public FSProcessor {
 public:
  NoFSProcessor() {
    info_.volume_identifier = {};
    info_.directory_count = 0;
  }

  FileSystemKind GetKind() const override { return FileSystemKind::kNone; }
  void Load() override { info_.block_count = info_.file_system_sectors; }
  void Analyze(const AnalysisOptions&) override {}
  void AnalyzeWithSnapshot() override {}

  void CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) override;
  void CopyFrom(FSProcessor& source) override;
  // Wipes the start and the end, where file systems and partition tables are looked for.
  void WriteMetadata() override;
  void FixupInPlace(const ResizeParameters& parameters) override;

  // Describe the file system that the sectors carry, when it is known.
  PartitionInfo GetInfo() const override;
  void SetPartitionInfo(const PartitionInfo& info) override;

  Bitmap GetUsedBlocks() override { return {}; }

 private:
  void DecideOnBootSectors(const ResizeParameters& parameters);
  void FixBootSectorsInPlace();
  // The same within `count` sectors that are about to be written to `position`. `copy` is
  // BootSectorCopy() as it was before the first of them.
  void FixBootSectorsIn(uint8_t* sectors, uint64_t position, uint64_t count, uint64_t copy);
  bool PatchBootSector(uint8_t* sector, uint32_t hidden_sector_base) const;

  void FitSource();
  void CopyForwards(FSProcessor& source);
  void CopyBackwards(FSProcessor& source);
  void WriteZeros(uint64_t position, uint64_t count);

  // Where the first copy of the boot sector lies in the partition; 0 when there is none.
  uint64_t BootSectorCopy() const;
  // The same for a partition whose record does not tell: the boot sector does, and what lies there
  // has to be the same.
  uint64_t FindBootSectorCopy(std::span<const uint8_t> boot_sector);

  PartitionInfo carried_;  // whose sectors these are
  bool fix_boot_sectors_ = false;
  uint32_t hidden_sector_base_ = 0;  // for the first sector; the copy has none

  // Sectors here and of the source that fill one unit of a copy.
  uint64_t sectors_per_unit_ = 1;
  uint64_t source_sectors_per_unit_ = 1;
};

}  // namespace resizer
