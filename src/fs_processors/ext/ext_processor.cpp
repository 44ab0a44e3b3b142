/*
 * Takes one ext file system through loading, analysis, copying and fix-up, with the work on blocks
 * left to volume_ and free functions and the results gathered in info_. Work on the files begins
 * with Replay, whose result stays in replayed_ until a new load or until it is handed out. Analyze
 * leaves usage_ behind, which the target's processor reads in CopyFrom. A target has to be laid
 * out by CalculateParameters before WriteMetadata or CopyFrom can fill it. A selection in
 * kept_files_ changes what is analysed, listed as used, hashed and fixed up.
 */
#include "fs_processors/ext/ext_processor.h"

#include <algorithm>
#include <ctime>
#include <limits>

#include "fs_processors/errors.h"
#include "fs_processors/ext/analysis.h"
#include "fs_processors/ext/backup_blocks.h"
#include "fs_processors/ext/copy_pass.h"
#include "fs_processors/ext/file_selection.h"
#include "fs_processors/ext/new_file_system.h"
#include "fs_processors/ext/selection_fixup.h"
#include "fs_processors/volume_label.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace superblock = ext::superblock;

void ExtProcessor::Load() {
  info_.file_system_sectors = info_.sector_count;
  // An earlier replay belongs to what was loaded before, so the next Replay has to run again.
  replayed_.reset();
  volume_.Load(kind_, info_.sector_count);
  TakeFigures();
}

// Takes no figures for info_; they come with Replay.
void ExtProcessor::LoadForReading() {
  replayed_.reset();
  volume_.LoadForReading(info_.sector_count);
}

void ExtProcessor::TakeFigures() {
  const ext::Superblock& superblock = volume_.superblock();
  const ext::Geometry& geometry = volume_.geometry();
  info_.block_size = volume_.BlockSectors();
  info_.block_count = geometry.block_count;
  // The superblock's sums may be anything.
  info_.free_blocks = std::min(superblock.Get(superblock::kFreeBlocks), info_.block_count);
  info_.file_system_sectors = info_.block_count * info_.block_size;
  info_.label = Utf8ToWideLabel(superblock.VolumeName());
  std::ranges::copy(superblock.Identifier(), info_.volume_identifier.begin());

  info_.feature_flags = GetExtFeatureFlags(superblock);
  info_.record_size = geometry.inode_size;
  info_.record_count = geometry.InodeCount();
  info_.free_records = std::min(superblock.Get(superblock::kFreeInodes), geometry.InodeCount());
  info_.bytes_per_inode = static_cast<uint32_t>(std::min<uint64_t>(
      uint64_t{geometry.blocks_per_group} * geometry.block_size / geometry.inodes_per_group,
      std::numeric_limits<uint32_t>::max()));
  // The free blocks are only about right while the file system is in use.
  const uint64_t not_data =
      std::min(info_.free_blocks + geometry.CountFixedMetadata(), info_.block_count);
  info_.ext.used_data_blocks = info_.block_count - not_data;
}

// Callers may ask for this as often as they like, since a kept result ends it at once. The figures
// are taken again from what volume_ holds after the replay.
void ExtProcessor::Replay() {
  if (replayed_) return;
  volume_.LoadGroupDescriptors();
  replayed_ = ReplayJournal(volume_);
  TakeFigures();
  if (KeepsAll(kept_files_)) return;
  // A selection needs a bit for every inode. A longer one is cut to the inode count, so that 8200
  // bits for 8192 inodes lose the last 8.
  if (kept_files_.count() < info_.record_count) throw CorruptImage(Here());
  kept_files_.Shrink(info_.record_count);
}

void ExtProcessor::Analyze(const AnalysisOptions& options) {
  // The quick way leaves the journal unreplayed and usage_ untouched, so it does not prepare a
  // copy. It finds out the size of the journal, once by itself and once with the blocks that map
  // it.
  if (options.quick) {
    volume_.LoadGroupDescriptors();
    if (volume_.JournalInode() != ext_inodes::kNone) {
      const uint64_t blocks = MapJournal(volume_).mapped_blocks();
      info_.journal_blocks = blocks;
      info_.ext.journal_blocks_with_indirect = static_cast<uint32_t>(
          blocks + CountMappingBlocks(blocks, volume_.block_size(),
                                      volume_.superblock().Has(ext::kExtents)));
    }
    return;
  }
  Replay();
  // An earlier analysis counts as a check only when no files are left out now.
  const bool was_checked = options.previous != nullptr && KeepsAll(kept_files_);
  usage_ = AnalyzeVolume(volume_, {.kept_files = kept_files_, .was_checked = was_checked});
  TakeUsage();
}

void ExtProcessor::TakeUsage() {
  const ExtUsage::Figures& found = usage_->figures;
  // Assigns just the FileCounts part of info_; its other members stay.
  static_cast<FileCounts&>(info_) = found;
  // Counted from the inodes found in use, in place of the superblock's own sum that TakeFigures
  // took.
  info_.free_records = info_.record_count - usage_->inodes.CountSetBits();
  info_.bad_blocks = found.bad_blocks;
  info_.smallest_sector_count = found.highest_block * info_.block_size;
  info_.journal_blocks = found.journal_blocks;
  info_.ext.used_data_blocks = found.used_data_blocks;
  info_.ext.journal_blocks_with_indirect =
      static_cast<uint32_t>(found.journal_blocks_with_indirect);
  info_.ext.has_large_files = found.has_large_files;
  info_.ext.has_huge_files = found.has_huge_files;
  info_.analysis_flags = (found.has_lost_blocks ? PartitionInfo::kLostClusters : 0) |
                         (found.has_irregular_link ? PartitionInfo::kExtFinding : 0);
}

// Where both share a drive, a block of one has to be a block of the other.
void ExtProcessor::AlignTo(const FSProcessor& source, const ResizeParameters& parameters) {
  if (!Overlaps(source)) return;
  if (source.info().bad_blocks != 0) throw BadBlocks(Here());
  const uint64_t block_size = source.info().block_size;
  // How far the start must move up to have the source's remainder. With blocks of 8 sectors, a
  // source at 2051 and a target at 4096 give (3 + 8 - 0) % 8 = 3, and 4099 leaves 3 as well.
  // Adding a block first keeps the difference from going below zero.
  const uint64_t ahead =
      (source.info().start_sector % block_size + block_size - info_.start_sector % block_size) %
      block_size;
  if (ahead == 0) return;
  // The start may not move in a fixed layout, and at least one sector has to remain after the
  // move.
  if (parameters.fixed_layout || info_.start_sector == 0 || info_.sector_count <= ahead) {
    throw ResizeImpossible(Here());
  }
  info_.start_sector += ahead;
  info_.sector_count -= ahead;
}

void ExtProcessor::CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) {
  ExtSource from;
  if (source) {
    from.kind = source->GetKind();
    from.info = &source->info();
    // Has to come before the layout, because it may move the start and shorten the partition.
    AlignTo(*source, parameters);
    const auto* other = dynamic_cast<const ExtProcessor*>(source);
    if (other && other->usage_) from.superblock = &other->volume_.superblock();
  }
  // Where the target will begin is not known without a drive: the copy may have to move it.
  const uint64_t spare = source && !info_.drive ? source->info().block_size - 1 : 0;
  if (info_.sector_count <= spare) throw FormatImpossible(Here());
  target_ = LayOutTarget(kind_, parameters, info_.sector_count - spare, info_.sector_size,
                         source ? &from : nullptr);
  // Replaces nearly the whole of info_, the label included, so the new label is set after it.
  // FillSuperblock then writes label and identifier into the target's superblock, from which
  // Create and TakeFigures go on.
  if (source) TakeFilesOf(source->info(), parameters);
  if (parameters.set_label) info_.label = parameters.label.substr(0, kLongestLabel);
  FillSuperblock();
  volume_.Create(target_->superblock, target_->geometry);
  TakeFigures();
  info_.file_system_sectors += spare;
  // TakeFigures does not touch the journal's figures. Without a journal they become 0, a new
  // journal brings its own, and otherwise those taken over from the source stay.
  if (!target_->superblock.Has(ext::kJournal)) {
    info_.journal_blocks = info_.ext.journal_blocks_with_indirect = 0;
  } else if (target_->new_journal_blocks != 0) {
    info_.journal_blocks = target_->new_journal_blocks;
    info_.ext.journal_blocks_with_indirect =
        target_->new_journal_blocks + target_->new_journal_mapping;
  }
}

// All figures that a copy does not change.
void ExtProcessor::TakeFilesOf(const PartitionInfo& source, const ResizeParameters& parameters) {
  // The assignment below overwrites the target's own place too, so it is saved here and put back.
  const PartitionPlace place = info_;
  const std::array<uint8_t, 16> own_identifier = info_.volume_identifier;
  info_ = source;
  static_cast<PartitionPlace&>(info_) = place;
  info_.bad_blocks = 0;
  // Without a new identifier the copy keeps that of the source.
  if (parameters.new_identifier) info_.volume_identifier = own_identifier;
}

void ExtProcessor::FillSuperblock() {
  ext::Superblock& superblock = target_->superblock;
  WideToUtf8Label(info_.label, superblock.VolumeName());
  std::ranges::copy(info_.volume_identifier, &superblock.bytes[superblock::kIdentifier]);
  const auto now = static_cast<uint32_t>(std::time(nullptr));
  for (const auto& time :
       {superblock::kMountTime, superblock::kWriteTime, superblock::kCheckTime}) {
    superblock.Set(time, now);
  }
  // TakeFigures reads these two back from volume_, so they have to be set before Create.
  superblock.Set(superblock::kFreeBlocks, target_->free_blocks);
  superblock.Set(superblock::kFreeInodes, target_->free_inodes);
}

void ExtProcessor::WriteMetadata() {
  // Progress is counted in sectors of used blocks. FinishTarget ends at the same measure.
  const uint64_t used = info_.block_count - info_.free_blocks;
  progress_.Start(used * info_.block_size, info_.sector_size);
  WriteNewFileSystem(volume_, *target_);
  FinishTarget();
}

void ExtProcessor::CopyFrom(FSProcessor& source) {
  auto* other = dynamic_cast<ExtProcessor*>(&source);
  // The source must be an ext file system whose full analysis has run, for that leaves both usage_
  // and replayed_, and this target must have been laid out.
  if (!other || !other->usage_ || !target_) throw ResizeImpossible(Here());
  volume_.boot_block() = other->volume_.boot_block();
  CopyFileSystem({.source = other->volume_,
                  .usage = *other->usage_,
                  .replayed = *other->replayed_,
                  .target = volume_,
                  .layout = *target_,
                  .overlap = Overlaps(source)});
  FinishTarget();
}

// Brings the progress to its end from the final figures, whatever was reported on the way.
void ExtProcessor::FinishTarget() {
  TakeFigures();
  const uint64_t used = info_.block_count - info_.free_blocks;
  progress_.Update(used * info_.block_size);
}

void ExtProcessor::FixupInPlace(const ResizeParameters&) {
  Load();
  // With a selection KeepOnly does the whole fix-up, and the group heads below are not written
  // from here.
  if (!KeepsAll(kept_files_)) return KeepOnly(volume_, kept_files_);
  volume_.LoadGroupDescriptors();
  // A backup leaves out what no inode uses yet.
  volume_.descriptors().ClearInodeTableZeroed();
  volume_.WriteAllGroupHeads();
}

void ExtProcessor::SetVolumeLabel(const ResizeParameters& parameters) {
  if (!parameters.set_label) return;
  Load();
  ext::Superblock& superblock = volume_.superblock();
  // Replaying the journal later could put an older superblock over the one with the new label.
  if (superblock.Has(ext::kNeedsRecovery)) throw UnfinishedTransactions(Here());
  ResetCancelFlag();
  info_.label = parameters.label.substr(0, kLongestLabel);
  WideToUtf8Label(info_.label, superblock.VolumeName());

  // The superblock need not fill whole sectors, so they are read, changed and written back. A
  // superblock at bytes 1024 to 2047 lies in sectors 2 and 3 of 512 bytes, but in sector 0 of 4096
  // bytes at offset 1024, where the bytes around it must survive.
  const uint64_t first = ext::Superblock::kPosition / info_.sector_size;
  const uint64_t last =
      (ext::Superblock::kPosition + ext::Superblock::kSize - 1) / info_.sector_size;
  AlignedBuffer sectors((last - first + 1) * info_.sector_size);
  ReadSectors(first, last - first + 1, sectors.data());
  std::ranges::copy(superblock.bytes,
                    sectors.data() + ext::Superblock::kPosition % info_.sector_size);
  WriteSectors(first, last - first + 1, sectors.data());
}

std::unique_ptr<BlockRemapDisk> ExtProcessor::GetJournalReplayDisk() {
  Replay();
  // The result is moved out and replayed_ left empty, so the next call that needs it replays the
  // journal again.
  return MakeReplayDisk(volume_, *std::exchange(replayed_, {}));
}

Bitmap ExtProcessor::GetUsedBlocks() {
  Replay();
  return KeepsAll(kept_files_) ? FindUsedBlocks(volume_) : FindBlocksOf(volume_, kept_files_);
}

Bitmap ExtProcessor::GetUsedBlocksWithSnapshot() {
  auto* snapshot = dynamic_cast<Fdisk::SnapshotVolume*>(info_.drive);
  // The snapshot is asked only when every file is kept and the journal has nothing to replay. That
  // is why loading the descriptors is enough below, without Replay.
  if (!snapshot || !KeepsAll(kept_files_) || volume_.superblock().Has(ext::kNeedsRecovery)) {
    return GetUsedBlocks();
  }
  volume_.LoadGroupDescriptors();
  return FindUsedBlocks(volume_, *snapshot);
}

void ExtProcessor::TraverseFiles(FileFilter& filter, uint32_t option, bool) {
  Replay();
  // The earlier selection goes in as well, and the result takes its place.
  kept_files_ = SelectFiles(volume_, filter, option, kept_files_);
}

// Hands out a copy; the selection stays in force here.
Bitmap ExtProcessor::TakeExclusions() { return kept_files_; }

void ExtProcessor::GetIncrementalHash(IncrementalHash& hash) {
  Replay();
  HashOptions options;
  options.chunk_size = hash_chunk_size_;
  options.journal_blocks = replayed_->log;
  if (dynamic_cast<Fdisk::SnapshotVolume*>(info_.drive)) {
    options.without_digest = QuerySnapshotHash();
  }
  // Lives until the end of the method, as options keeps a pointer to it while HashFiles runs.
  const Bitmap inodes = KeepsAll(kept_files_) ? FindFiles(volume_) : kept_files_;
  options.inodes = &inodes;
  metadata_bitmaps_ = HashFiles(volume_, options, hash);
}

MetadataBitmaps ExtProcessor::TakeMetadataBitmaps() {
  // The bitmaps can be taken once for each GetIncrementalHash, because taking them empties the
  // member.
  if (!metadata_bitmaps_) {
    ThrowInternalError(Here(),
                       "Internal error: fs metadata bitmap wasn't collected during "
                       "GetIncrementalHash()");
  }
  return *std::exchange(metadata_bitmaps_, {});
}

}  // namespace resizer
