// The file-allocation table in memory: which clusters are used, and how they are chained.
//
// Clusters count from 0. A used cluster also has a rank, the number of used clusters before it, and
// the links are a list by rank: so a table takes room for what is used only.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/bitmap.h"
#include "fs_formats/fat/layout.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

class FatTable {
 public:
  // What a used cluster is linked to: one of these, or kFirstLink plus the rank of the next cluster
  // of its chain.
  static constexpr uint32_t kInvalid = 0;  // a cluster that is free or does not exist
  static constexpr uint32_t kBad = 1;
  static constexpr uint32_t kEnd = 2;
  static constexpr uint32_t kFirstLink = 3;

  FatTable() = default;
  FatTable(const FatTable&) = delete;
  FatTable& operator=(const FatTable&) = delete;

  // Reads the active copy, whose layout a boot sector gave. The answer is what was found wrong, in
  // bits of PartitionInfo::analysis_flags. With `compare`, other copies that should be equal are
  // read as well.
  uint32_t Read(FSProcessor& partition, const fat::Layout& layout, bool compare);

  // A new table with these clusters in use, each the end of a chain.
  void Create(Bitmap used);
  void Link(uint64_t cluster, uint64_t next);
  void MarkBad(uint64_t cluster) { links_[RankOf(cluster)] = kBad; }

  // Writes the whole of a copy anew. Invalid links are written as bad clusters.
  void Write(FSProcessor& partition, const fat::Layout& layout, uint8_t copy) const;

  const Bitmap& used_clusters() const { return used_; }
  uint32_t RankOf(uint64_t cluster) const {
    return static_cast<uint32_t>(ranks_.CountSetBits(0, cluster));
  }
  uint64_t ClusterOf(uint32_t rank) const { return ranks_.FindNthSetBit(0, rank); }

  std::vector<uint32_t>& links() { return links_; }
  const std::vector<uint32_t>& links() const { return links_; }

  // The ranks of a chain in its order. It must be one that ends.
  template <typename Visit>
  void ForEachInChain(uint32_t rank, Visit visit) const {
    for (;;) {
      const uint32_t link = links_[rank];
      visit(rank);
      if (link < kFirstLink) return;
      rank = link - kFirstLink;
    }
  }
  std::vector<uint64_t> ClustersOfChain(uint32_t rank) const;

 private:
  bool IsEqual(FSProcessor& partition, const fat::Layout& layout, uint8_t copy,
               uint32_t& findings) const;
  void LinkByRank();
  uint32_t EntryOf(uint32_t rank, uint64_t cluster, uint32_t entry_bits) const;
  // What the used cluster of this rank is linked to.
  uint64_t ClusterBehind(uint32_t rank, uint64_t cluster) const;

  Bitmap used_;
  IndexedBitmap ranks_;
  std::vector<uint32_t> links_;
};

}  // namespace resizer
