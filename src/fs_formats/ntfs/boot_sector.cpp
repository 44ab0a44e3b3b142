#include "fs_formats/ntfs/boot_sector.h"

#include <bit>
#include <cstring>

namespace ntfs {

namespace {

bool IsBootSector(std::span<const uint8_t> sector) {
  const uint8_t* bytes = sector.data();
  return boot_sector::kSignature.Get(bytes) == 0xaa55 &&
         std::memcmp(bytes + boot_sector::kSystemName, boot_sector::kSystemNameValue, 8) == 0 &&
         boot_sector::kSectorSize.Get(bytes) == sector.size();
}

// 0, which is no valid factor, for a size that cannot be.
uint32_t ParseRecordSize(uint8_t byte, uint32_t cluster_size, uint32_t sector_size) {
  const auto size = static_cast<int8_t>(byte);
  if (size >= 0) return size * cluster_size;
  return size >= -31 ? (1u << -size) / sector_size : 0;
}

uint8_t EncodeRecordSize(uint32_t sectors, const BootSector& boot) {
  const uint32_t clusters = sectors / boot.cluster_size;
  if (clusters > 0 && clusters <= 127) return clusters;
  return -std::countr_zero(sectors * boot.sector_size);
}

bool AddsUp(const BootSector& boot) {
  if (!IsValidClusterFactor(boot.cluster_size) || !IsValidClusterFactor(boot.record_sectors) ||
      !IsValidClusterFactor(boot.index_record_sectors)) {
    return false;
  }
  const uint64_t clusters = boot.ClusterCount();
  return boot.mft_cluster != 0 && boot.mirror_cluster != 0 &&
         boot.mft_cluster != boot.mirror_cluster && boot.mft_cluster < clusters &&
         boot.mirror_cluster < clusters &&
         clusters - boot.mft_cluster > (boot.record_sectors - 1) / boot.cluster_size;
}

}  // namespace

bool IsValidClusterFactor(uint32_t sectors) {
  return std::has_single_bit(sectors) && sectors <= 128;
}

std::optional<BootSector> ParseBootSector(std::span<const uint8_t> sector) {
  if (!IsBootSector(sector)) return std::nullopt;
  const uint8_t* bytes = sector.data();
  BootSector boot;
  boot.sector_size = sector.size();
  boot.cluster_size = boot_sector::kClusterSize.Get(bytes);
  boot.total_sectors = boot_sector::kTotalSectors.Get(bytes);
  boot.mft_cluster = boot_sector::kMftCluster.Get(bytes);
  boot.mirror_cluster = boot_sector::kMirrorCluster.Get(bytes);
  boot.serial_number = boot_sector::kSerialNumber.Get(bytes);
  boot.record_sectors =
      ParseRecordSize(boot_sector::kRecordSize.Get(bytes), boot.cluster_size, boot.sector_size);
  boot.index_record_sectors = ParseRecordSize(boot_sector::kIndexRecordSize.Get(bytes),
                                              boot.cluster_size, boot.sector_size);
  if (!AddsUp(boot)) return std::nullopt;
  return boot;
}

bool HasLargerClusters(std::span<const uint8_t> sector) {
  const auto power = -static_cast<int8_t>(boot_sector::kClusterSize.Get(sector.data()));
  return IsBootSector(sector) && power >= 8 && power <= 12;
}

void StoreBootSector(const BootSector& boot, std::span<uint8_t> sector) {
  uint8_t* bytes = sector.data();
  boot_sector::kSectorSize.Set(bytes, boot.sector_size);
  boot_sector::kClusterSize.Set(bytes, boot.cluster_size);
  boot_sector::kTotalSectors.Set(bytes, boot.total_sectors);
  boot_sector::kMftCluster.Set(bytes, boot.mft_cluster);
  boot_sector::kMirrorCluster.Set(bytes, boot.mirror_cluster);
  boot_sector::kRecordSize.Set(bytes, EncodeRecordSize(boot.record_sectors, boot));
  boot_sector::kIndexRecordSize.Set(bytes, EncodeRecordSize(boot.index_record_sectors, boot));
  boot_sector::kSerialNumber.Set(bytes, boot.serial_number);
}

}  // namespace ntfs
