/*
 * Adjusts a FAT partition where it lies: the boot sector is patched first, then the tables are
 * brought into agreement. When all files are kept, the active table is copied over the others.
 * Otherwise the volume is walked, the entries of files left out are marked as deleted, and the
 * tables are written from the loaded one.
 */
#include <algorithm>

#include "fs_formats/fat/boot_sector.h"
#include "fs_processors/fat/fat_processor.h"

namespace resizer {

namespace {

void CopyActiveFat(const FatVolume& volume) {
  FSProcessor& partition = volume.partition();
  const fat::Layout& layout = volume.layout;
  if (layout.fat_count < 2) return;
  constexpr uint32_t kBufferSize = 4 << 20;
  // Tables are often a little longer than their entries, which means nothing. A damaged boot sector
  // may claim terabytes.
  constexpr uint32_t kMostBehindEntries = 16 << 20;
  // With sectors of 512 bytes, at most 32768 sectors behind the entries are copied.
  const uint64_t sectors = std::min<uint64_t>(
      layout.sectors_per_fat, layout.SectorsOfEntries() + kMostBehindEntries / layout.sector_size);
  const uint64_t at_once = std::min<uint64_t>(kBufferSize / layout.sector_size, sectors);
  AlignedBuffer buffer(at_once * layout.sector_size);
  for (uint64_t offset = 0; offset < sectors; offset += at_once) {
    const uint64_t count = std::min(at_once, sectors - offset);
    partition.ReadSectors(layout.FatStart(layout.active_fat) + offset, count, buffer.data());
    for (uint8_t copy = 0; copy < layout.fat_count; ++copy) {
      if (copy == layout.active_fat) continue;
      partition.WriteSectors(layout.FatStart(copy) + offset, count, buffer.data());
    }
  }
}

// `positions` are bytes of the partition where entries begin.
void RemoveEntries(FSProcessor& partition, std::vector<uint64_t> positions) {
  // Sorting brings the entries of one sector together, so that each sector is read and written
  // once: with 512 bytes a sector, positions 1024 and 1056 both lie in sector 2, at bytes 0 and
  // 32.
  std::ranges::sort(positions);
  const uint32_t sector_size = partition.info().sector_size;
  AlignedBuffer sector(sector_size);
  for (size_t i = 0; i < positions.size();) {
    const uint64_t number = positions[i] / sector_size;
    partition.ReadSectors(number, 1, sector.data());
    for (; i < positions.size() && positions[i] / sector_size == number; ++i) {
      sector.data()[positions[i] % sector_size] = fat::entry::kDeleted;
    }
    partition.WriteSectors(number, 1, sector.data());
  }
}

}  // namespace

void FATProcessor::FixupInPlace(const ResizeParameters& parameters) {
  Load();
  if (!parameters.keep_geometry || parameters.mark_dirty) {
    AlignedBuffer sector(info_.sector_size);
    ReadSectors(0, 1, sector.data());
    if (!parameters.keep_geometry) {
      SetPlaceInBootSector(sector.data(), parameters.hidden_sector_base);
    }
    if (parameters.mark_dirty) fat::MarkDirty(GetKind(), sector.data());
    volume_.WriteBootSector(sector.data());
  }
  if (KeepsAll(kept_files_)) return CopyActiveFat(volume_);
  // No file is removed before the whole file system has proved sound.
  Walk({.kept_files = kept_files_});
  // Walk has just filled this list. It is moved out, so contents_ cannot be asked for it
  // afterwards.
  RemoveEntries(*this, std::move(contents_.passed_over));
  volume_.WriteTables();
}

}  // namespace resizer
