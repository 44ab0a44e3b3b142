#include "fs_processors/ntfs/ntfs_processor.h"

#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"
#include "kernel/bytes.h"

namespace resizer {

void NTFSProcessor::Load() {
  if (sector_size_ < 512) throw InvalidFileSystem(Here());
  AlignedBuffer sector(sector_size_);
  ReadSectors(0, 1, sector.data());
  const std::optional<ntfs::BootSector> boot = ntfs::ParseBootSector(sector);
  if (!boot) throw InvalidFileSystem(Here());
  boot_ = *boot;
  if (boot_.ClusterSectors() > extent_sectors_) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidPartitionSize);
  }
  file_system_sectors_ = extent_sectors_;  // the boot sector's copy lies behind the volume
  block_size_ = boot_.cluster_size;
  block_count_ = boot_.ClusterCount();
  record_size_ = boot_.record_sectors * sector_size_;
  volume_identifier_ = {};
  StoreLe(volume_identifier_.data(), boot_.serial_number);
}

void NTFSProcessor::FixupInPlace(const ResizeParameters& parameters) {
  if (parameters.mark_dirty) throw UnsupportedFS(Here());
  Load();
  const uint64_t copy = FindBootSectorCopy();
  AlignedBuffer sector(sector_size_);
  ReadSectors(0, 1, sector.data());
  StoreLe(sector.data() + 0x28, boot_.ClusterSectors());
  if (!parameters.keep_geometry) {
    SetPlaceInBootSector(sector.data(), parameters.hidden_sector_base);
  }
  WriteSectors(0, 1, sector.data());
  if (copy != 0) WriteSectors(copy, 1, sector.data());
}

// 0 when the volume has none: without room behind its clusters, the last sector holds data.
uint64_t NTFSProcessor::FindBootSectorCopy() {
  const uint64_t last = extent_sectors_ - 1;
  const bool has_room = last >= boot_.ClusterSectors();
  if (has_room && !figures_.old_layout) return last;
  const uint64_t middle = boot_.ClusterCount() / 2 * boot_.cluster_size;
  figures_.old_layout = IsBootSectorCopy(middle);
  if (figures_.old_layout) return middle;
  return has_room ? last : 0;
}

bool NTFSProcessor::IsBootSectorCopy(uint64_t position) {
  AlignedBuffer sector(sector_size_);
  ReadSectors(position, 1, sector.data());
  const std::optional<ntfs::BootSector> copy = ntfs::ParseBootSector(sector);
  return copy && copy->serial_number == boot_.serial_number;
}

PartitionInfo NTFSProcessor::GetInfo() const {
  PartitionInfo info = FSProcessor::GetInfo();
  const uint64_t volume = block_count_ * block_size_;
  const uint32_t copy = volume < file_system_sectors_ && !figures_.old_layout ? 1 : 0;
  info.file_system_sectors = volume + copy;
  info.total_sectors = boot_.total_sectors != 0 ? boot_.total_sectors + copy : volume + copy;
  info.ntfs = figures_;
  info.record_size = record_size_;
  info.record_count = record_count_;
  info.free_records = free_records_;
  info.extra_hard_links = extra_hard_links_;
  info.boot_area_sectors = boot_area_sectors_;
  info.journal_blocks = log_file_clusters_;
  return info;
}

void NTFSProcessor::SetPartitionInfo(const PartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  if (sector_size_ < 512) {
    ThrowInternalError(Here(), "Internal error: invalid NTFS sector size");
  }
  if (!ntfs::IsValidClusterFactor(block_size_)) {
    ThrowInternalError(Here(), "Internal error: invalid NTFS partition information");
  }
  file_system_sectors_ = drive_ ? extent_sectors_ : info.sector_count;
  figures_ = info.ntfs;
  record_size_ = info.record_size;
  record_count_ = info.record_count;
  free_records_ = info.free_records;
  extra_hard_links_ = info.extra_hard_links;
  boot_area_sectors_ = info.boot_area_sectors;
  log_file_clusters_ = info.journal_blocks;
}

}  // namespace resizer
