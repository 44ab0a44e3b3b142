// Checks the indexes of a whole volume: that every record in use is sound and reached from the root
// by exactly one way.
//
// A volume has many indexes, spread all over it. Records that can have no children are therefore
// not read with their index but collected, and read in the order in which they lie on the disk.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "fs_processors/ntfs/file_attributes.h"
#include "fs_processors/ntfs/index_reader.h"

namespace resizer {

class IndexCheck {
 public:
  explicit IndexCheck(NtfsVolume& volume);

  // All throw CorruptIndex; a collected record's fault is found later than the others.
  void Check(FileAttributes& file, const ntfs::Attribute& root);
  void Finish();

  // Sectors of the records by their size: entry c for records of 1024 * 2^c bytes. Each index's
  // first record counts only when it has children.
  const std::array<uint64_t, 7>& sectors() const { return sectors_; }
  void CountAttributeList(uint32_t sectors) { sectors_[6] += sectors; }

 private:
  struct Leaf {
    uint64_t sector;
    uint64_t vcn;
  };

  void CountRecord(uint32_t record_sectors);
  uint64_t CollectLeaves(const IndexRecords& records, BitRun run, uint32_t record_vcns);
  void CheckLeaves();
  void CheckLeaf(const Leaf& leaf, std::span<uint8_t> record) const;

  NtfsVolume& volume_;
  const uint32_t leaf_bytes_;  // of the records that are collected
  std::vector<Leaf> leaves_;
  std::array<uint64_t, 7> sectors_{};
};

}  // namespace resizer
