// ext2, ext3 and ext4: one file system, which grew by features. A partition is of the first kind
// that knows all of its features.
//
// Whatever works on the partition reads its superblock first and goes by that. The figures of a
// partition record are only passed on: a wrong one cannot make a fix-up write in the wrong place.
#pragma once

#include <optional>

#include "fs_processors/ext/ext_kinds.h"
#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/ext/journal.h"
#include "fs_processors/ext/target_layout.h"
#include "fs_processors/ext/usage.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

class ExtProcessor : public FSProcessor {
 public:
  FileSystemKind GetKind() const override { return kind_; }
  void Load() override;
  // The same for a partition that is only read, whatever its ext kind: GetJournalReplayDisk() may
  // follow, and nothing else.
  void LoadForReading();

  // The quick form only looks at the journal.
  void Analyze(const AnalysisOptions& options) override;

  void CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) override;
  void WriteMetadata() override;
  void CopyFrom(FSProcessor& source) override;

  // Writes the superblock and the group descriptors anew, with all their copies. A journal stays as
  // it is, to be replayed at the next mount. After SetExcludedFiles the journal is replayed, and
  // only the kept files remain.
  void FixupInPlace(const ResizeParameters& parameters) override;
  // A bit for each inode.
  void SetExcludedFiles(const Bitmap& kept_files) override { kept_files_ = kept_files; }

  // UnfinishedTransactions when a journal waits to be replayed: it might bring the old label back.
  void SetVolumeLabel(const ResizeParameters& parameters) override;

  std::unique_ptr<BlockRemapDisk> GetJournalReplayDisk() override;

  // After TraverseFiles, what belongs to the files that it kept.
  Bitmap GetUsedBlocks() override;
  Bitmap GetUsedBlocksWithSnapshot() override;
  void TraverseFiles(FileFilter& filter, uint32_t option, bool with_hash) override;
  Bitmap TakeExclusions() override;
  void GetIncrementalHash(IncrementalHash& hash) override;
  MetadataBitmaps TakeMetadataBitmaps() override;

 protected:
  explicit ExtProcessor(FileSystemKind kind) : kind_(kind) {}

 private:
  void TakeFigures();
  void TakeUsage();
  void Replay();
  void TakeFilesOf(const PartitionInfo& source, const ResizeParameters& parameters);
  void FillSuperblock();
  void FinishTarget();
  void AlignTo(const FSProcessor& source, const ResizeParameters& parameters);

  const FileSystemKind kind_;
  ExtVolume volume_{*this};
  std::optional<JournalEnd> replayed_;  // since Replay
  Bitmap kept_files_;                   // given by SetExcludedFiles, or chosen by TraverseFiles
  std::optional<ExtUsage> usage_;       // since Analyze
  std::optional<ExtTarget> target_;     // since CalculateParameters
  std::optional<MetadataBitmaps> metadata_bitmaps_;
};

class Ext2fsProcessor : public ExtProcessor {
 public:
  Ext2fsProcessor() : ExtProcessor(FileSystemKind::kExt2) {}
};

class Ext3fsProcessor : public ExtProcessor {
 public:
  Ext3fsProcessor() : ExtProcessor(FileSystemKind::kExt3) {}
};

class Ext4fsProcessor : public ExtProcessor {
 public:
  Ext4fsProcessor() : ExtProcessor(FileSystemKind::kExt4) {}
};

}  // namespace resizer
