// Puts disks and partitions of an image back where they belong, or elsewhere.
#include <algorithm>
#include <optional>
#include <utility>

#include "fs_processors/partition_operation.h"
#include "fs_processors/processor_factory.h"
#include "image_engine/reader/backup_image_reader.h"
#include "image_engine/repair_partition.h"
#include "image_engine/restore/restore_stream.h"
#include "image_engine/restore/skippable_chunks.h"
#include "image_engine/streams/disk_input_stream.h"

namespace resizer {

namespace {

// What a tracker knows of the target; nothing when it does not.
std::optional<Bitmap> AskTracker(const StoredPartition& stored, const std::string& property,
                                 Fdisk::ChangeBlockTracker* tracker) {
  // Without a tracker or a stored property there is nothing to measure changes against, and the
  // caller falls back to comparing digests.
  if (!tracker || property.empty()) return std::nullopt;
  Common::Error status;
  std::vector<Fdisk::SectorRange> changed;
  // The range starts at 0 and spans the whole stored partition, so the question is put for the
  // partition and not for the drive.
  tracker->GetChangedBlocks(status, property, {0, SectorCount(stored.stream)}, changed);
  // A tracker that fails does not end the restore. Its error is dropped here, and RestoreBySectors
  // reads the target instead.
  if (status) return std::nullopt;
  return MarkChunksOutsideRanges(stored, std::move(changed));
}

// Whether the image tells enough of its chunks to compare them with a target.
bool HasDigests(const PartitionItem& partition) {
  // Digests alone are not enough. The image must also record which blocks are present, unless it
  // was made sector by sector.
  return partition.ranges[PartitionItem::kChunkDigests].length != 0 &&
         (partition.ranges[PartitionItem::kPresentBlocks].length != 0 ||
          partition.descriptor.sector_by_sector);
}

// Chunks that both streams store in the same place are the same. So are those that the newer one
// does not store: nothing is in use there.
Bitmap MarkCommonChunks(ImageStream& newer, ImageStream& older) {
  // A chunk number means the same sectors in both streams only if all four of these values agree.
  // Otherwise the empty bitmap lets every chunk be restored.
  const ChunkGeometry& a = newer.chunk_geometry();
  const ChunkGeometry& b = older.chunk_geometry();
  if (a.blocks_per_chunk() != b.blocks_per_chunk() ||
      a.sectors_per_block() != b.sectors_per_block() || a.sector_size() != b.sector_size() ||
      a.sector_offset() != b.sector_offset()) {
    return {};
  }
  // With 10 chunks in the newer stream and 8 in the older one, the bitmap covers chunks 0 to 7, so
  // 8 and 9 are never marked as common.
  Bitmap common(std::min(newer.GetChunkCount(), older.GetChunkCount()));
  for (uint64_t chunk = 0; chunk < common.count(); ++chunk) {
    // Position and size are compared, not contents. Equal data that was stored twice at different
    // positions is therefore not marked and gets written again.
    if (!newer.IsChunkStored(chunk) ||
        (older.IsChunkStored(chunk) &&
         newer.GetChunkPosition(chunk) == older.GetChunkPosition(chunk) &&
         newer.GetChunkStoredSize(chunk) == older.GetChunkStoredSize(chunk))) {
      common.Set(chunk);
    }
  }
  return common;
}

// A device with a cache tells only now what it could not store.
void Commit(Fdisk::SimpleDisk& target) {
  if (Common::Error status = CommitDisk(target)) throw WriteError(Here(), std::move(status));
}

// Progress runs from 0 to 1000. An operation of two steps gives each its own part of that range,
// as RestoreBySectors does.
void SetReceiver(Progress& progress, const ResizeParameters& parameters, uint32_t start = 0,
                 uint32_t end = 1000) {
  progress.SetReceiver(parameters.progress, parameters.progress_counter, start, end);
}

}  // namespace

Common::Error BackupImageReaderImp::CopyDisk(uint32_t item, Fdisk::SimpleDisk& target,
                                             const WorkControl& control) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    Progress progress;
    progress.SetReceiver(control.progress, control.progress_counter);
    // The guard above is held for the whole copy, so other users of this lock wait until the disk
    // is done.
    DiskInputStream(list_.stream(), lock_, Find<DiskItem>(item))
        .CopyTo(target, control.cancel, progress);
    Commit(target);
  });
}

Common::Error BackupImageReaderImp::RestorePartitionSectors(uint32_t item,
                                                            const PartitionPlace& target,
                                                            const ResizeParameters& parameters) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    Progress progress;
    SetReceiver(progress, parameters);
    // The empty bitmap skips nothing.
    RestoreStreamToDisk(*OpenPartition(GetPartitionRecord(item)), target, {}, progress);
    Commit(*target.drive);
  });
}

// Writes only what differs between two items of the image. Common chunks are left as they are on
// the target, so the result is right only where the target already holds the older item.
Common::Error BackupImageReaderImp::RestorePartitionChanges(uint32_t newer_item,
                                                            uint32_t older_item,
                                                            const PartitionPlace& target,
                                                            const ResizeParameters& parameters) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    // With older_item below newer_item and newer_item below the count, both are valid. Items 5 and
    // 3 pass, while 5 and 5 are refused.
    if (newer_item >= GetItemCount() || older_item >= newer_item) throw CorruptIndex(Here());
    const std::unique_ptr<ImageStream> newer = OpenPartition(GetPartitionRecord(newer_item));
    // The older stream is a temporary that is gone after this line; only the newer one is read for
    // the restore.
    const Bitmap common = MarkCommonChunks(*newer, *OpenPartition(GetPartitionRecord(older_item)));
    Progress progress;
    SetReceiver(progress, parameters);
    RestoreStreamToDisk(*newer, target, common, progress);
    Commit(*target.drive);
  });
}

Common::Error BackupImageReaderImp::RestorePartitionTo(uint32_t item, PartitionInfo& target,
                                                       const ResizeParameters& parameters,
                                                       Fdisk::ChangeBlockTracker* tracker) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    if (!target.drive) {
      ThrowInternalError(Here(), "Internal error: destination drive not specified");
    }
    const PartitionItem partition = GetPartitionRecord(item);
    // With kNone the stored chunks are written as they are. Any other kind has the file system
    // copied by CopyPartition.
    if (parameters.kind == FileSystemKind::kNone) {
      RestoreBySectors(item, partition, target, parameters, tracker);
    } else {
      RestoreByFiles(partition, target, parameters);
    }
  });
}

void BackupImageReaderImp::RestoreByFiles(const PartitionItem& partition, PartitionInfo& target,
                                          const ResizeParameters& parameters) {
  const std::unique_ptr<ImageStream> stream = OpenPartition(partition);
  const uint64_t old_start = partition.info.start_sector;
  PartitionInfo source = partition.info;
  PartitionInfoFromSnapshotDrive(source, stream.get());
  // The stream begins at the partition's first sector, so positions are made relative to it. With
  // an old start of 2048, position 2054 becomes 6, and 2048 or an unset 0 becomes 0.
  for (uint64_t& position : source.boot_record_positions) {
    position = position > old_start ? position - old_start : 0;
  }
  source.cancel = target.cancel;
  CopyPartition(target, source, parameters, ReadKeptFiles(partition));
  // A boot record that lay at the old start belongs at the new one: with starts 2048 and 4096, an
  // entry of 2048 gives 4096. For an old start of 0 the loop is left out, as unset entries would
  // match, too.
  for (size_t i = 0; i < target.boot_record_positions.size() && old_start != 0; ++i) {
    if (partition.info.boot_record_positions[i] == old_start) {
      target.boot_record_positions[i] = target.start_sector;
    }
  }
}

void BackupImageReaderImp::RestoreBySectors(uint32_t item, const PartitionItem& partition,
                                            PartitionInfo& target, ResizeParameters parameters,
                                            Fdisk::ChangeBlockTracker* tracker) {
  // All work is done on this copy. The caller's target is assigned only after the commit, so it
  // keeps its values if anything throws.
  PartitionInfo restored = target;
  restored.sector_size = target.drive->GetSectorSize();
  CalculateTargetParameters(restored, partition.info, parameters);
  // These are set after the calculation, so that they hold whatever it left in them.
  restored.drive = target.drive;
  restored.start_sector = target.start_sector;
  restored.cancel = target.cancel;
  for (uint64_t& position : restored.boot_record_positions) {
    if (position != 0) position += target.start_sector;  // it was calculated without a place
  }
  const std::unique_ptr<ImageStream> stream = OpenPartition(partition);
  const Bitmap kept_files = ReadKeptFiles(partition);
  PartitionInfo source = partition.info;
  PartitionInfoFromSnapshotDrive(source, stream.get());
  const bool stays = StaysAsStored(source, partition.descriptor, kept_files);
  // From here on the kind is that of the file system being fitted, both for the check below and
  // for FixupKeptFiles. The parameters are passed by value, so the caller's stay unchanged.
  if (!stays) parameters.kind = restored.kind;
  // One that cannot be fitted to its place is refused before anything is written.
  CreateProcessor(parameters.kind);

  const StoredPartition stored{list_.stream(), *stream, partition};
  std::optional<Bitmap> skipped;
  uint32_t progress_start = 0;
  // Skipping needs a request for it, digests in the image and equal sector sizes on both sides.
  // Otherwise skipped stays empty and everything is written.
  if (parameters.incremental_restore && HasDigests(partition) &&
      stream->GetSectorSize() == restored.sector_size) {
    std::string property;
    if (Common::Error error = ReadPartitionProperty(item, property)) throw error;
    // The tracker is asked first because its answer saves reading the target.
    skipped = AskTracker(stored, property, tracker);
    if (!skipped) {
      // Comparing takes the first half of the progress and leaves 500 to 1000 for the restore.
      // With an answer from the tracker, the restore has the whole range.
      progress_start = 500;
      Progress progress;
      SetReceiver(progress, parameters, 0, progress_start);
      skipped = MarkChunksMatchingTarget(stored, restored, progress);
    }
  }
  {
    Progress progress;
    SetReceiver(progress, parameters, progress_start);
    // Only the copy in place is shortened; restored keeps its full sector count for the caller.
    PartitionPlace place = restored;
    // Behind a file system that is fitted to its place, nothing of the old one means anything.
    if (!stays) place.sector_count = restored.file_system_sectors;
    RestoreStreamToDisk(*stream, place, skipped.value_or(Bitmap()), progress);
  }
  // The fixup works on the file system that the stream has just put on the target, so it has to
  // follow the restore and precede the commit.
  FixupKeptFiles(restored, parameters, kept_files);
  Commit(*target.drive);
  target = std::move(restored);
}

Common::Error BackupImageReaderImp::FixupRestoredPartition(uint32_t item,
                                                           const PartitionInfo& target,
                                                           const ResizeParameters& parameters) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    const PartitionItem partition = GetPartitionRecord(item);
    // The fixup relies on what the image stores about the partition, so a target whose file system
    // has another kind or size is refused before anything is written.
    if (partition.info.kind != target.kind) throw InvalidFileSystem(Here());
    if (partition.info.file_system_sectors != target.file_system_sectors) {
      throw ResizeImpossible(Here());
    }
    FixupKeptFiles(target, parameters, ReadKeptFiles(partition));
    Commit(*target.drive);
  });
}

}  // namespace resizer
