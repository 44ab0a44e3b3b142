/*
 * Turns the cluster numbers of a FAT volume, which count from 0 here, into sectors of the
 * partition and moves boot sector, tables and directories through it. Load has to come first,
 * because the other methods reckon with the layout that it fills. A directory is handled as the
 * list of its clusters, and an empty list stands for the fixed root, which is reached by sectors
 * in front of the data area.
 */
#include "fs_processors/fat/fat_volume.h"

#include <bit>

#include "fs_formats/fat/boot_sector.h"
#include "fs_processors/block_runs.h"
#include "fs_processors/errors.h"

namespace resizer {

void FatVolume::Load(FileSystemKind kind) {
  PartitionInfo& info = partition_.info();
  if (!std::has_single_bit(info.sector_size) || info.sector_size < 512 || info.sector_size > 4096) {
    throw InvalidFileSystem(Here());
  }
  AlignedBuffer sector(info.sector_size);
  partition_.ReadSectors(0, 1, sector.data());
  const std::optional<fat::BootSector> boot = fat::ParseBootSector(kind, sector);
  if (!boot) throw InvalidFileSystem(Here());
  if (boot->unknown_version) {
    throw ErrorInSuperblock(Here(), resizer_errors::kUnsupportedFileSystemVersion);
  }
  // A file system may be smaller than its partition but not larger. Up to here nothing is stored,
  // so a refused boot sector leaves the earlier layout and figures as they were.
  if (boot->layout.SectorCount() > info.sector_count) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidPartitionSize);
  }
  layout = boot->layout;
  recorded_sectors = boot->total_sectors;
  info.file_system_sectors = layout.SectorCount();
  info.block_size = layout.cluster_size;
  info.block_count = layout.cluster_count;
  if (boot->fat_too_short) info.analysis_flags |= PartitionInfo::kFatTooShort;
  info.volume_identifier = {};
  StoreLe(info.volume_identifier.data(), boot->serial_number);
}

uint32_t FatVolume::FirstClusterOf(const uint8_t* entry) const {
  // Numbers on the disk begin at 2, so 5 becomes cluster 3. A directory entry with 0 means the
  // root, as the ".." of a directory in the root does.
  const uint32_t number = fat::GetFirstCluster(layout.kind, entry);
  if (number == 0) {
    const bool is_directory = (fat::entry::kAttributes.Get(entry) & fat::kDirectory) != 0;
    return is_directory ? Root() : kNoCluster;
  }
  return number >= 2 && number < layout.EntryCount() ? number - 2 : kNotACluster;
}

DirectoryPlace FatVolume::PlaceOfDirectory(uint32_t first) const {
  if (first == kFixedRoot) return {};
  return table.ClustersOfChain(table.RankOf(first));
}

AlignedBuffer FatVolume::ReadDirectory(const DirectoryPlace& place) const {
  if (place.empty()) {
    AlignedBuffer contents(uint64_t{layout.root_directory_sectors} * layout.sector_size);
    partition_.ReadSectors(FixedRootStart(), layout.root_directory_sectors, contents.data());
    return contents;
  }
  AlignedBuffer contents(place.size() * ClusterBytes());
  ForEachRun(place, [&](uint64_t first, uint64_t length, uint64_t index) {
    partition_.ReadSectors(SectorOf(first), length * layout.cluster_size,
                           contents.data() + index * ClusterBytes());
  });
  return contents;
}

void FatVolume::WriteDirectory(const DirectoryPlace& place, const AlignedBuffer& contents) const {
  if (place.empty()) {
    partition_.WriteSectors(FixedRootStart(), layout.root_directory_sectors, contents.data());
    return;
  }
  // Neighbouring clusters go out in one transfer: {7, 8, 12} takes two, and the second starts two
  // clusters into the buffer.
  ForEachRun(place, [&](uint64_t first, uint64_t length, uint64_t index) {
    partition_.WriteSectors(SectorOf(first), length * layout.cluster_size,
                            contents.data() + index * ClusterBytes());
  });
}

void FatVolume::WriteBootSector(const uint8_t* sector) const {
  partition_.WriteSectors(0, 1, sector);
  const uint32_t copy = fat::GetBootSectorCopy(layout, sector);
  // 0 means that there is no copy, since sector 0 is the boot sector itself.
  if (copy != 0) partition_.WriteSectors(copy, 1, sector);
}

void FatVolume::WriteTables() const {
  for (uint8_t copy = 0; copy < layout.fat_count; ++copy) table.Write(partition_, layout, copy);
}

uint64_t FatVolume::PositionOfEntry(const DirectoryPlace& place, size_t index) const {
  // With clusters of 4096 bytes, entry 130 has offset 4160 and so lies 64 bytes into the second
  // cluster of the list.
  const uint64_t offset = index * fat::kEntrySize;
  if (place.empty()) return FixedRootStart() * layout.sector_size + offset;
  return SectorOf(place[offset / ClusterBytes()]) * layout.sector_size + offset % ClusterBytes();
}

}  // namespace resizer
