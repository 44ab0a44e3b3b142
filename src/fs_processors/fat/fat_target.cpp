// Making a FAT file system: its layout, what it consists of when it is empty, and the copy of
// another one.
//
// The boot sector is written last: before that there is no file system.
#include <algorithm>
#include <bit>
#include <cstring>

#include "fs_formats/fat/boot_sector.h"
#include "fs_processors/errors.h"
#include "fs_processors/fat/fat_data_mover.h"
#include "fs_processors/fat/fat_directory_writer.h"
#include "fs_processors/fat/fat_placement.h"
#include "fs_processors/fat/fat_processor.h"
#include "fs_processors/fat/fat_target_layout.h"

namespace resizer {

namespace {

// Where loaders of FAT32 keep more of their program. Ours needs no more, but whoever looks at these
// sectors expects the signature.
constexpr uint32_t kFurtherProgram[] = {2, 8, 12};

constexpr uint32_t kPageBytes = 4096;  // clusters begin at a multiple, so that caches like them

bool IsFat(FileSystemKind kind) {
  return kind == FileSystemKind::kFat16 || kind == FileSystemKind::kFat32;
}

// No clusters: the root directory of FAT12 and FAT16.
void WriteNewDirectory(const FatVolume& volume, std::vector<uint8_t> entries,
                       std::span<const uint32_t> clusters) {
  const DirectoryPlace place(clusters.begin(), clusters.end());
  const uint64_t size =
      place.empty() ? uint64_t{volume.layout.root_directory_sectors} * volume.layout.sector_size
                    : place.size() * volume.ClusterBytes();
  if (entries.size() > size) {
    ThrowInternalError(Here(), "Internal error: not enough space to convert directory");
  }
  AlignedBuffer contents(size);
  std::ranges::copy(entries, contents.data());
  volume.WriteDirectory(place, contents);
  volume.partition().UpdateProgress();
}

// False when there is no such copy at this sector of the drive.
bool AdaptBootSectorCopy(uint64_t position, FileSystemKind old_kind, const FatVolume& volume) {
  FSProcessor& partition = volume.partition();
  const uint64_t start = partition.info().start_sector;
  if (position == start) return true;
  const fat::Layout& layout = volume.layout;
  const uint64_t sector = position - start;
  if (position < start + layout.DataStart() || sector >= layout.SectorCount()) return false;
  AlignedBuffer copy(layout.sector_size);
  partition.ReadSectors(sector, 1, copy.data());
  if (!fat::boot_sector::IsBootSector(copy.data())) return false;
  if (old_kind != layout.kind) {
    const fat::BootCode code = fat::DetectBootCode(old_kind, copy.data());
    if (code.loader == fat::BootLoader::kNone) return false;
    fat::MakeBootSector(layout.kind, code, copy.data());
  }
  AlignedBuffer boot(layout.sector_size);
  partition.ReadSectors(0, 1, boot.data());
  const size_t figures_end = volume.IsFat32() ? 90 : 62;
  std::copy(boot.data() + 11, boot.data() + figures_end, copy.data() + 11);
  fat::boot_sector::kHiddenSectors.Set(copy.data(), static_cast<uint32_t>(start));
  partition.WriteSectors(sector, 1, copy.data());
  return true;
}

// Some boot loaders keep copies of the boot sector in files.
void AdaptBootSectorCopies(const FatVolume& old, std::span<const uint32_t> copies,
                           const FatPlacement& placement, const FatVolume& volume) {
  const PartitionInfo& old_info = old.partition().info();
  PartitionInfo& info = volume.partition().info();
  const auto new_position = [&](uint32_t cluster) {
    const uint32_t moved = placement.NewFirstCluster(cluster);
    return moved == FatVolume::kNoCluster ? 0 : info.start_sector + volume.SectorOf(moved);
  };
  const uint64_t old_start = old_info.start_sector;
  for (size_t i = 0; i < info.boot_record_positions.size(); ++i) {
    const uint64_t position = old_info.boot_record_positions[i];
    const uint64_t data = old_start + old.layout.DataStart();
    uint64_t& moved = info.boot_record_positions[i];
    moved = 0;
    if (position != 0 && position == old_start) {
      moved = info.start_sector;
    } else if (position >= data && (position - data) % old.layout.cluster_size == 0) {
      const uint64_t cluster = (position - data) / old.layout.cluster_size;
      if (cluster < old.layout.cluster_count) moved = new_position(cluster);
    }
  }
  uint64_t& first = info.boot_record_positions[0];
  if (first != 0 && !AdaptBootSectorCopy(first, old.layout.kind, volume)) first = 0;
  for (const uint32_t cluster : copies) {
    const uint64_t position = new_position(cluster);
    if (position != 0) AdaptBootSectorCopy(position, old.layout.kind, volume);
  }
}

}  // namespace

void FATProcessor::CalculateParameters(const ResizeParameters& parameters, FSProcessor* source) {
  if (!std::has_single_bit(info_.sector_size) || info_.sector_size < 512 ||
      info_.sector_size > 4096) {
    throw FormatImpossible(Here());
  }
  if (source && !IsFat(source->GetKind())) throw ResizeImpossible(Here());
  if (source && source->info().sector_size != info_.sector_size) throw SectorSizeMismatch(Here());

  const auto* from = static_cast<FATProcessor*>(source);
  PartitionInfo figures;
  if (from) figures = from->GetInfo();
  volume_.layout = CalculateFatLayout({.kind = GetKind(),
                                       .sector_size = info_.sector_size,
                                       .sector_count = info_.sector_count,
                                       .source = from ? &figures : nullptr},
                                      parameters);
  if (!parameters.smallest_size) Align(from, parameters);

  const fat::Layout& layout = volume_.layout;
  info_.file_system_sectors = layout.SectorCount();
  info_.block_size = layout.cluster_size;
  info_.block_count = layout.cluster_count;
  info_.free_blocks = layout.cluster_count - CountNeededClusters(layout, from ? &figures : nullptr);
  hidden_sector_base_ = parameters.hidden_sector_base;
  marks_dirty_ = parameters.mark_dirty;
  info_.record_count = 1;  // room for a label
  if (from) TakeFiguresOf(*from, parameters);
  if (parameters.set_label) TakeLabel(parameters.label);
  writes_label_ = !from || parameters.set_label || from->GetKind() != GetKind();
}

void FATProcessor::TakeFiguresOf(const FATProcessor& source, const ResizeParameters& parameters) {
  const PartitionInfo& figures = source.info();
  info_.file_count = figures.file_count;
  info_.directory_count = figures.directory_count;
  info_.total_file_bytes = figures.total_file_bytes;
  info_.record_count = figures.record_count;
  info_.fat.needed_clusters = figures.fat.needed_clusters;
  info_.label = figures.label;
  if (!parameters.new_identifier) info_.volume_identifier = figures.volume_identifier;
  label_ = source.label_;
  boot_code_ = source.boot_code_;
}

// In place, clusters begin where most of the data can stay.
void FATProcessor::Align(const FATProcessor* source, const ResizeParameters& parameters) {
  fat::Layout& layout = volume_.layout;
  PartitionInfo figures;
  if (source) figures = source->GetInfo();
  const FatTarget target{.kind = GetKind(),
                         .sector_size = info_.sector_size,
                         .sector_count = info_.sector_count,
                         .source = source ? &figures : nullptr};
  const uint64_t least = LeastClusters(layout, target.source, parameters);

  if (source && !parameters.fixed_layout && Overlaps(*source)) {
    const FatPlacement placement(source->volume_, source->contents_, volume_);
    const uint32_t remainder =
        placement.MostCommonRemainder() - static_cast<uint32_t>(info_.start_sector);
    const FatAlignment alignment{layout.cluster_size, remainder};
    if (AlignClusters(alignment, target, least, layout)) return;
  }
  const uint32_t wanted = parameters.smallest_cluster_size;
  uint32_t unit = std::has_single_bit(wanted) && wanted <= layout.cluster_size ? wanted : 1;
  const uint32_t page = kPageBytes / layout.sector_size;
  if (page <= layout.cluster_size) unit = std::max(unit, page);
  AlignClusters({unit, 0}, target, least, layout);
}

// Room for the boot sector and whatever else a system keeps in front of the table. Of a file system
// of the same kind, what lies there is taken over.
AlignedBuffer FATProcessor::MakeReservedArea(const FATProcessor* source) {
  const fat::Layout& layout = volume_.layout;
  const uint32_t size = layout.sector_size;
  AlignedBuffer area(uint64_t{layout.reserved_sectors} * size);
  if (source && source->GetKind() == GetKind()) {
    const uint32_t common =
        std::min(layout.reserved_sectors, source->volume_.layout.reserved_sectors);
    source->volume_.partition().ReadSectors(0, common, area.data());
  } else {
    fat::MakeBootSector(GetKind(), boot_code_, area.data());
    for (const uint32_t sector : kFurtherProgram) {
      if (!volume_.IsFat32() || sector >= layout.reserved_sectors) break;
      fat::boot_sector::kSignature.Set(area.data() + sector * size,
                                       fat::boot_sector::kSignatureValue);
    }
  }

  uint8_t* boot = area.data();
  fat::WriteLayout(layout, boot);
  SetPlaceInBootSector(boot, hidden_sector_base_);
  fat::boot_sector::Of(GetKind(), fat::boot_sector::kSerialNumber)
      .Set(boot, LoadLe<uint32_t>(info_.volume_identifier.data()));
  if (writes_label_) fat::SetLabel(GetKind(), label_, boot);
  if (marks_dirty_) fat::MarkDirty(GetKind(), boot);

  using fat::boot_sector::kCopyPosition, fat::boot_sector::kInfoPosition;
  if (volume_.IsFat32() && layout.reserved_sectors > kInfoPosition) {
    fat::MakeInfoSector(info_.free_blocks, boot + kInfoPosition * size);
  }
  for (const uint32_t sector : {0u, kInfoPosition}) {
    if (!volume_.IsFat32() || layout.reserved_sectors <= kCopyPosition + sector) continue;
    std::memcpy(boot + (kCopyPosition + sector) * size, boot + sector * size, size);
  }
  return area;
}

void FATProcessor::StartWriting(uint64_t data_clusters) {
  const fat::Layout& layout = volume_.layout;
  counted_sectors_ = layout.DataStart() + data_clusters * layout.cluster_size;
  progress_.Start(counted_sectors_, layout.sector_size);
}

void FATProcessor::WriteMetadata() {
  Bitmap used(volume_.layout.cluster_count);
  std::vector<uint32_t> root;
  if (volume_.IsFat32()) {
    root.push_back(0);
    used.Set(0);
    volume_.layout.root_cluster = 2;
  }
  volume_.table.Create(std::move(used));
  StartWriting(root.size());
  const AlignedBuffer reserved = MakeReservedArea(nullptr);

  std::vector<uint8_t> entries;
  AppendLabel(label_, entries);
  WriteNewDirectory(volume_, std::move(entries), root);
  volume_.WriteTables();
  WriteSectors(0, volume_.layout.reserved_sectors, reserved.data());
  FinishCopy();
}

void FATProcessor::CopyFrom(FSProcessor& source_processor) {
  auto& source = static_cast<FATProcessor&>(source_processor);
  const bool in_place = Overlaps(source);
  FatPlacement placement(source.volume_, source.contents_, volume_);
  placement.Assign(in_place);
  placement.FillTable(volume_.table);
  const std::vector<uint32_t>& links = volume_.table.links();
  info_.bad_blocks = std::ranges::count(links, uint32_t{FatTable::kBad});
  info_.free_blocks = volume_.layout.cluster_count - links.size();
  if (volume_.IsFat32()) {
    const uint32_t source_root = source.volume_.Root();
    volume_.layout.root_cluster = placement.NewFirstCluster(source_root) + 2;
  }
  const AlignedBuffer reserved = MakeReservedArea(&source);
  StartWriting(placement.data_count() - placement.staying() +
               placement.directory_clusters().size());

  const std::span<const FatPlacement::Directory> directories = placement.directories();
  FatDataMover mover(source.volume_, volume_, placement, in_place);
  std::vector<std::vector<uint8_t>> rewritten(directories.size());
  const auto rewrite = [&](size_t i) {
    rewritten[i] = RewriteDirectory(source, placement, directories[i].first);
  };
  // In place, the files' data may land on the directories.
  for (size_t i = 0; in_place && i < directories.size(); ++i) rewrite(i);
  mover.Run();
  for (size_t i = 0; i < directories.size(); ++i) {
    if (!in_place) rewrite(i);
    WriteNewDirectory(
        volume_, std::move(rewritten[i]),
        placement.directory_clusters().subspan(directories[i].place, directories[i].clusters));
  }
  volume_.WriteTables();
  WriteSectors(0, volume_.layout.reserved_sectors, reserved.data());
  FinishCopy();
  AdaptBootSectorCopies(source.volume_, source.contents_.boot_sector_copies, placement, volume_);
}

std::vector<uint8_t> FATProcessor::RewriteDirectory(const FATProcessor& source,
                                                    const FatPlacement& placement, uint32_t first) {
  const FatVolume& volume = source.volume_;
  const uint32_t cluster =
      first == FatVolume::kFixedRoot ? first : static_cast<uint32_t>(volume.table.ClusterOf(first));
  const bool is_root = cluster == volume.Root();
  const DirectoryRewriter rewriter{
      .source = volume,
      .target_kind = GetKind(),
      .kept_files = source.kept_files_,
      .new_first_cluster = [&](uint32_t old_cluster) {
        const uint32_t moved = placement.NewFirstCluster(old_cluster);
        if (moved == FatVolume::kNoCluster) {
          ThrowInternalError(Here(), "Internal error: FAT directory became corrupted");
        }
        return moved + 2;
      }};
  std::vector<uint8_t> entries =
      rewriter.Rewrite(volume.ReadDirectory(volume.PlaceOfDirectory(cluster)), is_root);
  if (is_root) AppendLabel(label_, entries);
  return entries;
}

}  // namespace resizer
