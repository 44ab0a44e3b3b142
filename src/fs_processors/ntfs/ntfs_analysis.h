// Checks an NTFS volume, measures it, and finds the clusters that a copy or a backup must carry.
#pragma once

#include "fs_processors/ntfs/index_check.h"
#include "fs_processors/ntfs/needed_clusters.h"
#include "fs_processors/ntfs/ntfs_maps.h"
#include "fs_processors/partition_info.h"

namespace resizer {

class NtfsAnalysis {
 public:
  struct Options {
    const Bitmap& kept_files = kAllFiles;  // the others count as deleted
    bool exclude_page_files = false;       // their clusters need not be carried
  };

  // `volume` was loaded. The figures go to `figures`.
  NtfsAnalysis(NtfsVolume& volume, const Options& options, PartitionInfo& figures);

  // From the volume's own bitmap alone.
  NtfsMaps RunQuickly();
  // Reads every file record. `previous`, of an earlier analysis of this volume, saves that, or at
  // least the look into the indexes; null for none.
  NtfsMaps Run(const PartitionInfo* previous);

  // Reads the file records in the order in which a snapshot volume delivers them, and then those
  // that it did not deliver. Of the indexes, only the roots are checked.
  class DeliveryOrder {
   public:
    virtual ~DeliveryOrder() = default;
    // What is wanted: a bit for each unit of `unit_sectors` from the partition's start.
    virtual void Announce(const Bitmap& units, uint32_t unit_sectors) = 0;
    virtual uint64_t NextSector() = 0;  // of the partition; kNotFound when nothing is left
  };
  NtfsMaps RunInOrder(DeliveryOrder& order);

 private:
  void LoadClusterBitmap();
  void TakeOver(const PartitionInfo& previous);
  void BeginScan();
  void EndScan();
  void ScanRecords(bool check_indexes);
  void ScanImage(FileRecordBuffer& record, uint64_t number, std::span<uint8_t> image);
  void ScanDelivered(DeliveryOrder& order, Bitmap& missing);
  void ScanRecord(FileRecordBuffer& record, uint64_t number);
  void ScanFile(FileRecordBuffer& record);
  void ClaimClusters(const ntfs::Attribute& attribute);
  void CompareClusters();
  void DropRemadeMetadata(bool keep_clusters);
  uint64_t Release(FileAttributes& file, bool keep_clusters, ntfs::AttributeType type,
                   std::u16string_view name = {});
  void DropPageFiles();

  NtfsVolume& volume_;
  const Options options_;
  PartitionInfo& figures_;
  NeededClusters& needed_;
  NtfsMaps maps_;
  Bitmap marked_records_;  // in use, as the volume tells
  Bitmap claimed_;         // clusters that the attributes of files name
  std::optional<IndexCheck> index_check_;
};

}  // namespace resizer
