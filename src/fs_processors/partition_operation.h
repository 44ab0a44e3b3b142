// What can be done with a whole partition. These functions make the processors, drive them, and
// release them; nobody else drives one step by step.
//
// All throw Common::Error, with exhausted memory among them. `kept_files` are the files that a
// partition holds, where it was stored without some of them (file_filter.h).
#pragma once

#include "fs_processors/fs_processor.h"

namespace resizer {

// False when no processor knows the partition's kind, or the version or a feature of what it holds;
// it may well be sound. Damage is for the operations below to find.
bool IsSupported(const PartitionInfo& info);

// Makes the partition consistent where it stands, from the figures of its record; its file system
// is not analysed. `parameters.kind` other than kNone: the record's own kind; kNone: as a raw
// partition, of which only the boot sectors are looked at.
void FixupPartition(const PartitionInfo& info, const ResizeParameters& parameters);

// The same for a partition that holds only `kept_files`; it is loaded and analysed for that.
void FixupPartitionWithExclusions(const PartitionInfo& info, const ResizeParameters& parameters,
                                  const Bitmap& kept_files);

// Fills `info` with what an analysis finds. When it fails, `info` holds what the superblock tells.
void AnalyzePartition(PartitionInfo& info, const Bitmap& kept_files = kAllFiles);

// Analyses a frozen volume, which learns on the way what a backup will read of it. The answer is
// what AnalyzePartition's figures leave out: which blocks are in use.
Bitmap AnalyzeSnapshot(Fdisk::SnapshotVolume& volume, PartitionInfo& info);

// Shows each file to `filter`. `option` is what each entry answers as its number.
void FilterFiles(const PartitionInfo& info, FileFilter& filter, uint32_t option,
                 const Bitmap& kept_files = kAllFiles);

// The partition as if its journal had been replayed; null when there is nothing to replay.
std::unique_ptr<BlockRemapDisk> GetJournalReplayDisk(const PartitionInfo& info);
// The same for an ext partition that is only read, whatever features only writers must know.
std::unique_ptr<BlockRemapDisk> GetExtReplayDisk(const PartitionPlace& place);

// Writes the label in `parameters`, and takes it into `info`. `modified` is set when this fails
// after the partition was written to.
void SetVolumeLabel(PartitionInfo& info, const ResizeParameters& parameters,
                    bool* modified = nullptr);

// The operations below make a partition of `parameters.kind` (kNone: sector by sector) where
// `target` tells, and fill `target` with its figures.

void FormatPartition(PartitionInfo& target, const ResizeParameters& parameters);

// Both may lie on one drive and overlap. Such a move cannot be cancelled, and `modified` is set
// when it fails after the first write.
void CopyPartition(PartitionInfo& target, const PartitionInfo& source,
                   const ResizeParameters& parameters, const Bitmap& kept_files = kAllFiles,
                   bool* modified = nullptr);

// What CopyPartition would make, from the source's figures alone: no drive is touched.
void CalculateTargetParameters(PartitionInfo& target, const PartitionInfo& source,
                               const ResizeParameters& parameters);

// What a backup needs to know of a partition.
struct BackupOptions {
  uint32_t entry_number = 0;     // what each entry shown to the filter answers as its number
  uint32_t hash_chunk_size = 0;  // blocks; from 2 upward, the blocks where chunks start are found
  bool exclude_page_files = false;
};
struct BackupData {
  IncrementalHash hash;  // in part filled by the caller
  MetadataBitmaps bitmaps;
  // In: the files that the partition holds. Out, with a filter: those that the filter kept.
  Bitmap kept_files;
  Bitmap used_blocks;
  NumberArray region_boundaries;
};
// `filter` may be null: all files are kept then.
void CollectBackupData(Fdisk::SnapshotVolume& volume, PartitionInfo& info, FileFilter* filter,
                       const BackupOptions& options, BackupData& data);

}  // namespace resizer
