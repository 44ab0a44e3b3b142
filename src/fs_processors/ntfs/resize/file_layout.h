// Puts the attributes of a file into file records anew, when they no longer fit where they were.
//
// What does not fit into the file's first record goes to the others that it has, then to free ones;
// an attribute list tells where. Nothing is written here.
#pragma once

#include <cstdint>
#include <map>
#include <vector>

#include "fs_processors/ntfs/file_attributes.h"
#include "fs_processors/ntfs/resize/attribute_converter.h"
#include "fs_processors/ntfs/resize/cluster_placement.h"
#include "fs_processors/ntfs/resize/record_supply.h"

namespace resizer {

// What waits to be written when the data is in its place.
struct PendingFiles {
  std::map<uint64_t, std::vector<uint8_t>> records;  // without their update sequences
  struct Contents {
    ntfs::RunList runs;
    std::vector<uint8_t> bytes;
  };
  std::vector<Contents> attribute_lists;  // those too long for a record
};

class FileLayout {
 public:
  // Records are taken from and given back to `used_records`.
  FileLayout(NtfsVolume& source, const ntfs::BootSector& target,
             const AttributeConverter& converter, const ClusterMap& map,
             ClusterPlacement& placement, Bitmap& used_records, PendingFiles& pending);

  // `base` is the number of the file's first record. FullCopyingRequired: there are too few free
  // records or clusters, or the file may have no others.
  void LayOut(uint64_t base);

 private:
  using Bytes = std::vector<uint8_t>;

  std::vector<Bytes> ConvertAttributes(FileAttributes& file) const;
  void Split(std::vector<Bytes>& attributes, uint32_t capacity) const;
  void ReleaseList(FileAttributes& file);
  void Store(FileAttributes& file, std::vector<Bytes> attributes);
  Bytes MakeListAttribute(const Bytes& list, uint32_t room);
  void CompleteList(const ntfs::FileRecord& base, Bytes list);
  void GiveBack(uint64_t reference);

  // The MFT tells where file records lie, its own further ones among them: whoever reads it must
  // find each of them by the pieces of the run list that come before.
  void SeparateFirstRecords(std::vector<Bytes>& attributes) const;
  void TakeMftRecords(const std::vector<Bytes>& attributes, std::vector<uint64_t>& references);

  NtfsVolume& source_;
  const ntfs::BootSector& target_;
  const AttributeConverter& converter_;
  const ClusterMap& map_;
  ClusterPlacement& placement_;
  RecordSupply supply_;
  PendingFiles& pending_;
};

}  // namespace resizer
