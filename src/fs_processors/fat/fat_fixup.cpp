#include <algorithm>

#include "fs_formats/fat/boot_sector.h"
#include "fs_processors/fat/fat_processor.h"

namespace resizer {

void FATProcessor::FixupInPlace(const ResizeParameters& parameters) {
  Load();
  if (!parameters.keep_geometry || parameters.mark_dirty) FixBootSector(parameters);
  KeepsAll(kept_files_) ? CopyActiveFat() : RemoveLeftOutFiles();
}

void FATProcessor::FixBootSector(const ResizeParameters& parameters) {
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());
  if (!parameters.keep_geometry) {
    SetPlaceInBootSector(sector.data(), parameters.hidden_sector_base);
  }
  if (parameters.mark_dirty) fat::MarkDirty(GetKind(), sector.data());
  WriteBootSector(sector.data());
}

void FATProcessor::WriteBootSector(const uint8_t* sector) {
  WriteSectors(0, 1, sector);
  const uint32_t copy = fat::GetBootSectorCopy(volume_.layout, sector);
  if (copy != 0) WriteSectors(copy, 1, sector);
}

void FATProcessor::CopyActiveFat() {
  const fat::Layout& layout = volume_.layout;
  if (layout.fat_count < 2) return;
  constexpr uint32_t kBufferSize = 4 << 20;
  // Tables are often a little longer than their entries, which means nothing. A damaged boot sector
  // may claim terabytes.
  constexpr uint32_t kMostBehindEntries = 16 << 20;
  const uint64_t sectors = std::min<uint64_t>(
      layout.sectors_per_fat, layout.SectorsOfEntries() + kMostBehindEntries / layout.sector_size);
  const uint64_t at_once = std::min<uint64_t>(kBufferSize / layout.sector_size, sectors);
  AlignedBuffer buffer(at_once * layout.sector_size);
  for (uint64_t offset = 0; offset < sectors; offset += at_once) {
    const uint64_t count = std::min(at_once, sectors - offset);
    ReadSectors(layout.FatStart(layout.active_fat) + offset, count, buffer.data());
    for (uint8_t copy = 0; copy < layout.fat_count; ++copy) {
      if (copy == layout.active_fat) continue;
      WriteSectors(layout.FatStart(copy) + offset, count, buffer.data());
    }
  }
}

// Nothing is written before the whole file system has proved sound.
void FATProcessor::RemoveLeftOutFiles() {
  Walk({.kept_files = kept_files_});
  std::vector<uint64_t>& positions = contents_.passed_over;
  std::ranges::sort(positions);
  AlignedBuffer sector(info_.sector_size);
  for (size_t i = 0; i < positions.size();) {
    const uint64_t number = positions[i] / info_.sector_size;
    ReadSectors(number, 1, sector.data());
    for (; i < positions.size() && positions[i] / info_.sector_size == number; ++i) {
      sector.data()[positions[i] % info_.sector_size] = fat::entry::kDeleted;
    }
    WriteSectors(number, 1, sector.data());
  }
  for (uint8_t copy = 0; copy < volume_.layout.fat_count; ++copy) {
    volume_.table.Write(*this, volume_.layout, copy);
  }
}

}  // namespace resizer
