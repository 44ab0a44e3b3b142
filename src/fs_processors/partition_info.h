// What is known of one partition, and what a caller wants of a target partition.
//
// PartitionInfo passes between the image engine, which stores it in archives
// (docs/formats/partition_record.md gives each field's record number), the processors and the mount
// driver. One that comes out of an archive is outside input: a processor checks it in
// SetPartitionInfo before it uses a single figure.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <string>

#include "fs_formats/file_system_kind.h"
#include "fs_formats/sector_device.h"
#include "kernel/errors/error.h"

// Set by any thread to end an operation.
using CancelFlag = std::atomic<bool>;

namespace resizer {
class ProgressCallback;
}

// Where a partition lies.
struct PartitionPlace {
  Fdisk::SimpleDisk* drive = nullptr;  // not owned; null when only figures are calculated
  uint32_t sector_size = 0;            // bytes
  uint64_t start_sector = 0;           // on the drive
  uint64_t sector_count = 0;
  // Further copies of the boot sector, as sectors of the drive; 0 for none.
  std::array<uint64_t, 4> boot_record_positions{};
  CancelFlag* cancel = nullptr;  // not owned; null for none
};

// How many files it holds.
struct FileCounts {
  uint64_t file_count = 0;
  uint64_t directory_count = 0;
  uint64_t total_file_bytes = 0;
  uint64_t extra_hard_links = 0;
  uint64_t symbolic_links = 0;
  uint64_t block_devices = 0;
  uint64_t character_devices = 0;
  uint64_t sockets = 0;
  uint64_t fifos = 0;

  // Counts one more. `mode` is a Unix one, which tells what it is.
  void CountFile(uint16_t mode, uint64_t size, uint32_t links);
};

struct PartitionInfo : PartitionPlace, FileCounts {
  // Findings of an analysis (analysis_flags).
  static constexpr uint32_t kNeedsRepair = 0x01;
  static constexpr uint32_t kFatCopiesDiffer = 0x02;
  static constexpr uint32_t kInvalidLongNames = 0x04;
  static constexpr uint32_t kLostClusters = 0x08;
  static constexpr uint32_t kExtFinding = 0x10;
  static constexpr uint32_t kUnsupportedCompression = 0x20;
  static constexpr uint32_t kFatTooShort = 0x40;

  // Features (feature_flags) of the kinds that have no meaning of their own for these bits.
  static constexpr uint32_t kFat12 = 0x001;       // of FAT
  static constexpr uint32_t kReiserFs35 = 0x200;  // of ReiserFS: format 3.5, not 3.6

  // What it holds.
  FileSystemKind kind = FileSystemKind::kNone;
  uint32_t probe_mask = 0;  // bit k: kind k may be tried when the file system is detected
  Common::Error error;      // a failure that an earlier analysis met
  bool valid = false;       // the figures below are complete and may be taken over
  uint32_t analysis_flags = 0;
  uint32_t feature_flags = 0;  // the kind's own bits, 0 to 16
  std::u16string label;        // at most 255 units
  std::array<uint8_t, 16> volume_identifier{};

  // Sectors and blocks. A block is a FAT or NTFS cluster, or an ext or ReiserFS block.
  uint64_t file_system_sectors = 0;  // nothing is read or written behind them
  uint64_t total_sectors = 0;        // as the file system itself records them, maybe a few more
  uint32_t block_size = 0;           // sectors
  uint64_t block_count = 0;
  uint64_t free_blocks = 0;
  uint64_t bad_blocks = 0;
  uint64_t smallest_sector_count = 0;  // ext, ReiserFS: up to there blocks are in use

  // File records: NTFS file records, ext inodes, entries of a FAT root directory.
  uint32_t record_size = 0;  // bytes
  uint64_t record_count = 0;
  uint64_t free_records = 0;
  uint32_t bytes_per_inode = 0;    // ext
  uint32_t boot_area_sectors = 0;  // NTFS
  uint64_t journal_blocks = 0;     // of NTFS's log file, or of the journal's data

  struct Fat {
    uint32_t reserved_sectors = 0;
    uint32_t sectors_per_fat = 0;
    uint8_t fat_count = 0;
    uint8_t active_fat = 0;
    uint32_t root_directory_sectors = 0;  // FAT12 and FAT16
    // Entry k: clusters that the files would take with clusters of 2^k sectors.
    std::array<uint32_t, 8> needed_clusters{};
  } fat;

  struct Ntfs {
    // Entry k: clusters that the data would take if a cluster were 2^k times larger.
    // Compressed files count as they are in entry 0 and expanded in the others.
    std::array<uint64_t, 8> needed_clusters{};
    // What compressed files would take more if they were expanded. An archive does not store it.
    uint64_t expansion_clusters = 0;
    std::array<uint64_t, 7> index_sectors{};  // of index blocks, by size class
    bool old_layout = false;  // the backup boot sector lies in the middle of the volume
  } ntfs;

  struct Ext {
    uint64_t used_data_blocks = 0;
    uint32_t journal_blocks_with_indirect = 0;
    bool has_large_files = false;  // of 2 GiB and more
    bool has_huge_files = false;
  } ext;

  // Figures of kinds that have no processor here, kept so that an archive's list is written back as
  // it was read. Kind 3 uses the first two of `wide`; kinds 7 and 8 all.
  struct Foreign {
    std::array<uint64_t, 3> wide{};
    std::array<uint32_t, 4> narrow{};
  } foreign;
};

// The first sector of the data area of a FAT partition; 0 for any other kind.
uint64_t GetFatDataStart(const PartitionInfo& info);

// What a caller wants of a target, or of a fix-up in place. 0 lets the processor choose wherever a
// size can be chosen.
struct ResizeParameters {
  FileSystemKind kind = FileSystemKind::kNone;
  uint32_t cluster_size = 0;           // sectors
  uint32_t smallest_cluster_size = 0;  // for the automatic choice
  bool fixed_layout = false;           // keep the layout as asked; never enlarge or align it
  bool smallest_size = false;          // the smallest target that holds the data
  bool new_identifier = false;         // the target keeps its own serial number
  bool set_label = false;
  std::u16string label{};

  uint32_t reserved_sectors = 0;           // FAT
  uint8_t fat_count = 0;                   // FAT
  uint16_t root_directory_sectors = 0;     // FAT12 and FAT16
  bool allow_128_sector_clusters = false;  // FAT
  bool allow_small_fat32 = false;          // fewer than 65,536 clusters
  uint32_t mft_records = 0;                // NTFS: of a new file system; below 16 means 16
  uint32_t bytes_per_inode = 0;            // ext
  uint32_t ext_features = 0;               // ext: the wanted bits ...
  uint32_t ext_feature_mask = 0;           // ... among these

  // Fix-ups.
  uint32_t hidden_sector_base = 0;  // taken from the start sector in boot sectors
  bool keep_geometry = false;       // leave geometry and hidden sectors as they are
  bool mark_dirty = false;          // ask for a check at the next mount

  resizer::ProgressCallback* progress = nullptr;  // not owned
  uint64_t* progress_counter = nullptr;           // not owned
  bool incremental_restore = false;               // write only what differs from the target
};

namespace resizer {

// Places the partition on a drive that holds nothing else: a snapshot volume, or an image's stream.
void PartitionInfoFromSnapshotDrive(PartitionInfo& info, Fdisk::SimpleDisk* drive);

}  // namespace resizer
