#include "fs_processors/ntfs/ntfs_processor.h"

#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"
#include "kernel/bytes.h"

namespace resizer {

void NTFSProcessor::Load() {
  if (info_.sector_size < 512) throw InvalidFileSystem(Here());
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());
  const std::optional<ntfs::BootSector> boot = ntfs::ParseBootSector(sector);
  if (!boot) throw InvalidFileSystem(Here());
  boot_ = *boot;
  if (boot_.ClusterSectors() > info_.sector_count) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidPartitionSize);
  }
  info_.file_system_sectors = info_.sector_count;  // the boot sector's copy lies behind the volume
  info_.block_size = boot_.cluster_size;
  info_.block_count = boot_.ClusterCount();
  info_.record_size = boot_.record_sectors * info_.sector_size;
  info_.volume_identifier = {};
  StoreLe(info_.volume_identifier.data(), boot_.serial_number);
}

void NTFSProcessor::FixupInPlace(const ResizeParameters& parameters) {
  if (parameters.mark_dirty) throw UnsupportedFS(Here());
  Load();
  const uint64_t copy = FindBootSectorCopy();
  AlignedBuffer sector(info_.sector_size);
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
  const uint64_t last = info_.sector_count - 1;
  const bool has_room = last >= boot_.ClusterSectors();
  if (has_room && !info_.ntfs.old_layout) return last;
  const uint64_t middle = boot_.ClusterCount() / 2 * boot_.cluster_size;
  info_.ntfs.old_layout = IsBootSectorCopy(middle);
  if (info_.ntfs.old_layout) return middle;
  return has_room ? last : 0;
}

bool NTFSProcessor::IsBootSectorCopy(uint64_t position) {
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(position, 1, sector.data());
  const std::optional<ntfs::BootSector> copy = ntfs::ParseBootSector(sector);
  return copy && copy->serial_number == boot_.serial_number;
}

PartitionInfo NTFSProcessor::GetInfo() const {
  PartitionInfo info = FSProcessor::GetInfo();
  const uint64_t volume = info_.block_count * info_.block_size;
  const uint32_t copy = volume < info_.file_system_sectors && !info_.ntfs.old_layout ? 1 : 0;
  info.file_system_sectors = volume + copy;
  info.total_sectors = boot_.total_sectors != 0 ? boot_.total_sectors + copy : volume + copy;
  return info;
}

void NTFSProcessor::SetPartitionInfo(const PartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  if (info_.sector_size < 512) {
    ThrowInternalError(Here(), "Internal error: invalid NTFS sector size");
  }
  if (!ntfs::IsValidClusterFactor(info_.block_size)) {
    ThrowInternalError(Here(), "Internal error: invalid NTFS partition information");
  }
  info_.file_system_sectors = info_.drive ? info_.sector_count : info.sector_count;
}

}  // namespace resizer
