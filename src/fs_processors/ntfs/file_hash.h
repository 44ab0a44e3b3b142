// What an incremental backup needs to know of a volume: which clusters are in use and for what, and
// which files have not changed since the backup before.
//
// A file's digest is that of its file records, without what changes by mere reading. Only files
// with clusters of their own have one.
#pragma once

#include "fs_processors/fs_processor.h"
#include "fs_processors/ntfs/needed_clusters.h"
#include "fs_processors/ntfs/ntfs_maps.h"
#include "fs_processors/previous_digests.h"

namespace resizer {

class FileHash {
 public:
  struct Options {
    const Bitmap& kept_files;
    bool exclude_page_files = false;  // they get no digest
    std::vector<uint64_t> unhashed;   // references of further files that need none
    uint32_t chunk_clusters = 0;      // chunk starts are wanted from 2 upward
  };

  // `volume` was loaded. The figures go to `figures`.
  FileHash(NtfsVolume& volume, Options options, PartitionInfo& figures);

  // `hash` is replaced only when all went well.
  void Run(IncrementalHash& hash);

  Bitmap TakeUsedClusters() { return std::move(used_clusters_); }
  MetadataBitmaps TakeBitmaps() { return std::move(bitmaps_); }

 private:
  void TakeRecord(FileRecordBuffer& record, const PreviousDigests& previous);
  void Account(const FileRecordBuffer& record);
  void AccountClusters(uint64_t file, const ntfs::Attribute& attribute);
  void MarkChunks(const ntfs::Run& run);

  NtfsVolume& volume_;
  Options options_;
  PartitionInfo& figures_;
  Bitmap used_records_;
  Bitmap used_clusters_;
  MetadataBitmaps bitmaps_;
  IncrementalHash result_;
};

}  // namespace resizer
