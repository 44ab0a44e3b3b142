#include "fs_processors/fat/fat_processor.h"

#include <algorithm>
#include <bit>

#include "fs_formats/fat/boot_sector.h"
#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

constexpr bool IsPowerOfTwo(uint32_t value, uint32_t least, uint32_t most) {
  return std::has_single_bit(value) && value >= least && value <= most;
}

constexpr bool IsSectorSize(uint32_t size) { return IsPowerOfTwo(size, 512, 4096); }

}  // namespace

FATProcessor::FATProcessor(FileSystemKind kind) {
  layout_.kind = kind;
  info_.fat.needed_clusters.fill(1);
}

void FATProcessor::Load() {
  if (!IsSectorSize(info_.sector_size)) throw InvalidFileSystem(Here());
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());
  const std::optional<fat::BootSector> parsed = fat::ParseBootSector(GetKind(), sector);
  if (!parsed) throw InvalidFileSystem(Here());
  const fat::BootSector& boot = *parsed;
  if (boot.unknown_version) {
    throw ErrorInSuperblock(Here(), resizer_errors::kUnsupportedFileSystemVersion);
  }
  if (boot.layout.SectorCount() > info_.sector_count) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidPartitionSize);
  }
  layout_ = boot.layout;
  recorded_sectors_ = boot.total_sectors;
  info_.file_system_sectors = layout_.SectorCount();
  info_.block_size = layout_.cluster_size;
  info_.block_count = layout_.cluster_count;
  if (boot.fat_too_short) info_.analysis_flags |= PartitionInfo::kFatTooShort;
  info_.volume_identifier = {};
  StoreLe(info_.volume_identifier.data(), boot.serial_number);
}

void FATProcessor::FixupInPlace(const ResizeParameters& parameters) {
  Load();
  if (!parameters.keep_geometry || parameters.mark_dirty) FixBootSector(parameters);
  CopyActiveFat();
}

void FATProcessor::FixBootSector(const ResizeParameters& parameters) {
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());
  if (!parameters.keep_geometry) {
    SetPlaceInBootSector(sector.data(), parameters.hidden_sector_base);
  }
  if (parameters.mark_dirty) fat::MarkDirty(GetKind(), sector.data());
  WriteSectors(0, 1, sector.data());
  const uint32_t copy = fat::GetBootSectorCopy(layout_, sector.data());
  if (copy != 0) WriteSectors(copy, 1, sector.data());
}

void FATProcessor::CopyActiveFat() {
  if (layout_.fat_count < 2) return;
  constexpr uint32_t kBufferSize = 4 << 20;
  // Tables are often a little longer than their entries, which means nothing. A damaged boot sector
  // may claim terabytes.
  constexpr uint32_t kMostBehindEntries = 16 << 20;
  const uint64_t sectors = std::min<uint64_t>(
      layout_.sectors_per_fat, layout_.SectorsOfEntries() + kMostBehindEntries / info_.sector_size);
  const uint64_t at_once = std::min<uint64_t>(kBufferSize / info_.sector_size, sectors);
  AlignedBuffer buffer(at_once * info_.sector_size);
  for (uint64_t offset = 0; offset < sectors; offset += at_once) {
    const uint64_t count = std::min(at_once, sectors - offset);
    ReadSectors(layout_.FatStart(layout_.active_fat) + offset, count, buffer.data());
    for (uint8_t copy = 0; copy < layout_.fat_count; ++copy) {
      if (copy == layout_.active_fat) continue;
      WriteSectors(layout_.FatStart(copy) + offset, count, buffer.data());
    }
  }
}

PartitionInfo FATProcessor::GetInfo() const {
  PartitionInfo info = FSProcessor::GetInfo();
  if (recorded_sectors_ != 0) info.total_sectors = recorded_sectors_;
  if (layout_.EntryBits() == 12) info.feature_flags |= PartitionInfo::kFat12;
  info.fat.reserved_sectors = layout_.reserved_sectors;
  info.fat.sectors_per_fat = layout_.sectors_per_fat;
  info.fat.fat_count = layout_.fat_count;
  info.fat.active_fat = layout_.active_fat;
  info.fat.root_directory_sectors = layout_.root_directory_sectors;
  return info;
}

void FATProcessor::SetPartitionInfo(const PartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  if (!IsSectorSize(info_.sector_size)) {
    ThrowInternalError(Here(), "Internal error: invalid FAT sector size");
  }
  if (!IsPowerOfTwo(info_.block_size, 1, fat::kLargestCluster)) {
    ThrowInternalError(Here(), "Internal error: invalid FAT cluster size");
  }
  layout_.sector_size = info_.sector_size;
  layout_.reserved_sectors = info.fat.reserved_sectors;
  layout_.sectors_per_fat = info.fat.sectors_per_fat;
  layout_.fat_count = info.fat.fat_count;
  layout_.active_fat = info.fat.active_fat;
  if (GetKind() == FileSystemKind::kFat16) {
    layout_.root_directory_sectors = info.fat.root_directory_sectors;
  }
  layout_.cluster_size = info_.block_size;
  layout_.cluster_count = info_.block_count;
  if (layout_.reserved_sectors == 0 || layout_.sectors_per_fat == 0 || layout_.fat_count == 0 ||
      layout_.fat_count > fat::kMostTables || layout_.DataStart() >= info.sector_count) {
    ThrowInternalError(Here(), "Internal error: invalid FAT partition information");
  }
}

NumberArray FATProcessor::GetRegionBoundaries() {
  // Where needed and unneeded parts begin in turn. An empty part joins its neighbours.
  std::vector<uint64_t> boundaries = {0, layout_.reserved_sectors};
  for (const uint64_t next :
       {layout_.FatStart(layout_.active_fat), layout_.FatStart(layout_.active_fat + 1),
        layout_.FatStart(layout_.fat_count)}) {
    if (next == boundaries.back()) {
      boundaries.pop_back();
    } else {
      boundaries.push_back(next);
    }
  }
  if (layout_.DataStart() != boundaries.back()) boundaries.push_back(layout_.DataStart());

  NumberArray result;
  result.Init(boundaries.size(), boundaries.back());
  for (size_t i = 0; i < boundaries.size(); ++i) result.Set(i, boundaries[i]);
  return result;
}

}  // namespace resizer
