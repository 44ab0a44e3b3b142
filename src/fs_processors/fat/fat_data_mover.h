// Brings the data of files from an old FAT file system to the clusters that a placement gives it.
//
// Where both overlap on a drive, nothing is written over data that is still to be read. Placements
// keep the order of the data, so it is enough to begin with what moves up, from its end, and to go
// on with what moves down, from its start. Only where clusters are joined that did not follow each
// other may data be in the way; it is taken into memory before.
#pragma once

#include <map>
#include <vector>

#include "fs_processors/block_writer.h"
#include "fs_processors/fat/fat_placement.h"

namespace resizer {

class FatDataMover {
 public:
  // All outlive the mover.
  FatDataMover(const FatVolume& source, const FatVolume& target, const FatPlacement& placement,
               bool in_place);

  // ResizeImpossible, before anything is written, when too much data would have to be in memory at
  // once.
  void Run();

 private:
  // Data [from, to) of the placement, which goes to clusters that follow each other.
  struct Batch {
    size_t from = 0;
    size_t to = 0;
  };

  void PlanBatches();
  void AddBatches(std::vector<Batch>& batches, bool moving_up) const;
  bool MovesUp(size_t index) const;
  uint64_t SourcePosition(size_t index) const;  // sector of the drive
  uint64_t TargetPosition(size_t index) const;

  void Read(const Batch& batch, uint8_t* buffer);
  void ReadJoined(size_t index, uint8_t* buffer);

  // For clusters that are joined in place.
  void CheckMemory();
  void ClearTheWay(const Batch& batch);  // that was just read
  void ForgetRead(const Batch& batch);
  std::vector<uint32_t> FindInTheWay(const Batch& batch) const;  // ranks

  const FatVolume& source_;
  const FatVolume& target_;
  const FatPlacement& placement_;
  const bool in_place_;
  const bool joins_;
  std::vector<Batch> batches_;
  Bitmap unread_;                             // by rank
  std::map<uint32_t, AlignedBuffer> lifted_;  // clusters that were in the way, by rank
};

}  // namespace resizer
