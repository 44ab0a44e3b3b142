// NTFS. A block is a cluster.
//
// Whatever works on the volume reads its boot sector first and goes by that. The figures of a
// partition record are only passed on: a wrong one cannot make a fix-up write in the wrong place.
#pragma once

#include "fs_processors/fs_processor.h"
#include "fs_processors/ntfs/ntfs_maps.h"
#include "fs_processors/ntfs/ntfs_volume.h"

namespace resizer {

class NTFSProcessor : public FSProcessor {
 public:
  NTFSProcessor() { info_.record_count = 1; }

  FileSystemKind GetKind() const override { return FileSystemKind::kNtfs; }
  void Load() override;

  void Analyze(const AnalysisOptions& options) override;
  void AnalyzeWithSnapshot() override;

  void CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) override;
  void WriteMetadata() override;
  void CopyFrom(FSProcessor& source) override;

  // Makes the boot sector and its copy fit the partition, and removes the files that are not kept.
  void FixupInPlace(const ResizeParameters& parameters) override;
  void SetExcludedFiles(const Bitmap& kept_files) override { kept_files_ = kept_files; }

  PartitionInfo GetInfo() const override;
  void SetPartitionInfo(const PartitionInfo& info) override;
  void SetVolumeLabel(const ResizeParameters& parameters) override;

  Bitmap GetUsedBlocks() override { return std::move(maps_.used_clusters); }
  MetadataBitmaps TakeMetadataBitmaps() override { return std::move(metadata_bitmaps_); }
  Bitmap TakeExclusions() override { return kept_files_; }

  void GetIncrementalHash(IncrementalHash& hash) override;
  void TraverseFiles(FileFilter& filter, uint32_t option, bool with_hash) override;
  void SetExcludePagefiles(bool exclude) override { exclude_page_files_ = exclude; }

 private:
  void LoadMft();
  uint64_t FindBootSectorCopy();
  bool IsBootSectorCopy(uint64_t position);
  void WriteBootSectors(std::span<uint8_t> sector);
  bool StoreLabel(const std::u16string& label);
  void MarkDirty();

  NtfsVolume volume_{*this};
  NtfsMaps maps_;  // since an analysis
  MetadataBitmaps metadata_bitmaps_;
  Bitmap kept_files_;
  bool exclude_page_files_ = false;
  bool may_hide_compression_ = false;  // the figures are those of a record that does not tell it
  ResizeParameters parameters_;        // of a target
};

}  // namespace resizer
