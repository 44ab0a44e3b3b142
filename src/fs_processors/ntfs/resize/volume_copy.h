// Copies an NTFS volume to a partition of another size, with clusters of the same or another size.
// The partition may be the one that the volume lies on.
//
// Everything is planned from the source first. Then the data goes to its places; then the file
// records, indexes and bitmaps are made to fit; the boot sector comes last. What fails in between
// leaves a partition that is neither the old volume nor the new one.
#pragma once

#include <map>
#include <memory>

#include "fs_processors/ntfs/ntfs_maps.h"
#include "fs_processors/ntfs/resize/data_mover.h"
#include "fs_processors/ntfs/resize/record_pass.h"

namespace resizer {

class VolumeCopy {
 public:
  struct Source {
    NtfsVolume& volume;
    const NtfsMaps& maps;
    const Bitmap& kept_files;
  };

  // `target` has its place and the figures that CalculateTarget gave it. `may_align` allows its
  // start to move by less than a cluster, so that data can stay where it is.
  VolumeCopy(const Source& source, FSProcessor& target, bool may_align);

  // Nothing is written yet. FullCopyingRequired: the volume cannot be copied like this.
  void Plan();
  // Known after Plan: what Write writes of data, records and bitmaps.
  uint64_t planned_sectors() const;

  void Write();
  // What Write did beyond the plan: indexes and compressed files are only looked into there.
  uint64_t unplanned_sectors() const { return unplanned_sectors_; }

  // The new volume; complete after Write, but for the boot sector.
  const ntfs::BootSector& boot() const { return boot_; }
  NtfsVolume& volume() { return target_volume_; }
  uint64_t free_clusters() const;
  uint64_t free_records() const;
  // Where the data of one of the source's sectors went, if it began a cluster in use; counted from
  // the beginning of the drive, as the sector.
  std::optional<uint64_t> FindNewPlace(uint64_t sector) const;

 private:
  std::map<uint64_t, uint64_t> FindShifts() const;
  void AlignTarget();
  void PlanClusters(ClusterPlacement::Way way);
  void ConvertIndexes();
  void ConvertIndexRecords(FileAttributes& file, const ntfs::Attribute& root);
  uint64_t further_records() const { return remade_.record_count - source_.record_count(); }
  void WriteFurtherRecords();
  void WriteMirror();
  void WriteContents(const ntfs::RunList& runs, const Bitmap* bitmap, uint8_t filler);
  template <typename Action>
  void Unplanned(Action action);

  NtfsVolume& source_;
  const NtfsMaps& maps_;
  const Bitmap& kept_files_;
  FSProcessor& target_;
  const bool may_align_;
  const ClusterRatio ratio_;
  ntfs::BootSector boot_;
  NtfsVolume target_volume_;

  // The plan.
  Bitmap used_records_;
  std::unique_ptr<ClusterDemand> demand_;
  RemadeFiles remade_;
  std::unique_ptr<ClusterPlacement> placement_;
  std::unique_ptr<AttributeConverter> converter_;
  std::unique_ptr<RecordPass> records_;
  std::unique_ptr<DataMover> mover_;
  uint64_t unplanned_sectors_ = 0;
};

}  // namespace resizer
