#include "fs_processors/ntfs/ntfs_volume.h"

#include <algorithm>
#include <cstring>

#include "fs_processors/errors.h"
#include "fs_processors/ntfs/file_attributes.h"
#include "kernel/rounding.h"

namespace resizer {

using ntfs::AttributeType;
namespace system_record = ntfs::system_record;

namespace {

constexpr uint64_t kLongestLabel = 32;  // units that are read
constexpr uint64_t kLargestBootArea = uint64_t{1} << 31;

}  // namespace

void NtfsVolume::Open() {
  if (partition_.info().sector_size < 512) throw InvalidFileSystem(Here());
  AlignedBuffer sector(partition_.info().sector_size);
  partition_.ReadSectors(0, 1, sector.data());
  const std::optional<ntfs::BootSector> boot = ntfs::ParseBootSector(sector);
  if (!boot && ntfs::HasLargerClusters(sector)) {
    throw ErrorInSuperblock(Here(), resizer_errors::kUnsupportedFileSystemVersion);
  }
  if (!boot) throw InvalidFileSystem(Here());
  boot_ = *boot;
}

void NtfsVolume::SetMft(ntfs::RunList runs, uint64_t record_count, uint64_t mirror_records) {
  mft_runs_ = std::move(runs);
  record_count_ = record_count;
  mirror_records_ = mirror_records;
}

void NtfsVolume::LoadMft() {
  LoadMftRuns();
  LoadMirror();
  LoadBootArea();
  LoadLabel();
}

void NtfsVolume::LoadMftRuns() {
  // To begin with, one record is known to be there.
  const uint64_t first_clusters = DivideUp(record_sectors(), cluster_sectors());
  ntfs::RunList first;
  first.Append(boot_.mft_cluster, first_clusters);
  SetMft(std::move(first), 1, 0);

  FileRecordBuffer record(*this);
  record.Load(system_record::kMft);
  if (!record.is_base()) throw CorruptFileRecord(Here());
  const std::optional<ntfs::Attribute> data = record.record().Find(AttributeType::kData);
  if (!data || data->resident() || data->flags() != 0 || data->data_size() % record_bytes() != 0) {
    throw CorruptFileRecord(Here());
  }
  record_count_ = data->data_size() / record_bytes();
  if (record_count_ < system_record::kFirstUserFile) throw CorruptFileRecord(Here());

  // A later piece may lie in a record that an earlier one leads to.
  FileAttributes attributes(*this, record);
  bool is_first = true;
  attributes.ForEachPiece(AttributeType::kData, {}, [&](const ntfs::Attribute& piece) {
    const std::optional<ntfs::RunList> runs = piece.ReadRuns(cluster_count());
    if (!runs) throw CorruptRunList(Here());
    if (is_first) {
      if (runs->empty() || runs->runs()[0].lcn != boot_.mft_cluster ||
          runs->runs()[0].length < first_clusters) {
        throw CorruptFileRecord(Here());
      }
      mft_runs_ = {};
      is_first = false;
    }
    for (const ntfs::Run& run : runs->runs()) {
      if (run.is_hole()) throw CorruptRunList(Here());
      mft_runs_.Append(run.lcn, run.length);
    }
  });
  if (is_first) throw CorruptAttributeList(Here());
  if (DivideUp(record_count_, cluster_sectors()) > cluster_count() ||
      DivideUp(record_count_ * record_sectors(), cluster_sectors()) > mft_runs_.end_vcn()) {
    throw CorruptFileRecord(Here());
  }
  leading_records_ =
      std::min<uint64_t>(system_record::kFirstUserFile,
                         mft_runs_.runs()[0].length * cluster_sectors() / record_sectors());
}

void NtfsVolume::LoadMirror() {
  FileRecordBuffer record(*this);
  record.Load(system_record::kMirror);
  const auto data = FileAttributes(*this, record).LoadRuns(AttributeType::kData);
  if (!data || data->size == 0 || data->size % record_bytes() != 0 ||
      data->size / record_bytes() > record_count_ ||
      data->runs.runs()[0].lcn != boot_.mirror_cluster ||
      data->runs.runs()[0].length < DivideUp(data->size, cluster_bytes())) {
    throw CorruptFileRecord(Here());
  }
  mirror_records_ = data->size / record_bytes();
}

void NtfsVolume::LoadBootArea() {
  FileRecordBuffer record(*this);
  record.Load(system_record::kBoot);
  const auto data = FileAttributes(*this, record).LoadRuns(AttributeType::kData);
  if (!data || data->size < sector_bytes() || data->runs.runs()[0].lcn != 0) {
    throw CorruptFileRecord(Here());
  }
  boot_clusters_ = std::min(data->runs.runs()[0].length,
                            DivideUp(std::min(data->size, kLargestBootArea), cluster_bytes()));
}

void NtfsVolume::LoadLabel() {
  FileRecordBuffer record(*this);
  record.Load(system_record::kVolume);
  const std::optional<ntfs::Attribute> name = record.record().Find(AttributeType::kVolumeName);
  if (!name || !name->resident()) return;
  label_.resize(std::min(name->value().size() / 2, kLongestLabel));
  std::memcpy(label_.data(), name->value().data(), 2 * label_.size());
}

void NtfsVolume::CheckRecordRange(uint64_t first, uint64_t count) const {
  if (count > record_count_ || first > record_count_ - count) throw InvalidFileReference(Here());
}

void NtfsVolume::ReadRecords(uint64_t first, uint64_t count, uint8_t* buffer) {
  CheckRecordRange(first, count);
  ReadRuns(mft_runs_, first * record_sectors(), count * record_sectors(), buffer);
}

void NtfsVolume::WriteRecords(uint64_t first, uint64_t count, const uint8_t* buffer) {
  CheckRecordRange(first, count);
  WriteRuns(mft_runs_, first * record_sectors(), count * record_sectors(), buffer);
  if (first < mirror_records_) {
    partition_.WriteSectors(boot_.mirror_cluster * cluster_sectors() + first * record_sectors(),
                            std::min(count, mirror_records_ - first) * record_sectors(), buffer);
  }
}

NtfsVolume::Extent NtfsVolume::MapSector(const ntfs::RunList& runs, uint64_t sector) const {
  const std::optional<ntfs::Run> run = runs.Find(sector / cluster_sectors());
  if (!run || run->is_hole()) throw InvalidFileReference(Here());
  const uint64_t skipped = sector % cluster_sectors();
  return {run->lcn * cluster_sectors() + skipped, run->length * cluster_sectors() - skipped};
}

template <typename Transfer>
void NtfsVolume::ForEachExtent(const ntfs::RunList& runs, uint64_t sector, uint64_t count,
                               Transfer transfer) const {
  for (uint64_t done = 0; done < count;) {
    const Extent extent = MapSector(runs, sector + done);
    const uint64_t sectors = std::min(extent.count, count - done);
    transfer(extent.sector, sectors, done * sector_bytes());
    done += sectors;
  }
}

void NtfsVolume::ReadRuns(const ntfs::RunList& runs, uint64_t sector, uint64_t count,
                          uint8_t* buffer) {
  ForEachExtent(runs, sector, count, [&](uint64_t first, uint64_t sectors, uint64_t offset) {
    partition_.ReadSectors(first, sectors, buffer + offset);
  });
}

void NtfsVolume::WriteRuns(const ntfs::RunList& runs, uint64_t sector, uint64_t count,
                           const uint8_t* buffer) {
  ForEachExtent(runs, sector, count, [&](uint64_t first, uint64_t sectors, uint64_t offset) {
    partition_.WriteSectors(first, sectors, buffer + offset);
  });
}

}  // namespace resizer
