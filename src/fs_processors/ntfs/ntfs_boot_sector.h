// The first sector of an NTFS volume. A copy of it lies behind the volume, or, on volumes of an old
// layout, in the cluster at its middle.
#pragma once

#include <cstdint>
#include <span>

namespace resizer {

struct NtfsBootSector {
  uint32_t cluster_size = 0;    // sectors
  uint64_t total_sectors = 0;   // as recorded: may end within a cluster
  uint64_t mft_cluster = 0;     // where the file records begin
  uint64_t mirror_cluster = 0;  // where the copy of the first ones begins
  uint32_t record_sectors = 0;  // of a file record
  uint64_t serial_number = 0;

  uint64_t ClusterCount() const { return total_sectors / cluster_size; }
  uint64_t ClusterSectors() const { return ClusterCount() * cluster_size; }
};

// Sectors that a cluster, a file record or an index record can have.
bool IsValidClusterFactor(uint32_t sectors);

// `sector` is a whole one of at least 512 bytes. InvalidFileSystem when it is no NTFS boot sector,
// or one that contradicts itself.
NtfsBootSector ParseNtfsBootSector(std::span<const uint8_t> sector);

}  // namespace resizer
