// The file-allocation table of a mounted volume: how clusters are chained, and which are free.
//
// Clusters count from 2. Entries are read as they are needed, a few sectors at a time; where one of
// these cannot be read, the others still are, and a copy of the table stands in for it. It cannot
// be changed then.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "fs_drivers/cached_volume.h"
#include "fs_formats/bitmap.h"
#include "fs_formats/fat/layout.h"
#include "fs_formats/fat/table_entry.h"

// Clusters [first, end), which follow each other.
struct ClusterRun {
  uint32_t first = 0;
  uint32_t end = 0;
  uint32_t next = 0;  // where to go on, see GetRun and FindFreeRun

  uint32_t length() const { return end - first; }
};

class FATHandler {
 public:
  // Both outlive the table.
  FATHandler(CachedVolume& volume, const fat::Layout& layout);

  // Whether an entry's value, or a number in a directory, is that of a cluster.
  bool IsCluster(uint32_t value) const { return value >= 2 && value < end_; }
  uint32_t EndMark() const { return fat::EndMark(entry_bits_); }

  uint32_t GetEntry(uint32_t cluster);
  void SetEntry(uint32_t cluster, uint32_t value);
  // What an entry says already belongs to the present change, as if it were set now.
  void IncludeEntry(uint32_t cluster);
  // Whether two entries lie in one sector. A write that ends early has stored those before it, and
  // none behind.
  bool AreTogether(uint32_t cluster, uint32_t other) const;

  // The next clusters of a chain, from `run.next` on. Then `next` is what the last entry says: a
  // cluster, which may well be the run's `end`, or what ends the chain. False, and nothing changes,
  // when `next` was no cluster.
  bool GetRun(ClusterRun& run);

  // Free clusters, the first ones from `run.next` on, with wrap-around. Then `next` is where to go
  // on searching. False, and nothing changes, when there are none.
  bool FindFreeRun(ClusterRun& run);

  uint32_t CountFree();

 private:
  // The sectors of the table that are read and written with a cluster's entry.
  struct Window {
    uint64_t first, end;
  };

  Window WindowOf(uint32_t cluster) const;
  void LoadWindow(uint32_t cluster);
  // Sectors, counted from the start of the table, out of another copy of it.
  std::vector<uint8_t> ReadCopy(uint64_t first, uint64_t count);
  bool IsUnbroken(uint32_t cluster);
  uint32_t Group(uint32_t cluster) const { return cluster / group_size_; }
  uint32_t EndOfGroup(uint32_t cluster) const;

  CachedVolume& volume_;
  const fat::Layout& layout_;
  const uint32_t entry_bits_;
  const uint32_t end_;  // behind the last cluster
  // Sectors that hold whole entries, and how many: those of 12 bits may lie across a border.
  const uint32_t group_sectors_;
  const uint32_t group_size_;

  // Groups whose every entry names the following cluster: neither a free cluster nor the end of a
  // chain is in there.
  Bitmap unbroken_;
  uint64_t undone_ = 0;  // changes of the volume when it was made

  std::set<uint64_t> damaged_;  // windows, by their first sector, that are read group by group
  std::map<uint64_t, std::vector<uint8_t>> copies_;  // likewise, of groups that cannot be read
  BlockRef window_;                                  // none when a copy stands in for it
  uint8_t* entries_ = nullptr;                       // in there
  uint32_t window_first_ = 0;                        // entries
  uint32_t window_end_ = 0;
};
