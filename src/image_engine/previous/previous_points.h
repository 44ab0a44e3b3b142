// Which earlier points in time a new one has to do with.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "image_engine/image_file_writer.h"
#include "image_engine/image_list.h"

namespace resizer {

// Of which earlier points in time a backup looks for data that it need not store again. Points of
// one machine have the same second identifier.
enum class Deduplication : uint32_t {
  kOff = 0,
  kLastPoints = 2,  // of each machine
  kFirstAndLastPoints = 3,
  kAllPoints = 4,
};

struct PreviousPartition {
  uint32_t item;
  const PartitionItem* partition;
  const PointInTime* point;  // that it belongs to
  bool deduplicates;         // its data is looked at for that
};

// The partitions with digests that a new point of type `type` can build on, ordered by the places
// of their chunk indexes; of several with the same index only one. `end`: the first item that
// belongs to the new point.
std::vector<PreviousPartition> CollectPreviousPartitions(const ImageList& items, uint32_t end,
                                                         uint32_t type,
                                                         Deduplication deduplication);

// The one that is most like `partition` of a new point in time with that second identifier; the
// latest of these. Null when none is the same partition.
const PreviousPartition* FindBestMatch(std::span<const PreviousPartition> previous,
                                       const PartitionItem& partition,
                                       const Identifier& second_identifier);

// The item of the point in time that `point` builds on; none for a full backup. `first` is the
// image's first one.
std::optional<uint32_t> FindBasePointInTime(const ImageList& items, uint32_t first, uint32_t point);

// Tells the archive that `point`'s data follows.
void AnnouncePointInTime(ImageFileWriter& writer, const ImageList& items, uint32_t point);

// Whether two partitions are the same one at different times, as far as its figures tell.
bool SamePartitionGeometry(const PartitionItem& a, const PartitionItem& b);

}  // namespace resizer
