#include "fs_processors/ntfs/ntfs_boot_sector.h"

#include <bit>
#include <cstring>

#include "fs_processors/errors.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

void Require(bool condition) {
  if (!condition) throw InvalidFileSystem(Here());
}

// A size is in clusters, or, when negative, the power of two that it is in bytes.
uint32_t ParseRecordSize(uint8_t byte, uint32_t cluster_size, uint32_t sector_size) {
  const auto size = static_cast<int8_t>(byte);
  const uint32_t sectors = size >= 0     ? size * cluster_size
                           : size >= -31 ? (1u << -size) / sector_size
                                         : 0;
  Require(IsValidClusterFactor(sectors));
  return sectors;
}

}  // namespace

bool IsValidClusterFactor(uint32_t sectors) {
  return std::has_single_bit(sectors) && sectors <= 128;
}

NtfsBootSector ParseNtfsBootSector(std::span<const uint8_t> sector) {
  const uint8_t* bytes = sector.data();
  Require(LoadLe<uint16_t>(bytes + 0x1fe) == 0xaa55);
  Require(std::memcmp(bytes + 3, "NTFS    ", 8) == 0);
  Require(LoadLe<uint16_t>(bytes + 0x0b) == sector.size());

  NtfsBootSector boot;
  boot.cluster_size = bytes[0x0d];
  boot.total_sectors = LoadLe<uint64_t>(bytes + 0x28);
  boot.mft_cluster = LoadLe<uint64_t>(bytes + 0x30);
  boot.mirror_cluster = LoadLe<uint64_t>(bytes + 0x38);
  boot.serial_number = LoadLe<uint64_t>(bytes + 0x48);
  Require(IsValidClusterFactor(boot.cluster_size));
  Require(boot.mft_cluster != 0 && boot.mirror_cluster != 0);
  Require(boot.mft_cluster != boot.mirror_cluster);

  boot.record_sectors = ParseRecordSize(bytes[0x40], boot.cluster_size, sector.size());
  ParseRecordSize(bytes[0x44], boot.cluster_size, sector.size());  // of index records
  const uint64_t clusters = boot.ClusterCount();
  Require(boot.mft_cluster < clusters && boot.mirror_cluster < clusters);
  Require(clusters - boot.mft_cluster > (boot.record_sectors - 1) / boot.cluster_size);
  return boot;
}

}  // namespace resizer
