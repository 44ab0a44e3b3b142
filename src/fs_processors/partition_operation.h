// What can be done with a whole partition. These functions make the processor, drive it, and
// release it; nobody else drives one step by step.
//
// All throw Common::Error, with exhausted memory among them.
#pragma once

#include "fs_processors/fs_processor.h"

namespace resizer {

// Makes the partition consistent where it stands, from the figures of its record; its file system
// is not analysed. `parameters.kind` other than kNone: the record's own kind; kNone: as a raw
// partition, of which only the boot sectors are looked at.
void FixupPartition(const PartitionInfo& info, const ResizeParameters& parameters);

// The same for a partition that holds only the files in `kept`; it is loaded and analysed for that.
void FixupPartitionWithExclusions(const PartitionInfo& info, const ResizeParameters& parameters,
                                  const Bitmap& kept);

// Fills `info` with what an analysis finds.
void AnalyzePartition(PartitionInfo& info);
void AnalyzePartitionWithExclusions(PartitionInfo& info, const Bitmap& kept);

// The partition as if its journal had been replayed; null when there is nothing to replay.
std::unique_ptr<Fdisk::SimpleDisk> GetJournalReplayDisk(const PartitionInfo& info);

}  // namespace resizer
