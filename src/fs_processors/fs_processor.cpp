#include "fs_processors/fs_processor.h"

#include "fs_processors/block_runs.h"
#include "fs_processors/errors.h"
#include "kernel/bytes.h"
#include "kernel/random.h"

namespace resizer {

FSProcessor::FSProcessor() { GenerateRandom(volume_identifier_, false); }

void FSProcessor::Analyze(uint32_t, const PartitionInfo*) { throw UnsupportedFS(Here()); }

void FSProcessor::AnalyzeWithSnapshot() {
  QuerySnapshot({.first_sector = 0, .block_size = block_size_, .block_count = block_count_}, false);
  Analyze(0, nullptr);
}

void FSProcessor::CalculateParameters(const ResizeParameters&, FSProcessor*) {
  throw UnsupportedFS(Here());
}

void FSProcessor::WriteMetadata() { throw UnsupportedFS(Here()); }

void FSProcessor::CopyFrom(FSProcessor&) { throw UnsupportedFS(Here()); }

void FSProcessor::FixupInPlace(const ResizeParameters&) {}

void FSProcessor::SetExcludedFiles(const Bitmap&) {
  ThrowInternalError(Here(), "Internal error: file filtering not supported");
}

PartitionInfo FSProcessor::GetInfo() const {
  PartitionInfo info;
  info.drive = drive_;
  info.sector_size = sector_size_;
  info.start_sector = start_sector_;
  info.sector_count = extent_sectors_;
  info.boot_record_positions = boot_record_positions_;
  info.cancel = cancel_;
  info.kind = GetKind();
  info.file_system_sectors = file_system_sectors_;
  info.total_sectors = file_system_sectors_;
  info.block_size = block_size_;
  info.block_count = block_count_;
  info.free_blocks = free_blocks_;
  info.bad_blocks = bad_blocks_;
  info.analysis_flags = analysis_flags_;
  info.file_count = file_count_;
  info.directory_count = directory_count_;
  info.total_file_bytes = total_file_bytes_;
  info.label = label_;
  info.volume_identifier = volume_identifier_;
  return info;
}

void FSProcessor::SetPartitionInfo(const PartitionInfo& info) {
  const bool fits_placement =
      !drive_ || (info.sector_size == sector_size_ && info.file_system_sectors <= extent_sectors_);
  if (info.sector_size == 0 || info.file_system_sectors == 0 ||
      info.file_system_sectors > info.sector_count || !fits_placement || info.block_size == 0 ||
      info.block_count == 0) {
    ThrowInternalError(Here(), "Internal error: invalid generic partition information");
  }
  sector_size_ = info.sector_size;
  file_system_sectors_ = info.file_system_sectors;
  block_size_ = info.block_size;
  block_count_ = info.block_count;
  // Nothing that is done with a record alone needs these two, so an archive whose figures
  // contradict each other can still be mounted. They count as unknown then.
  const bool counts_fit =
      info.bad_blocks <= info.block_count && info.free_blocks <= info.block_count - info.bad_blocks;
  free_blocks_ = counts_fit ? info.free_blocks : 0;
  bad_blocks_ = counts_fit ? info.bad_blocks : 0;
  analysis_flags_ = info.analysis_flags;
  file_count_ = info.file_count;
  directory_count_ = info.directory_count;
  total_file_bytes_ = info.total_file_bytes;
  label_ = info.label;
  volume_identifier_ = info.volume_identifier;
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

void FSProcessor::SetPlacement(const PartitionInfo& info, ProgressCallback* progress,
                               uint64_t* progress_counter) {
  const uint32_t sector_size =
      info.sector_size == 0 && info.drive ? info.drive->GetSectorSize() : info.sector_size;
  if (sector_size == 0) {
    ThrowInternalError(Here(), "Internal error: sector size not specified");
  }
  if (info.drive && info.drive->GetSectorSize() != sector_size) {
    ThrowInternalError(Here(), "Internal error: sector size does not match in SetPlacement");
  }
  if (info.start_sector + info.sector_count < info.start_sector) throw InvalidPartitionSize(Here());

  drive_ = info.drive;
  sector_size_ = sector_size;
  start_sector_ = info.start_sector;
  extent_sectors_ = info.sector_count;
  file_system_sectors_ = info.sector_count;
  boot_record_positions_ = info.boot_record_positions;
  cancel_ = info.cancel;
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
  progress_.Update(written_sectors_);
}

void FSProcessor::TransferBlocks(Fdisk::IoOperation operation, std::span<const uint64_t> blocks,
                                 uint8_t* buffer) {
  const uint64_t block_bytes = uint64_t{block_size_} * sector_size_;
  ForEachRun(blocks, [&](uint64_t first, uint64_t length, uint64_t index) {
    uint64_t position = 0;
    if (__builtin_mul_overflow(first, block_size_, &position)) position = ~uint64_t{0};
    Transfer(operation, position, length * block_size_, buffer + index * block_bytes);
  });
}

void FSProcessor::Transfer(Fdisk::IoOperation operation, uint64_t position, uint64_t count,
                           void* buffer) {
  const bool write = operation == Fdisk::IoOperation::kWrite;
  if (!drive_ || count > file_system_sectors_ || position > file_system_sectors_ - count) {
    ThrowInternalError(Here(), write ? "Internal error: attempt to write outside partition"
                                     : "Internal error: attempt to read outside partition");
  }
  if (reinterpret_cast<uintptr_t>(buffer) % sector_size_ != 0) {
    ThrowInternalError(
        Here(), write ? "Internal error: unaligned write" : "Internal error: unaligned read");
  }

  Common::Error status;
  drive_->Io(status, operation, start_sector_ + position, buffer, count);
  if (status && write) throw WriteError(Here(), std::move(status));
  if (status) throw ReadError(Here(), std::move(status));
  if (write) written_sectors_ += count;
  if (cancel_ && cancel_->load(std::memory_order_relaxed)) throw Canceled(Here());
}

void FSProcessor::SetPlaceInBootSector(uint8_t* sector, uint32_t hidden_sector_base) const {
  const Fdisk::DiskGeometry& geometry = drive_->GetGeometry();
  StoreLe<uint16_t>(sector + 24, geometry.sectors_per_track);
  StoreLe<uint16_t>(sector + 26, geometry.highest_head + 1);
  StoreLe<uint32_t>(sector + 28, static_cast<uint32_t>(start_sector_) - hidden_sector_base);
}

void FSProcessor::CheckCopiedCount() const {
  if (written_sectors_ != counted_sectors_) {
    ThrowInternalError(Here(), "Internal error: number of copied sectors differs from counted");
  }
}

Fdisk::SnapshotVolume& FSProcessor::snapshot() const {
  auto* volume = dynamic_cast<Fdisk::SnapshotVolume*>(drive_);
  if (!volume) ThrowInternalError(Here(), "Internal error: drive is not a snapshot volume");
  return *volume;
}

void FSProcessor::QuerySnapshot(const Fdisk::BlockLayout& layout, bool prepare) {
  constexpr uint32_t kUnit = 64;
  Common::Error status;
  if (prepare) snapshot().PrepareLayout(status, kUnit, layout.block_size);
  if (!status) snapshot().SetLayout(status, layout);
  if (status) throw SnapshotError(Here(), std::move(status));
}

uint64_t FSProcessor::CheckSnapshot() {
  Common::Error status;
  Fdisk::SimpleDisk* volume = nullptr;
  uint64_t sector = kNotFound;
  snapshot().GetOrigin(status, volume, sector);
  if (status) throw SnapshotError(Here(), std::move(status));
  if (!volume) return kNotFound;
  if (volume != drive_) throw SnapshotError(Here());
  return sector;
}

std::vector<uint64_t> FSProcessor::QuerySnapshotHash() {
  Common::Error status;
  std::vector<uint64_t> references;
  snapshot().TakeChangedBlocks(status, references);
  if (status) throw SnapshotError(Here(), std::move(status));
  return references;
}

}  // namespace resizer
