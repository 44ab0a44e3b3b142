// The first sector of an NTFS volume. A copy of it lies behind the volume, or, on volumes of an old
// layout, in the cluster at its middle.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "fs_formats/fields.h"

namespace ntfs {

namespace boot_sector {

using fs_formats::Field;

inline constexpr uint32_t kSystemName = 3;  // 8 bytes, kSystemNameValue
inline constexpr Field<uint16_t> kSectorSize{0x0b};
inline constexpr Field<uint8_t> kClusterSize{0x0d};  // sectors
inline constexpr Field<uint8_t> kMedia{0x15};
inline constexpr Field<uint16_t> kDriveNumber{0x24};
inline constexpr Field<uint64_t> kTotalSectors{0x28};
inline constexpr Field<uint64_t> kMftCluster{0x30};
inline constexpr Field<uint64_t> kMirrorCluster{0x38};
// Sizes in clusters, or, when negative, the power of two that they are in bytes.
inline constexpr Field<uint8_t> kRecordSize{0x40};
inline constexpr Field<uint8_t> kIndexRecordSize{0x44};
inline constexpr Field<uint64_t> kSerialNumber{0x48};
inline constexpr Field<uint16_t> kSignature{0x1fe};

inline constexpr char kSystemNameValue[] = "NTFS    ";
inline constexpr uint8_t kFixedDisk = 0xf8;        // kMedia
inline constexpr uint16_t kFirstFixedDisk = 0x80;  // kDriveNumber

}  // namespace boot_sector

// Every figure is in its range, and all add up.
struct BootSector {
  uint32_t sector_size = 0;           // bytes
  uint32_t cluster_size = 0;          // sectors
  uint64_t total_sectors = 0;         // as recorded: may end within a cluster
  uint64_t mft_cluster = 0;           // where the file records begin
  uint64_t mirror_cluster = 0;        // where the copy of the first ones begins
  uint32_t record_sectors = 0;        // of a file record
  uint32_t index_record_sectors = 0;  // of an index record
  uint64_t serial_number = 0;

  uint32_t ClusterBytes() const { return cluster_size * sector_size; }
  uint32_t RecordBytes() const { return record_sectors * sector_size; }
  uint32_t IndexRecordBytes() const { return index_record_sectors * sector_size; }
  uint64_t ClusterCount() const { return total_sectors / cluster_size; }
  uint64_t ClusterSectors() const { return ClusterCount() * cluster_size; }
};

// Sectors that a cluster, a file record or an index record can have.
bool IsValidClusterFactor(uint32_t sectors);

// `sector` is a whole one of at least 512 bytes. Nothing when it is no NTFS boot sector, or one
// that contradicts itself.
std::optional<BootSector> ParseBootSector(std::span<const uint8_t> sector);

// Whether it is one of a volume with clusters of 256 to 4096 sectors, of which it tells the power
// of two. ParseBootSector knows no such volume.
bool HasLargerClusters(std::span<const uint8_t> sector);

// Writes all figures of `boot` into a boot sector, and nothing else.
void StoreBootSector(const BootSector& boot, std::span<uint8_t> sector);

}  // namespace ntfs
