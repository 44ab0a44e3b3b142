// FAT12, FAT16 and FAT32.
//
// Whatever works on the partition reads its boot sector first and goes by that. The figures of a
// partition record are only passed on: a wrong one cannot make a fix-up write in the wrong place.
#pragma once

#include "fs_formats/fat/boot_code.h"
#include "fs_processors/fat/fat_volume.h"
#include "fs_processors/fat/fat_walk.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

class FatPlacement;

class FATProcessor : public FSProcessor {
 public:
  FileSystemKind GetKind() const override { return volume_.layout.kind; }
  void Load() override;

  void Analyze(const AnalysisOptions& options) override;
  void AnalyzeWithSnapshot() override;

  // Clusters may become larger or smaller, FAT16 may become FAT32 and the other way round. In
  // place, data stays where it is as far as it can.
  void CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) override;
  void WriteMetadata() override;
  void CopyFrom(FSProcessor& source) override;

  // Makes all copies of the table equal to the active one, which may be the only one that a backup
  // holds, and the boot sector fit the partition's place. Clusters of files that were left out
  // become bad ones: what the partition holds there is lost.
  void FixupInPlace(const ResizeParameters& parameters) override;
  void SetExcludedFiles(const Bitmap& kept_files) override { kept_files_ = kept_files; }

  PartitionInfo GetInfo() const override;
  void SetPartitionInfo(const PartitionInfo& info) override;
  void SetVolumeLabel(const ResizeParameters& parameters) override;

  Bitmap GetUsedBlocks() override;
  MetadataBitmaps TakeMetadataBitmaps() override;
  Bitmap TakeExclusions() override;
  void GetIncrementalHash(IncrementalHash& hash) override;
  void TraverseFiles(FileFilter& filter, uint32_t option, bool with_hash) override;
  void SetExcludePagefiles(bool exclude) override { exclude_page_files_ = exclude; }

  // The parts of the partition in turn: what a backup needs, and copies of the table that it can do
  // without.
  NumberArray GetRegionBoundaries() override;

 protected:
  explicit FATProcessor(FileSystemKind kind);

 private:
  void Walk(const FatWalkOptions& options);
  // Takes a label as it is stored, and as text.
  void TakeLabel(const fat::ShortName& label);
  void TakeLabel(std::u16string_view text);

  void WriteLabel(bool mark_dirty);
  void CollectDigests();

  // Of a target.
  void TakeFiguresOf(const FATProcessor& source, const ResizeParameters& parameters);
  void Align(const FATProcessor* source, const ResizeParameters& parameters);
  AlignedBuffer MakeReservedArea(const FATProcessor* source);
  void StartWriting(uint64_t data_clusters);
  std::vector<uint8_t> RewriteDirectory(const FATProcessor& source, const FatPlacement& placement,
                                        uint32_t first);

  FatVolume volume_;
  FatContents contents_;  // of the last analysis
  bool has_contents_ = false;
  bool has_digests_ = false;
  Bitmap kept_files_;  // clusters
  bool exclude_page_files_ = false;
  fat::BootCode boot_code_;
  fat::ShortName label_ = fat::kBlankName;

  // Of a target.
  bool writes_label_ = false;  // into the boot sector
  bool marks_dirty_ = false;
  uint32_t hidden_sector_base_ = 0;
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
