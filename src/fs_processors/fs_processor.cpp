/*
 * Holds what the processors of all file systems share: the place on a drive, the figures of the
 * partition, and the transfer of sectors and blocks. SetPlacement sets the place and the bounds,
 * and every read or write of sectors or blocks then ends in Transfer, which checks them and counts
 * what was written. That count feeds the progress and is compared with the expected total in
 * FinishCopy. Many operations only throw here. The snapshot methods need a drive that is a
 * snapshot volume.
 */
#include "fs_processors/fs_processor.h"

#include <algorithm>

#include "fs_formats/fat/boot_sector.h"
#include "fs_processors/block_runs.h"
#include "fs_processors/errors.h"
#include "kernel/random.h"

namespace resizer {

FSProcessor::FSProcessor() {
  info_.sector_count = 1;
  info_.file_system_sectors = 1;
  // With blocks of one sector, block and sector numbers are the same until a file system gives its
  // own size.
  info_.block_size = 1;
  info_.directory_count = 1;  // the root
  GenerateRandom(info_.volume_identifier, false);
}

void FSProcessor::Analyze(const AnalysisOptions&) { throw UnsupportedFS(Here()); }

void FSProcessor::AnalyzeWithSnapshot() {
  // The snapshot gets the block layout before the analysis starts, so info_ must hold the block
  // size and count by then.
  QuerySnapshot(
      {.first_sector = 0, .block_size = info_.block_size, .block_count = info_.block_count}, false);
  Analyze({});
}

void FSProcessor::CalculateParameters(const ResizeParameters&, FSProcessor*) {
  throw UnsupportedFS(Here());
}

void FSProcessor::WriteMetadata() { throw UnsupportedFS(Here()); }

void FSProcessor::CopyFrom(FSProcessor&) { throw UnsupportedFS(Here()); }

// Does nothing instead of throwing, so it can be called where no fixup is needed.
void FSProcessor::FixupInPlace(const ResizeParameters&) {}

void FSProcessor::SetExcludedFiles(const Bitmap&) {
  ThrowInternalError(Here(), "Internal error: file filtering not supported");
}

PartitionInfo FSProcessor::GetInfo() const {
  PartitionInfo info = info_;
  // Kind and total are filled in on the copy only; info_ itself is not brought up to date.
  info.kind = GetKind();
  info.total_sectors = info.file_system_sectors;
  return info;
}

void FSProcessor::SetPartitionInfo(const PartitionInfo& info) {
  // A record without a drive has no place that it must fit. One with a drive must agree with the
  // sector size and the room of this partition.
  const bool fits_placement = !info_.drive || (info.sector_size == info_.sector_size &&
                                               info.file_system_sectors <= info_.sector_count);
  if (info.sector_size == 0 || info.file_system_sectors == 0 ||
      info.file_system_sectors > info.sector_count || !fits_placement || info.block_size == 0 ||
      info.block_count == 0) {
    ThrowInternalError(Here(), "Internal error: invalid generic partition information");
  }
  // Keeps this partition's own place while the figures are replaced as a whole below. Only the
  // sector size comes from the record, and the boot record positions do if there is no drive.
  PartitionPlace place = info_;
  place.sector_size = info.sector_size;
  if (!place.drive) place.boot_record_positions = info.boot_record_positions;
  info_ = info;
  static_cast<PartitionPlace&>(info_) = place;
  info_.valid = false;
  info_.error = {};
  // Nothing that is done with a record alone needs these two, so an archive whose figures
  // contradict each other can still be mounted. They count as unknown then.
  if (info.bad_blocks > info.block_count || info.free_blocks > info.block_count - info.bad_blocks) {
    info_.free_blocks = 0;
    info_.bad_blocks = 0;
  }
}

void FSProcessor::SetVolumeLabel(const ResizeParameters&) { throw UnableToSetVolumeLabel(Here()); }

Bitmap FSProcessor::GetUsedBlocks() { throw UnsupportedFS(Here()); }

MetadataBitmaps FSProcessor::TakeMetadataBitmaps() {
  ThrowInternalError(Here(), "Internal error: incremental hash not supported");
}

Bitmap FSProcessor::TakeExclusions() {
  ThrowInternalError(Here(), "Internal error: file filtering not supported");
}

void FSProcessor::GetIncrementalHash(IncrementalHash&) {
  ThrowInternalError(Here(), "Internal error: incremental hash not supported");
}

NumberArray FSProcessor::GetRegionBoundaries() {
  NumberArray one_region;
  one_region.Init(1, 0);
  return one_region;
}

void FSProcessor::TraverseFiles(FileFilter&, uint32_t, bool) {
  ThrowInternalError(Here(), "Internal error: file filtering not supported");
}

void FSProcessor::SetPlacement(const PartitionPlace& place, ProgressCallback* progress,
                               uint64_t* progress_counter) {
  // A size of 0 means that the drive is to be asked. Without a drive the caller has to give one.
  const uint32_t sector_size =
      place.sector_size == 0 && place.drive ? place.drive->GetSectorSize() : place.sector_size;
  if (sector_size == 0) {
    ThrowInternalError(Here(), "Internal error: sector size not specified");
  }
  if (place.drive && place.drive->GetSectorSize() != sector_size) {
    ThrowInternalError(Here(), "Internal error: sector size does not match in SetPlacement");
  }
  // The sum wraps if the partition would end beyond 64 bits. Transfer adds positions to the start
  // without a check of its own and relies on this.
  if (place.start_sector + place.sector_count < place.start_sector)
    throw InvalidPartitionSize(Here());

  static_cast<PartitionPlace&>(info_) = place;
  // The place may have brought a 0, which is replaced by the size found above.
  info_.sector_size = sector_size;
  // The file system counts as filling the partition until its real size is read. Transfer takes
  // this figure as its limit.
  info_.file_system_sectors = place.sector_count;
  progress_.SetReceiver(progress, progress_counter);
}

void FSProcessor::ReadSectors(uint64_t position, uint64_t count, void* buffer) {
  Transfer(Fdisk::IoOperation::kRead, position, count, buffer);
}

void FSProcessor::WriteSectors(uint64_t position, uint64_t count, const void* buffer) {
  Transfer(Fdisk::IoOperation::kWrite, position, count, const_cast<void*>(buffer));
}

void FSProcessor::ReadBlockList(std::span<const uint64_t> blocks, void* buffer) {
  TransferBlocks(Fdisk::IoOperation::kRead, blocks, static_cast<uint8_t*>(buffer));
}

void FSProcessor::WriteBlockList(std::span<const uint64_t> blocks, const void* buffer) {
  TransferBlocks(Fdisk::IoOperation::kWrite, blocks,
                 static_cast<uint8_t*>(const_cast<void*>(buffer)));
  // Only written sectors count as progress, so reading a list reports nothing.
  UpdateProgress();
}

void FSProcessor::UpdateProgress() {
  // The counter is read under the lock as well. Otherwise two threads could read 100 and 200 and
  // report them in the wrong order.
  const std::lock_guard lock(progress_mutex_);  // so that it never goes back
  progress_.Update(written_sectors_);
}

void FSProcessor::TransferBlocks(Fdisk::IoOperation operation, std::span<const uint64_t> blocks,
                                 uint8_t* buffer) {
  const uint64_t block_bytes = uint64_t{info_.block_size} * info_.sector_size;
  ForEachRun(blocks, [&](uint64_t first, uint64_t length, uint64_t index) {
    uint64_t position = 0;
    // A product that overflows could wrap to a position inside the partition. The largest number
    // makes Transfer refuse it instead.
    if (__builtin_mul_overflow(first, info_.block_size, &position)) position = ~uint64_t{0};
    // With 8 sectors to a block, blocks 5, 6 and 9 become 16 sectors at 40 and 8 sectors at 72,
    // the latter two blocks into the buffer.
    Transfer(operation, position, length * info_.block_size, buffer + index * block_bytes);
  });
}

void FSProcessor::Transfer(Fdisk::IoOperation operation, uint64_t position, uint64_t count,
                           void* buffer) {
  const bool write = operation == Fdisk::IoOperation::kWrite;
  // The count is checked first so that the subtraction cannot wrap. With 1000 sectors, a transfer
  // of 8 may start at 992 at the latest.
  if (!info_.drive || count > info_.file_system_sectors ||
      position > info_.file_system_sectors - count) {
    ThrowInternalError(Here(), write ? "Internal error: attempt to write outside partition"
                                     : "Internal error: attempt to read outside partition");
  }
  // The address itself must be a multiple of the sector size, which an ordinary allocation does
  // not ensure.
  if (reinterpret_cast<uintptr_t>(buffer) % info_.sector_size != 0) {
    ThrowInternalError(
        Here(), write ? "Internal error: unaligned write" : "Internal error: unaligned read");
  }

  Common::Error status;
  info_.drive->Io(status, operation, info_.start_sector + position, buffer, count);
  if (status && write) throw WriteError(Here(), std::move(status));
  if (status) throw ReadError(Here(), std::move(status));
  if (write) written_sectors_ += count;
  // Asked after the transfer, so a cancelled run has finished and counted its last one. Relaxed
  // order will do, as only the flag itself matters here.
  if (info_.cancel && info_.cancel->load(std::memory_order_relaxed)) throw Canceled(Here());
}

void FSProcessor::SetPlaceInBootSector(uint8_t* sector, uint32_t hidden_sector_base) const {
  using namespace fat::boot_sector;  // NTFS has these fields, too
  const Fdisk::DiskGeometry& geometry = info_.drive->GetGeometry();
  kSectorsPerTrack.Set(sector, geometry.sectors_per_track);
  // Heads count from 0, so a highest head of 254 is stored as 255. A drive must be set, as the
  // geometry is its own.
  kHeads.Set(sector, geometry.highest_head + 1);
  kHiddenSectors.Set(sector, static_cast<uint32_t>(info_.start_sector) - hidden_sector_base);
}

bool FSProcessor::SharesDriveWith(const FSProcessor& other) const {
  // Two processors without a drive do not count as sharing one.
  return info_.drive && info_.drive == other.info_.drive;
}

bool FSProcessor::Overlaps(const FSProcessor& other) const {
  const PartitionInfo& theirs = other.info_;
  return SharesDriveWith(other) &&
         info_.start_sector < theirs.start_sector + theirs.file_system_sectors &&
         theirs.start_sector < info_.start_sector + info_.file_system_sectors;
}

void FSProcessor::FinishCopy() {
  // Skipped sectors were part of the count made beforehand, so they have to be added to those
  // written. The last report then shows the full total.
  if (written_sectors_ + skipped_sectors_ != counted_sectors_) {
    ThrowInternalError(Here(), "Internal error: number of copied sectors differs from counted");
  }
  progress_.Update(counted_sectors_);
}

Fdisk::SnapshotVolume& FSProcessor::snapshot() const {
  // The cast also gives null when there is no drive, so both cases end in the same error.
  auto* volume = dynamic_cast<Fdisk::SnapshotVolume*>(info_.drive);
  if (!volume) ThrowInternalError(Here(), "Internal error: drive is not a snapshot volume");
  return *volume;
}

void FSProcessor::QuerySnapshot(const Fdisk::BlockLayout& layout, bool prepare) {
  constexpr uint32_t kUnit = 64;
  Common::Error status;
  if (prepare) snapshot().PrepareLayout(status, kUnit, layout.block_size);
  // Skipped if the preparation failed, so that its error is the one reported.
  if (!status) snapshot().SetLayout(status, layout);
  if (status) throw SnapshotError(Here(), std::move(status));
}

uint64_t FSProcessor::CheckSnapshot() {
  Common::Error status;
  Fdisk::SimpleDisk* volume = nullptr;
  uint64_t sector = kNotFound;
  snapshot().GetOrigin(status, volume, sector);
  if (status) throw SnapshotError(Here(), std::move(status));
  // No origin is an ordinary answer and gives kNotFound, while an origin on another disk than this
  // partition's is an error.
  if (!volume) return kNotFound;
  if (volume != info_.drive) throw SnapshotError(Here());
  return sector;
}

std::vector<uint64_t> FSProcessor::QuerySnapshotHash() {
  Common::Error status;
  std::vector<uint64_t> references;
  snapshot().TakeChangedBlocks(status, references);
  if (status) throw SnapshotError(Here(), std::move(status));
  // Callers get the references in ascending order, whatever order the volume gave them in;
  // duplicates stay.
  std::ranges::sort(references);
  return references;
}

}  // namespace resizer
