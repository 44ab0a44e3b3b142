// ReiserFS 3.5 and 3.6.
//
// To be mounted, such a partition is presented as it was stored, with its journal: whoever mounts
// it replays that.
#pragma once

#include "fs_processors/fs_processor.h"
#include "fs_processors/reiserfs/reiserfs_volume.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

class ReiserPlacement;

class ReiserFSProcessor : public FSProcessor {
 public:
  ReiserFSProcessor() : volume_(*this) {}

  FileSystemKind GetKind() const override { return FileSystemKind::kReiserFs; }
  void Load() override { volume_.Load(); }
  void Analyze(const AnalysisOptions& options) override;

  // A copy has blocks of its source's size. In place, what can stay does.
  void CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) override;
  void WriteMetadata() override;
  void CopyFrom(FSProcessor& source) override;

  PartitionInfo GetInfo() const override;
  void SetPartitionInfo(const PartitionInfo& info) override;
  // Format 3.5 has no label.
  void SetVolumeLabel(const ResizeParameters& parameters) override;

  Bitmap GetUsedBlocks() override;
  std::unique_ptr<BlockRemapDisk> GetJournalReplayDisk() override;

 private:
  // reiserfs_target.cpp
  reiserfs::Layout LayOutNew(const ResizeParameters& parameters) const;
  reiserfs::Layout LayOutCopy(const ReiserFSProcessor& source, const ResizeParameters& parameters);
  void TakeFiguresOf(const ReiserFSProcessor& source, const ResizeParameters& parameters);
  void StartWriting(uint64_t blocks);
  void WriteRootNode(uint32_t root);
  void WriteBitmap(const Bitmap& used);
  void WriteJournal(const uint8_t* superblock);
  void MoveBlocks(const ReiserVolume& source, const ReiserPlacement& placement);
  void WriteBlock(uint64_t number, const AlignedBuffer& block);

  ReiserVolume volume_;
};

}  // namespace resizer
