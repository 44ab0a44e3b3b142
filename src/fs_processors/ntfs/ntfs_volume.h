// An NTFS volume on a partition: its geometry, its file records, and the data that run lists name.
// Everything that works on the volume takes a reference to it.
//
// Two steps of loading: Open reads the boot sector; LoadMft finds the file records. All errors are
// thrown, those of the partition among them.
#pragma once

#include <optional>
#include <span>
#include <string>

#include "fs_formats/bitmap.h"
#include "fs_formats/ntfs/boot_sector.h"
#include "fs_formats/ntfs/run_list.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

class NtfsVolume {
 public:
  // `partition` is where sectors are read and written; it owns the volume.
  explicit NtfsVolume(FSProcessor& partition) : partition_(partition) {}

  // InvalidFileSystem: it holds something else.
  void Open();
  bool is_open() const { return boot_.cluster_size != 0; }
  // Where nothing is read: of a target that is yet to be written.
  void SetGeometry(const ntfs::BootSector& boot) { boot_ = boot; }

  // Can be called again; does everything anew.
  void LoadMft();
  // For a volume that is being written: where its records lie.
  void SetMft(ntfs::RunList runs, uint64_t record_count, uint64_t mirror_records);

  const ntfs::BootSector& boot() const { return boot_; }
  uint32_t sector_bytes() const { return boot_.sector_size; }
  uint32_t cluster_sectors() const { return boot_.cluster_size; }
  uint32_t cluster_bytes() const { return boot_.ClusterBytes(); }
  uint32_t record_sectors() const { return boot_.record_sectors; }
  uint32_t record_bytes() const { return boot_.RecordBytes(); }
  uint64_t cluster_count() const { return boot_.ClusterCount(); }

  // After LoadMft.
  uint64_t record_count() const { return record_count_; }
  uint64_t mirror_records() const { return mirror_records_; }  // copied behind the mirror's cluster
  uint64_t leading_records() const { return leading_records_; }  // at most 16, without a gap
  uint32_t boot_clusters() const { return boot_clusters_; }      // in one piece from cluster 0 on
  const ntfs::RunList& mft_runs() const { return mft_runs_; }
  const std::u16string& label() const { return label_; }

  // File records as they lie on the disk, with their update sequences. `buffer` is aligned as for
  // the partition. InvalidFileReference behind the last one.
  void ReadRecords(uint64_t first, uint64_t count, uint8_t* buffer);
  void WriteRecords(uint64_t first, uint64_t count, const uint8_t* buffer);  // the mirror too

  // Data of an attribute. `sector` counts from its start. A hole is an InvalidFileReference.
  void ReadRuns(const ntfs::RunList& runs, uint64_t sector, uint64_t count, uint8_t* buffer);
  void WriteRuns(const ntfs::RunList& runs, uint64_t sector, uint64_t count, const uint8_t* buffer);

  // The sectors of the partition from an attribute's sector on, as far as they have no gap.
  struct Extent {
    uint64_t sector = 0;
    uint64_t count = 0;
  };
  Extent MapSector(const ntfs::RunList& runs, uint64_t sector) const;

  FSProcessor& partition() { return partition_; }

 private:
  template <typename Transfer>
  void ForEachExtent(const ntfs::RunList& runs, uint64_t sector, uint64_t count,
                     Transfer transfer) const;
  void CheckRecordRange(uint64_t first, uint64_t count) const;
  void LoadMftRuns();
  void LoadMirror();
  void LoadBootArea();
  void LoadLabel();

  FSProcessor& partition_;
  ntfs::BootSector boot_;
  ntfs::RunList mft_runs_;
  uint64_t record_count_ = 1;
  uint64_t mirror_records_ = 0;
  uint64_t leading_records_ = 0;
  uint32_t boot_clusters_ = 0;
  std::u16string label_;
};

}  // namespace resizer
