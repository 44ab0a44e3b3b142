// Moves the data of a partition to its new places, also when old and new places overlap.
//
// The data is cut into pieces, each one write at the target. Where a piece would be written over
// data that is still needed, that is moved first. Only where pieces wait for each other in a
// circle, some are held in memory. The order is fixed before the first write.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_processors/fs_processor.h"
#include "fs_processors/ntfs/resize/cluster_map.h"

namespace resizer {

class DataMover {
 public:
  static constexpr uint64_t kMostHeldBytes = 256 << 20;

  // Every unit of a target cluster that some run goes to is written; those without a source become
  // zeros. Where source and target overlap, `runs` come in an order in which little stands in their
  // way. FullCopyingRequired: more than `most_held_bytes` would have to be held in memory.
  DataMover(FSProcessor& source, FSProcessor& target, const ClusterRatio& ratio,
            const std::vector<UnitRun>& runs, uint64_t most_held_bytes = kMostHeldBytes);

  uint64_t sectors_to_write() const;
  void Run();

 private:
  struct GivenRun : UnitRun {
    size_t turn = 0;
  };
  // Neighbouring units of the target, whole clusters.
  struct Piece {
    uint64_t first = 0;
    uint64_t length = 0;
    size_t first_run = 0;  // that reaches into it
  };
  // What a piece reads, by its place on the drive.
  struct Origin {
    uint64_t sector = 0;
    uint64_t count = 0;
    size_t piece = 0;
  };
  struct Step {
    size_t piece = 0;
    bool hold = false;  // read it now, write it at a later step
  };

  void CutIntoPieces(bool join_runs);
  std::pair<uint64_t, uint64_t> SectorsOf(const Piece& piece) const;
  static size_t FindOrigin(const std::vector<Origin>& origins, uint64_t sector);
  void Schedule();
  bool ScheduleByNeed(const std::vector<Origin>& origins);
  bool ScheduleInOrder(const std::vector<Origin>& origins, const std::vector<size_t>& order);
  std::vector<Origin> FindOrigins() const;
  template <typename Visitor>
  void ForEachPart(const Piece& piece, Visitor visit) const;
  void Read(const Piece& piece, std::span<uint8_t> buffer) const;
  uint64_t SizeOf(const Piece& piece) const;
  void RunInOrder();
  void RunScheduled();

  FSProcessor& source_;
  FSProcessor& target_;
  const ClusterRatio ratio_;
  const uint64_t most_held_bytes_;
  std::vector<GivenRun> runs_;  // by target
  std::vector<Piece> pieces_;
  std::vector<Step> steps_;  // empty: the pieces in their order
};

}  // namespace resizer
