// The interface of a file-system processor: it knows one partition, block by block.
//
// Life of one: CreateProcessor (processor_factory.h), SetPlacement, then either Load, which reads
// the partition's superblock, or SetPartitionInfo, which takes figures that are already known; then
// what is wanted. Partition operations (partition_operation.h) drive all of this; hardly anybody
// else does.
//
// Every operation throws Common::Error; after a failed Load the processor is of no use. An
// operation that a kind does not offer is UnsupportedFS, unless its comment says otherwise. A
// processor is used by one thread at a time, but for writes that a block writer (block_writer.h)
// makes.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "fs_formats/bitmap.h"
#include "fs_formats/number_array.h"
#include "fs_processors/block_remap_disk.h"
#include "fs_processors/file_filter.h"
#include "fs_processors/partition_info.h"
#include "fs_processors/progress.h"
#include "fs_processors/snapshot_volume.h"

namespace resizer {

// What an incremental backup hands to GetIncrementalHash: the state that the backup before left
// behind, and where the new one goes. Digests are 16 bytes each.
struct IncrementalHash {
  std::vector<uint8_t> digests;  // in: of the backup before; out: the new ones
  Bitmap previous_hashed;        // the records that `digests` describes
  Bitmap unchanged_blocks;       // out
};

// What GetIncrementalHash finds on its way.
struct MetadataBitmaps {
  Bitmap metadata;      // blocks of the file system's own structures
  Bitmap chunk_starts;  // blocks where a chunk of data begins
};

class FSProcessor {
 public:
  FSProcessor();
  FSProcessor(const FSProcessor&) = delete;
  FSProcessor& operator=(const FSProcessor&) = delete;
  virtual ~FSProcessor() = default;

  virtual FileSystemKind GetKind() const = 0;

  // Reads and checks the superblock. InvalidFileSystem: the partition holds something else;
  // ErrorInSuperblock: it holds this kind, but damaged.
  virtual void Load() = 0;

  // Builds the map of used blocks and the figures. Bit 0 of `mode` asks for the quick form; bit 1
  // trusts copies of a structure to be equal. Figures of `previous`, a valid record of this
  // partition, may be taken over.
  virtual void Analyze(uint32_t mode, const PartitionInfo* previous);
  virtual void AnalyzeWithSnapshot();

  // For a target: lay it out, then write it, empty or with the source's contents. `source` may be
  // null for the first.
  virtual void CalculateParameters(const ResizeParameters& parameters, FSProcessor* source);
  virtual void WriteMetadata();
  virtual void CopyFrom(FSProcessor& source);

  // Makes the file system consistent where it stands, after SetExcludedFiles also without the files
  // that were left out. The base has nothing to do.
  virtual void FixupInPlace(const ResizeParameters& parameters);
  // One bit for each file record (or cluster, for FAT): set for what is kept.
  virtual void SetExcludedFiles(const Bitmap& kept);

  // Processors add their own figures to the base's.
  virtual PartitionInfo GetInfo() const;
  // Refuses figures that contradict each other or reach behind the partition, so that they can be
  // used without a further look. The placement is not taken from `info`.
  virtual void SetPartitionInfo(const PartitionInfo& info);
  virtual void SetVolumeLabel(const ResizeParameters& parameters);

  // Bitmaps are handed over: the processor keeps none. An empty one: nothing is known of blocks.
  virtual Bitmap GetUsedBlocks();
  virtual Bitmap GetUsedBlocksWithSnapshot() { return GetUsedBlocks(); }
  virtual MetadataBitmaps TakeMetadataBitmaps();
  virtual Bitmap TakeExclusions();  // the files kept by TraverseFiles

  // A read-only view of the partition as if its journal had been replayed; null when there is
  // nothing to replay.
  virtual std::unique_ptr<BlockRemapDisk> GetJournalReplayDisk() { return nullptr; }

  virtual void GetIncrementalHash(IncrementalHash& hash);
  virtual NumberArray GetRegionBoundaries();
  virtual void TraverseFiles(FileFilter& filter, uint32_t option, bool with_hash);
  virtual void SetExcludePagefiles(bool) {}
  void SetHashChunkSize(uint32_t blocks) { hash_chunk_size_ = blocks; }

  // Binds the processor to `info`'s drive, extent and cancel flag. Without a drive (to calculate
  // only) the sector size must be given.
  void SetPlacement(const PartitionInfo& info, ProgressCallback* progress = nullptr,
                    uint64_t* progress_counter = nullptr);

  // Positions are sectors from the partition's start. Buffers are aligned to the sector size.
  void ReadSectors(uint64_t position, uint64_t count, void* buffer);
  void WriteSectors(uint64_t position, uint64_t count, const void* buffer);
  // The i-th listed block lies at the i-th block of `buffer`. Neighbours go in one transfer.
  void ReadBlockList(std::span<const uint64_t> blocks, void* buffer);
  void WriteBlockList(std::span<const uint64_t> blocks, const void* buffer);

  // From here on nobody can interrupt the processor: for a move onto itself.
  void ResetCancelFlag() { cancel_ = nullptr; }

  Fdisk::SimpleDisk* drive() const { return drive_; }
  uint32_t sector_size() const { return sector_size_; }
  uint64_t start_sector() const { return start_sector_; }
  uint64_t file_system_sectors() const { return file_system_sectors_; }
  uint64_t written_sectors() const { return written_sectors_; }
  Progress& progress() { return progress_; }

 protected:
  // Tells a boot sector of FAT or NTFS the drive's geometry and how many sectors lie in front of
  // the partition, less `hidden_sector_base`.
  void SetPlaceInBootSector(uint8_t* sector, uint32_t hidden_sector_base = 0) const;
  // A copy pass wrote exactly what it had counted.
  void CheckCopiedCount() const;

  // Questions to the drive, which must be a snapshot volume.
  void QuerySnapshot(const Fdisk::BlockLayout& layout, bool prepare);
  uint64_t CheckSnapshot();  // the next sector that it delivers; kNotFound when none is left
  std::vector<uint64_t> QuerySnapshotHash();

  // Placement.
  Fdisk::SimpleDisk* drive_ = nullptr;
  uint32_t sector_size_ = 0;
  uint64_t start_sector_ = 0;
  uint64_t extent_sectors_ = 1;
  uint64_t file_system_sectors_ = 1;  // the bound of every read and write
  std::array<uint64_t, 4> boot_record_positions_{};

  // Figures, as in PartitionInfo.
  uint32_t block_size_ = 1;
  uint64_t block_count_ = 0;
  uint64_t free_blocks_ = 0;
  uint64_t bad_blocks_ = 0;
  uint32_t analysis_flags_ = 0;
  uint64_t file_count_ = 0;
  uint64_t directory_count_ = 1;  // the root
  uint64_t total_file_bytes_ = 0;
  std::u16string label_;
  std::array<uint8_t, 16> volume_identifier_{};  // random until known

  uint32_t hash_chunk_size_ = 0;  // blocks; chunk starts are wanted from 2 upward

  uint64_t written_sectors_ = 0;
  uint64_t counted_sectors_ = 0;  // that a copy pass expects to write
  Progress progress_;

 private:
  void Transfer(Fdisk::IoOperation operation, uint64_t position, uint64_t count, void* buffer);
  void TransferBlocks(Fdisk::IoOperation operation, std::span<const uint64_t> blocks,
                      uint8_t* buffer);
  Fdisk::SnapshotVolume& snapshot() const;

  CancelFlag* cancel_ = nullptr;
};

}  // namespace resizer
