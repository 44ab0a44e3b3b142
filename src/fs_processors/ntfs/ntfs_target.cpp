// What a processor does for a partition that is yet to hold its volume.
#include <algorithm>

#include "fs_processors/errors.h"
#include "fs_processors/ntfs/new_volume.h"
#include "fs_processors/ntfs/new_volume_data.h"
#include "fs_processors/ntfs/ntfs_processor.h"
#include "fs_processors/ntfs/resize/volume_copy.h"

namespace resizer {

void NTFSProcessor::CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) {
  parameters_ = parameters;
  if (source) {
    auto* other = dynamic_cast<NTFSProcessor*>(source);
    if (other && other->may_hide_compression_ && parameters.cluster_size != 0 &&
        parameters.cluster_size != other->info_.block_size) {
      CountNeededClusters(other->volume_, other->maps_.used_records, other->info_.ntfs);
    }
    const PartitionInfo from = source->GetInfo();
    if (from.kind == FileSystemKind::kNtfs && from.bad_blocks > 0 && source->Overlaps(*this)) {
      throw BadBlocks(Here());
    }
    CalculateTarget(info_, parameters, from);
  } else {
    CalculateTarget(info_, parameters, ChooseShape(info_, parameters));
  }
  if (parameters.set_label) info_.label = parameters.label;
}

// To the first and the last sector, and with the partition's place.
void NTFSProcessor::WriteBootSectors(std::span<uint8_t> sector) {
  SetPlaceInBootSector(sector.data(), parameters_.hidden_sector_base);
  WriteSectors(0, 1, sector.data());
  WriteSectors(info_.sector_count - 1, 1, sector.data());
}

void NTFSProcessor::WriteMetadata() {
  NewVolumeShape shape = ChooseShape(info_, parameters_);
  shape.cluster_sectors = info_.block_size;
  shape.cluster_count = info_.block_count;
  shape.log_file_clusters = info_.journal_blocks;
  const NewVolumeLayout layout = shape.Layout();

  ntfs::BootSector boot;
  boot.sector_size = shape.sector_bytes;
  boot.cluster_size = shape.cluster_sectors;
  boot.total_sectors = shape.cluster_count * shape.cluster_sectors;
  boot.mft_cluster = layout.records.first;
  boot.mirror_cluster = layout.mirror.first;
  boot.record_sectors = shape.record_sectors;
  boot.index_record_sectors = shape.index_record_sectors;
  boot.serial_number = LoadLe<uint64_t>(info_.volume_identifier.data());

  counted_sectors_ = written_sectors_ + layout.used_clusters() * shape.cluster_sectors + 1;
  progress_.Start(counted_sectors_, info_.sector_size);
  WriteNewVolume(*this, shape, {info_.label, parameters_.mark_dirty});
  // The boot sector comes last: without it there is no volume.
  AlignedBuffer area(layout.boot_area.count * shape.cluster_bytes());
  if (const uint64_t rest = area.size() / shape.sector_bytes - 1; rest > 0) {
    WriteSectors(1, rest, area.data() + shape.sector_bytes);
  }
  std::ranges::copy(MakeBootSector(boot), area.data());
  WriteBootSectors(area);
  FinishCopy();
  volume_.SetGeometry(boot);
}

void NTFSProcessor::CopyFrom(FSProcessor& source) {
  auto& from = dynamic_cast<NTFSProcessor&>(source);
  const bool may_align = !parameters_.fixed_layout && info_.start_sector != 0;
  VolumeCopy copy({from.volume_, from.maps_, from.kept_files_}, *this, may_align);
  const auto boot_records = from.info_.boot_record_positions;
  copy.Plan();

  constexpr uint64_t kBootSectors = 2;
  counted_sectors_ = written_sectors_ + copy.planned_sectors() + kBootSectors;
  progress_.Start(counted_sectors_, info_.sector_size);
  copy.Write();
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());
  ntfs::StoreBootSector(copy.boot(), sector);
  WriteBootSectors(sector);
  counted_sectors_ += copy.unplanned_sectors();
  FinishCopy();

  for (size_t i = 1; i < boot_records.size(); ++i) {
    if (const auto place = copy.FindNewPlace(boot_records[i])) {
      info_.boot_record_positions[i] = *place;
    }
  }
  info_.free_blocks = copy.free_clusters();
  info_.free_records = copy.free_records();
  std::swap(kept_files_, from.kept_files_);

  Load();
  LoadMft();
  const std::u16string wanted = parameters_.set_label ? parameters_.label : from.info_.label;
  if (wanted != from.info_.label) info_.label = StoreLabel(wanted) ? wanted : from.info_.label;
  if (parameters_.mark_dirty) MarkDirty();
}

}  // namespace resizer
