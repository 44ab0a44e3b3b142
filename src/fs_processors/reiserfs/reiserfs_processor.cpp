/*
 * Connects the general interface of a partition with ReiserVolume, which does the reading of
 * bitmap, tree and journal. The layout travels between processors as plain partition figures:
 * GetInfo adds the format to them, and SetPartitionInfo builds a layout from them again. Methods
 * that need the bitmap or the journal have the volume read it first.
 */
#include "fs_processors/reiserfs/reiserfs_processor.h"

#include <algorithm>
#include <bit>

#include "fs_processors/errors.h"
#include "fs_processors/volume_label.h"

namespace resizer {

void ReiserFSProcessor::Analyze(const AnalysisOptions& options) {
  volume_.ReadBitmap();
  if (options.quick) return;
  if (!options.previous) return volume_.WalkTree();
  // Assigns just the counts within info_ and leaves its other fields alone, which spares a walk of
  // the tree.
  static_cast<FileCounts&>(info_) = *options.previous;
  info_.bad_blocks = options.previous->bad_blocks;
  info_.smallest_sector_count = options.previous->smallest_sector_count;
}

PartitionInfo ReiserFSProcessor::GetInfo() const {
  PartitionInfo info = FSProcessor::GetInfo();
  info.feature_flags = volume_.layout().is_35 ? PartitionInfo::kReiserFs35 : 0;
  return info;
}

void ReiserFSProcessor::SetPartitionInfo(const PartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  reiserfs::Layout layout;
  layout.block_count = info.block_count;
  layout.journal_size = info.journal_blocks;
  layout.is_35 = (info.feature_flags & PartitionInfo::kReiserFs35) != 0;
  const uint64_t block_size = uint64_t{info.block_size} * info.sector_size;
  // Comparing the block count with its stored copy catches one that does not fit the layout's
  // field. Blocks of 8 sectors of 512 bytes pass; 3 sectors make 1536 bytes, which is no power of
  // two.
  const bool possible = std::has_single_bit(block_size) && block_size >= 512 &&
                        block_size <= 8192 && info.block_count == layout.block_count &&
                        info.journal_blocks < info.block_count;
  // Nothing is done with a partition on a drive that needs more than its place.
  if (!possible && !info_.drive) {
    ThrowInternalError(Here(), "Internal error: invalid generic partition information");
  }
  // The volume keeps its former layout in this case.
  if (!possible) return;
  layout.block_size = block_size;
  volume_.SetLayout(layout);
}

void ReiserFSProcessor::SetVolumeLabel(const ResizeParameters& parameters) {
  // Format 3.5 is refused even when no label is to be set, because this test comes first.
  if (volume_.layout().is_35) throw UnableToSetVolumeLabel(Here());
  if (!parameters.set_label) return;
  ResetCancelFlag();
  volume_.ReplayJournal();  // it may hold the old label
  AlignedBuffer superblock(volume_.layout().block_size);
  const uint64_t number = volume_.layout().SuperblockBlock();
  // The whole block is read and written back, so that nothing but the 16 bytes of the label
  // changes.
  volume_.ReadBlocks(std::span(&number, 1), superblock.data());
  WideToUtf8Label(parameters.label, {superblock.data() + reiserfs::superblock::kLabel, 16});
  WriteBlock(number, superblock);
  info_.label = parameters.label;
}

void ReiserFSProcessor::WriteBlock(uint64_t number, const AlignedBuffer& block) {
  WriteBlockList(std::span(&number, 1), block.data());
}

Bitmap ReiserFSProcessor::GetUsedBlocks() {
  volume_.ReadBitmap();
  Bitmap used = volume_.used();
  const reiserfs::Layout& layout = volume_.layout();
  // The blocks before the first free area and the bitmap blocks of later groups are added to a
  // copy, so the volume's own bitmap stays as it was read.
  used.SetRange(0, layout.FirstFreeArea(), true);
  for (uint32_t group = 1; group < layout.BitmapBlocks(); ++group) {
    used.Set(layout.BitmapBlock(group));
  }
  return used;
}

std::unique_ptr<BlockRemapDisk> ReiserFSProcessor::GetJournalReplayDisk() {
  volume_.ReadJournal();
  // With nothing to replay there is no disk to present, and the caller gets null.
  if (volume_.journal().table.entries().empty()) return nullptr;
  return MakeReiserReplayDisk(info_, volume_.layout(), volume_.journal());
}

}  // namespace resizer
