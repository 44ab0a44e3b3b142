/*
 * Fits a partition of one sector size into a place with another and keeps its boot sectors in step
 * with where it lies. Two descriptions are held side by side: info_ counts plain sectors here,
 * while carried_ keeps what is known of the file system in them, in the sectors of its source.
 * CalculateParameters relates the two before a copy, and GetInfo joins them again for callers.
 * Boot sectors are patched either in place or within a buffer during a copy.
 */
#include "fs_processors/raw/raw_processor.h"

#include <algorithm>

#include "fs_formats/fat/boot_sector.h"
#include "fs_formats/ntfs/boot_sector.h"
#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

// Where a boot sector says that its copy lies, from the partition's start; 0: it does not.
uint64_t CopyNamedBy(const uint8_t* boot_sector, FileSystemKind kind) {
  // The NTFS copy lies right behind the sectors that the boot sector counts, so the count is also
  // its position.
  if (kind == FileSystemKind::kNtfs) return ntfs::boot_sector::kTotalSectors.Get(boot_sector);
  if (kind == FileSystemKind::kFat32) return fat::boot_sector::kBootSectorCopy.Get(boot_sector);
  return 0;
}

}  // namespace

void NoFSProcessor::CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) {
  // A block is one sector here, so larger clusters cannot be made.
  if (parameters.cluster_size >= 2) throw FormatImpossible(Here());
  if (source) {
    // GetInfo is virtual: a raw source passes on the file system that it carries itself, not just
    // its sectors.
    carried_ = source->GetInfo();
    FitSource();
  } else {
    if (parameters.smallest_size) info_.file_system_sectors = 1;
    info_.free_blocks = info_.file_system_sectors;
  }
  info_.block_count = info_.file_system_sectors;
  DecideOnBootSectors(parameters);
}

void NoFSProcessor::FitSource() {
  const uint32_t source_size = carried_.sector_size;
  if (source_size == 0) ThrowInternalError(Here(), "Internal error: sector size not specified");
  // From 512 to 4096 bytes a unit is 1 sector here and 8 of the source; from 4096 to 512 it is 8
  // here and 1 there.
  sectors_per_unit_ = std::max(1u, source_size / info_.sector_size);
  source_sectors_per_unit_ = std::max(1u, info_.sector_size / source_size);
  // Fails when neither size is a multiple of the other: 520 and 512 give 1 and 1, and 520 is not
  // 512.
  if (source_size * source_sectors_per_unit_ != info_.sector_size * sectors_per_unit_) {
    throw ResizeImpossible(Here());
  }
  const bool resized = source_size != info_.sector_size;
  // A block has to fill whole sectors here. Blocks of 1024 bytes are 2 sectors of 512, and 2 % 8
  // rules them out on a drive with 4096; blocks of 4096 bytes pass.
  if ((resized && TraitsOf(carried_.kind).is_bound_to_sector_size) ||
      (carried_.kind != FileSystemKind::kNone &&
       carried_.block_size % source_sectors_per_unit_ != 0)) {
    throw SectorSizeMismatch(Here());
  }

  const uint64_t units = DivideUp(carried_.file_system_sectors, source_sectors_per_unit_);
  if (info_.file_system_sectors / sectors_per_unit_ < units) throw ResizeImpossible(Here());
  // The length becomes that of the source, rounded up to whole units, and not that of the room
  // available.
  info_.file_system_sectors = units * sectors_per_unit_;

  for (size_t i = 0; i < info_.boot_record_positions.size(); ++i) {
    const uint64_t position = carried_.boot_record_positions[i];
    // Positions count from the start of the drive, and 0 means none. With a source at 2048 and a
    // target at 256, going from 512 to 4096 bytes, 2848 becomes 800 / 8 + 256 = 356. The
    // subtraction may wrap, but the condition below then drops the result.
    const uint64_t offset = position - carried_.start_sector;
    if (position != 0 && position >= carried_.start_sector &&
        offset < carried_.file_system_sectors && offset % source_sectors_per_unit_ == 0) {
      info_.boot_record_positions[i] =
          offset / source_sectors_per_unit_ * sectors_per_unit_ + info_.start_sector;
    }
  }
}

void NoFSProcessor::DecideOnBootSectors(const ResizeParameters& parameters) {
  fix_boot_sectors_ = !parameters.keep_geometry && TraitsOf(carried_.kind).has_place_in_boot_sector;
  hidden_sector_base_ = parameters.hidden_sector_base;
}

void NoFSProcessor::FixupInPlace(const ResizeParameters& parameters) {
  DecideOnBootSectors(parameters);
  info_.file_system_sectors = info_.sector_count;  // NTFS has a copy of its boot sector behind it
  if (fix_boot_sectors_) FixBootSectorsInPlace();
}

void NoFSProcessor::FixBootSectorsInPlace() {
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());
  const uint64_t known = BootSectorCopy();
  // The search has to come before the first sector is patched, since it accepts a copy only if
  // both are equal.
  const uint64_t copy = known != 0 ? known : FindBootSectorCopy(sector);
  if (PatchBootSector(sector.data(), hidden_sector_base_)) WriteSectors(0, 1, sector.data());
  if (copy == 0) return;
  ReadSectors(copy, 1, sector.data());
  if (PatchBootSector(sector.data(), 0)) {
    WriteSectors(copy, 1, sector.data());
  } else {
    // What lies there is no boot sector, so the record of it is dropped.
    info_.boot_record_positions[0] = 0;
  }
}

void NoFSProcessor::FixBootSectorsIn(uint8_t* sectors, uint64_t position, uint64_t count,
                                     uint64_t copy) {
  if (!fix_boot_sectors_) return;
  if (position == 0) PatchBootSector(sectors, hidden_sector_base_);
  // The order of the tests keeps the subtraction from wrapping. For a piece of 2048 sectors at
  // 2048, a copy at 3000 is patched 952 sectors into the buffer.
  if (copy == 0 || copy < position || copy - position >= count) return;
  if (!PatchBootSector(sectors + (copy - position) * info_.sector_size, 0)) {
    info_.boot_record_positions[0] = 0;
  }
}

uint64_t NoFSProcessor::BootSectorCopy() const {
  const uint64_t position = info_.boot_record_positions[0];
  // A position equal to the start is the first boot sector itself and does not count as a copy.
  const bool inside =
      position > info_.start_sector && position - info_.start_sector < info_.file_system_sectors;
  return inside ? position - info_.start_sector : 0;
}

uint64_t NoFSProcessor::FindBootSectorCopy(std::span<const uint8_t> boot_sector) {
  if (boot_sector.size() < 512) return 0;
  const uint64_t position = CopyNamedBy(boot_sector.data(), carried_.kind);
  if (position == 0 || position >= info_.file_system_sectors) return 0;
  AlignedBuffer copy(info_.sector_size);
  ReadSectors(position, 1, copy.data());
  // While somebody has it mounted, only the first one may say so.
  if (carried_.kind == FileSystemKind::kFat32) {
    fat::boot_sector::kState.Set(copy.data(), fat::boot_sector::kState.Get(boot_sector.data()));
  }
  // The position came from the contents of a sector, so it is believed only when the sector there
  // matches in full.
  return std::ranges::equal(std::span<const uint8_t>(copy), boot_sector) ? position : 0;
}

// Answers whether it is a boot sector at all.
bool NoFSProcessor::PatchBootSector(uint8_t* sector, uint32_t hidden_sector_base) const {
  // The FAT test serves for NTFS as well. Smaller sectors are refused first, because a boot sector
  // takes 512 bytes.
  if (info_.sector_size < 512 || !fat::boot_sector::IsBootSector(sector)) return false;
  SetPlaceInBootSector(sector, hidden_sector_base);
  return true;
}

void NoFSProcessor::WriteMetadata() {
  // With sectors of 512 bytes the head is 2056 sectors and the tail 256. In a partition of 2100
  // the tail shrinks to the 44 that the head leaves, so the two never overlap.
  const uint64_t head = std::min(info_.file_system_sectors, DivideUp(0x101000, info_.sector_size));
  const uint64_t tail =
      std::min(info_.file_system_sectors - head, DivideUp(0x20000, info_.sector_size));
  WriteZeros(0, head);
  WriteZeros(info_.file_system_sectors - tail, tail);
}

void NoFSProcessor::WriteZeros(uint64_t position, uint64_t count) {
  // Nothing fills the buffer here, so this relies on a new AlignedBuffer holding zeros.
  const AlignedBuffer zeros(count * info_.sector_size);
  WriteSectors(position, count, zeros.data());
}

PartitionInfo NoFSProcessor::GetInfo() const {
  const PartitionInfo raw = FSProcessor::GetInfo();
  if (carried_.kind == FileSystemKind::kNone) return raw;
  PartitionInfo info = carried_;
  info.drive = raw.drive;
  info.sector_size = raw.sector_size;
  info.start_sector = raw.start_sector;
  info.sector_count = raw.sector_count;
  info.boot_record_positions = raw.boot_record_positions;
  info.cancel = raw.cancel;
  info.file_system_sectors = raw.file_system_sectors;
  info.total_sectors = raw.total_sectors;
  // Blocks are counted in sectors, so 8 of 512 bytes become 1 of 4096. The check in FitSource
  // makes this division come out even after a copy.
  info.block_size = uint64_t{carried_.block_size} * carried_.sector_size / info_.sector_size;
  return info;
}

void NoFSProcessor::SetPartitionInfo(const PartitionInfo& info) {
  if (info.sector_size == 0 || info.file_system_sectors == 0) {
    ThrowInternalError(Here(), "Internal error: invalid FS NONE partition information");
  }
  // The figures of the file system are only carried along; here a block is a sector.
  PartitionInfo raw = info;
  raw.block_size = 1;
  raw.block_count = info.file_system_sectors;
  raw.free_blocks = 0;
  raw.bad_blocks = 0;
  // The base class gets the plain sectors, while carried_ keeps the description unchanged for
  // GetInfo and the boot sector code.
  FSProcessor::SetPartitionInfo(raw);
  carried_ = info;
}

}  // namespace resizer
