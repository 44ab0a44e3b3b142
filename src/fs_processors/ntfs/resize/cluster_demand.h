// What a target must find room for, cluster by cluster, and what may not be torn apart.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_processors/ntfs/ntfs_maps.h"
#include "fs_processors/ntfs/resize/cluster_map.h"

namespace resizer {

// Neighbouring clusters of the target, filled from the source. Either one run fills them all, or it
// is a single cluster, which several runs may share and none need fill.
struct ClusterBlock {
  uint64_t clusters = 0;
  size_t first_run = 0;
  size_t run_count = 0;
};

// A compressed part of a file. Other systems read such parts only when they have 16 clusters, so
// none stays compressed when the size of clusters changes.
//
// An expanded part takes further clusters behind those of its compressed data. They are numbered as
// if the source went on behind its last cluster, and so get places beside the others.
struct UnitToExpand {
  struct Part {
    uint64_t source = 0;  // clusters of the source
    uint64_t length = 0;
  };
  std::vector<Part> compressed;  // in their order
  Part further;                  // may be none
};

class ClusterDemand {
 public:
  // With clusters of the same size, from the map of used clusters alone. Otherwise every file of
  // the volume is read: compressed ones are expanded, and each part of a file must keep its place
  // within larger clusters. `kept_files` leaves the others out.
  ClusterDemand(NtfsVolume& volume, const NtfsMaps& maps, const Bitmap& kept_files,
                const ClusterRatio& ratio);

  const ClusterRatio& ratio() const { return ratio_; }
  const std::vector<ClusterBlock>& blocks() const { return blocks_; }
  // Sources, and places counted from the beginning of the run's block.
  const std::vector<UnitRun>& runs() const { return runs_; }
  const std::vector<UnitToExpand>& to_expand() const { return to_expand_; }
  // Whether a unit of the source is one of a further cluster, which holds no data yet.
  bool IsFurther(uint64_t unit) const { return unit / ratio_.source >= volume_.cluster_count(); }
  // `runs` are those of a whole attribute, of which `first` is the first piece. Answers them with
  // the further clusters that it takes when expanded. FullCopyingRequired: the compression is not
  // known.
  ntfs::RunList Expand(const ntfs::Attribute& first, const ntfs::RunList& runs) const;
  // The files whose main data is compressed and will not be; empty without any.
  const Bitmap& expanded_files() const { return expanded_files_; }

  // Blocks that must stay neighbours: [first, end). The boot area comes first, and belongs at the
  // target's beginning.
  struct Group {
    size_t first = 0;
    size_t end = 0;
  };
  const std::vector<Group>& groups() const { return groups_; }

 private:
  void TakeUsedClusters(Bitmap used);
  void TakeSystemFiles();
  void TakeFile(uint64_t number, FileRecordBuffer& record);
  void TakeOtherFiles(const Bitmap& records, const Bitmap& kept_files);
  void TakeAttribute(const ntfs::RunList& runs);
  void TakeRun(uint64_t vcn, uint64_t lcn, uint64_t length);
  void FindUnitsToExpand(uint32_t unit, const ntfs::RunList& expanded);
  void TakeWhole(uint64_t first, uint64_t clusters);

  NtfsVolume& volume_;
  const ClusterRatio ratio_;
  std::vector<ClusterBlock> blocks_;
  std::vector<UnitRun> runs_;
  std::vector<UnitToExpand> to_expand_;
  Bitmap expanded_files_;
  std::vector<Group> groups_;
  uint64_t shared_vcn_ = ~uint64_t{0};  // of the last block, when it is a single cluster
};

// Counts anew what the files of an analysed volume would take in clusters of other sizes.
void CountNeededClusters(NtfsVolume& volume, const Bitmap& used_records,
                         PartitionInfo::Ntfs& figures);

// Data that a copy makes anew, whose old clusters nobody needs.
bool IsRemade(uint64_t record, const ntfs::Attribute& attribute);

}  // namespace resizer
