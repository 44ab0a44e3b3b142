#include "fs_processors/ntfs/ntfs_processor.h"

#include <algorithm>
#include <cstring>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/exclusions.h"
#include "fs_processors/ntfs/file_hash.h"
#include "fs_processors/ntfs/file_traversal.h"
#include "fs_processors/ntfs/ntfs_analysis.h"
#include "fs_processors/ntfs/volume_layout.h"
#include "kernel/aligned_buffer.h"
#include "kernel/bytes.h"

namespace resizer {

using ntfs::AttributeType;
namespace system_record = ntfs::system_record;

void NTFSProcessor::Load() {
  volume_.Open();
  const ntfs::BootSector& boot = volume_.boot();
  if (boot.ClusterSectors() > info_.sector_count) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidPartitionSize);
  }
  if (boot.ClusterCount() > kMostClusters) {
    throw ErrorInSuperblock(Here(), resizer_errors::kFileSystemTooLarge);
  }
  info_.file_system_sectors = info_.sector_count;  // the boot sector's copy lies behind the volume
  info_.block_size = boot.cluster_size;
  info_.block_count = boot.ClusterCount();
  info_.record_size = boot.RecordBytes();
  info_.volume_identifier = {};
  StoreLe(info_.volume_identifier.data(), boot.serial_number);
}

void NTFSProcessor::LoadMft() {
  if (!volume_.is_open()) Load();
  volume_.LoadMft();
  info_.record_count = volume_.record_count();
  info_.boot_area_sectors = volume_.boot_clusters() * volume_.cluster_sectors();
  if (!volume_.label().empty()) info_.label = volume_.label();
}

void NTFSProcessor::Analyze(const AnalysisOptions& options) {
  LoadMft();
  NtfsAnalysis analysis(volume_, {kept_files_, exclude_page_files_}, info_);
  maps_ = options.quick ? analysis.RunQuickly() : analysis.Run(options.previous);
  may_hide_compression_ = options.previous && options.previous->ntfs.expansion_clusters == 0;
}

void NTFSProcessor::AnalyzeWithSnapshot() {
  class Order : public NtfsAnalysis::DeliveryOrder {
   public:
    explicit Order(NTFSProcessor& processor) : processor_(processor) {}
    void Announce(const Bitmap& units, uint32_t unit_sectors) override {
      processor_.QuerySnapshot({.first_sector = 0,
                                .block_size = unit_sectors,
                                .block_count = units.count(),
                                .used_blocks = &units},
                               true);
    }
    uint64_t NextSector() override {
      const uint64_t sector = processor_.CheckSnapshot();
      if (sector == kNotFound) return sector;
      if (sector < processor_.info_.start_sector) throw SnapshotError(Here());
      return sector - processor_.info_.start_sector;
    }

   private:
    NTFSProcessor& processor_;
  };
  LoadMft();
  Order order(*this);
  maps_ = NtfsAnalysis(volume_, {kept_files_, false}, info_).RunInOrder(order);
}

void NTFSProcessor::FixupInPlace(const ResizeParameters& parameters) {
  Load();
  const uint64_t copy = FindBootSectorCopy();
  if (!KeepsAll(kept_files_) || parameters.mark_dirty) LoadMft();
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());
  ntfs::boot_sector::kTotalSectors.Set(sector.data(), volume_.boot().ClusterSectors());
  if (!parameters.keep_geometry) {
    SetPlaceInBootSector(sector.data(), parameters.hidden_sector_base);
  }
  if (!KeepsAll(kept_files_)) KeepOnlyFiles(volume_, kept_files_, info_.ntfs.old_layout);
  WriteSectors(0, 1, sector.data());
  if (copy != 0) WriteSectors(copy, 1, sector.data());
  if (parameters.mark_dirty) MarkDirty();
}

// 0 when the volume has none: without room behind its clusters, the last sector holds data.
uint64_t NTFSProcessor::FindBootSectorCopy() {
  const ntfs::BootSector& boot = volume_.boot();
  const uint64_t last = info_.sector_count - 1;
  const bool has_room = last >= boot.ClusterSectors();
  if (has_room && !info_.ntfs.old_layout) return last;
  const uint64_t middle = boot.ClusterCount() / 2 * boot.cluster_size;
  info_.ntfs.old_layout = IsBootSectorCopy(middle);
  if (info_.ntfs.old_layout) return middle;
  return has_room ? last : 0;
}

bool NTFSProcessor::IsBootSectorCopy(uint64_t position) {
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(position, 1, sector.data());
  const std::optional<ntfs::BootSector> copy = ntfs::ParseBootSector(sector);
  return copy && copy->serial_number == volume_.boot().serial_number;
}

void NTFSProcessor::TraverseFiles(FileFilter& filter, uint32_t option, bool) {
  LoadMft();
  kept_files_ = FileTraversal(volume_, filter, {option, kept_files_, exclude_page_files_}).Run();
}

void NTFSProcessor::GetIncrementalHash(IncrementalHash& hash) {
  LoadMft();
  FileHash files(volume_,
                 {.kept_files = kept_files_,
                  .exclude_page_files = exclude_page_files_,
                  .unhashed = QuerySnapshotHash(),
                  .chunk_clusters = hash_chunk_size_},
                 info_);
  files.Run(hash);
  maps_.used_clusters = files.TakeUsedClusters();
  metadata_bitmaps_ = files.TakeBitmaps();
}

PartitionInfo NTFSProcessor::GetInfo() const {
  PartitionInfo info = FSProcessor::GetInfo();
  const uint64_t volume = info_.block_count * info_.block_size;
  const uint32_t copy = volume < info_.file_system_sectors && !info_.ntfs.old_layout ? 1 : 0;
  const uint64_t recorded = volume_.boot().total_sectors;
  info.file_system_sectors = volume + copy;
  info.total_sectors = (recorded != 0 ? recorded : volume) + copy;
  return info;
}

void NTFSProcessor::SetPartitionInfo(const PartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  if (info_.sector_size < 512) {
    ThrowInternalError(Here(), "Internal error: invalid NTFS sector size");
  }
  // Where there is a drive, its boot sector tells how many clusters there are.
  const bool fits =
      info_.drive || info_.block_count <= info_.file_system_sectors / info_.block_size;
  if (!ntfs::IsValidClusterFactor(info_.block_size) || !fits) {
    ThrowInternalError(Here(), "Internal error: invalid NTFS partition information");
  }
  if (!info_.drive && info_.block_count > kMostClusters) throw LimitOf32Bit(Here());
  info_.file_system_sectors = info_.drive ? info_.sector_count : info.sector_count;
}

void NTFSProcessor::SetVolumeLabel(const ResizeParameters& parameters) {
  LoadMft();
  ResetCancelFlag();
  if (parameters.set_label) {
    if (!StoreLabel(parameters.label)) throw UnableToSetVolumeLabel(Here());
    info_.label = parameters.label;
  }
  if (parameters.mark_dirty) MarkDirty();
}

// False, and nothing changes, when the volume has no label or no room for a longer one.
bool NTFSProcessor::StoreLabel(const std::u16string& label) {
  constexpr size_t kLongestLabel = 32;
  FileRecordBuffer record(volume_);
  record.Load(system_record::kVolume);
  const auto name = FileAttributes(volume_, record).Find(AttributeType::kVolumeName);
  if (!name || !name->resident() || name->holder != &record) return false;
  const std::u16string_view text =
      std::u16string_view(label).substr(0, std::min(label.find(u'\0'), kLongestLabel));
  const std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), 2 * text.size());
  if (!record.record().SetValue(*name, bytes)) return false;
  record.Save();
  return true;
}

void NTFSProcessor::MarkDirty() {
  namespace volume_information = ntfs::volume_information;
  FileRecordBuffer record(volume_);
  record.Load(system_record::kVolume);
  const auto information = record.record().Find(AttributeType::kVolumeInformation);
  if (!information || !information->resident() ||
      information->value().size() < volume_information::kSize) {
    return;
  }
  uint8_t* value = information->value().data();
  volume_information::kFlags.Set(
      value, volume_information::kFlags.Get(value) | volume_information::kDirty);
  record.Save();
}

}  // namespace resizer
