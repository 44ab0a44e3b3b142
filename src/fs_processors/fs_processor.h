// The interface of a file-system processor: it knows one partition, block by block.
//
// Life of one: CreateProcessor (processor_factory.h), SetPlacement, then either Load, which reads
// the partition's superblock, or SetPartitionInfo, which takes figures that are already known; then
// what is wanted. Partition operations (partition_operation.h) drive all of this; hardly anybody
// else does.
//
// To write a processor (reiserfs/ is the smallest):
//
//   - the kind in fs_formats/file_system_kind.h, and which of its figures archives store in
//     image_engine/records/partition_records.cpp;
//   - GetKind, Load and Analyze, with which partitions are recognised and described;
//   - of the other operations those that the kind is to offer. partition_operation.cpp shows which
//     are called for what, and in which order;
//   - a line in processor_factory.cpp.
//
// Every operation throws Common::Error; after a failed Load the processor is of no use. An
// operation that a kind does not offer is UnsupportedFS, unless its comment says otherwise. A
// processor is used by one thread at a time, but for what a block writer (block_writer.h) reads
// and writes.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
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
// behind, which the new one replaces. Digests are 16 bytes each; an array whose length does not fit
// the file records counts as none.
struct IncrementalHash {
  std::vector<uint8_t> digests;
  Bitmap previous_hashed;   // the file records that `digests` describes
  Bitmap unchanged_blocks;  // out: blocks of files whose digest is still the same
};

// What GetIncrementalHash finds on its way.
struct MetadataBitmaps {
  Bitmap metadata;      // blocks of the file system's own structures
  Bitmap chunk_starts;  // blocks where a chunk of data begins
};

struct AnalysisOptions {
  bool quick = false;         // only what the allocation maps tell, where the kind has such a form
  bool trust_copies = false;  // copies of a structure are not compared
  const PartitionInfo* previous = nullptr;  // a valid record, whose figures may be taken over
};

class FSProcessor {
 public:
  FSProcessor();
  FSProcessor(const FSProcessor&) = delete;
  FSProcessor& operator=(const FSProcessor&) = delete;
  virtual ~FSProcessor() = default;

  virtual FileSystemKind GetKind() const = 0;

  // Reads and checks the superblock. InvalidFileSystem: the partition holds something else;
  // ErrorInSuperblock: it holds this kind, but damaged, or of a version or with a feature that the
  // processor does not know, which has an error code of its own.
  virtual void Load() = 0;

  // Builds the map of used blocks and the figures.
  virtual void Analyze(const AnalysisOptions& options);
  virtual void AnalyzeWithSnapshot();

  // For a target: lay it out, then write it, empty or with the source's contents. `source` may be
  // null for the first.
  virtual void CalculateParameters(const ResizeParameters& parameters, FSProcessor* source);
  virtual void WriteMetadata();
  virtual void CopyFrom(FSProcessor& source);

  // Makes the file system consistent where it stands, after SetExcludedFiles also without the files
  // that were left out. The base has nothing to do.
  //
  // The partition may be one in an archive. Blocks that nobody stored read as zeros there, but a
  // restore leaves them as the disk has them: zeros that count have to be written.
  virtual void FixupInPlace(const ResizeParameters& parameters);
  // Leaves out all files but these.
  virtual void SetExcludedFiles(const Bitmap& kept_files);

  // Processors add their own figures to the base's.
  virtual PartitionInfo GetInfo() const;  // complete, to be stored or passed on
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
  void SetPlacement(const PartitionPlace& place, ProgressCallback* progress = nullptr,
                    uint64_t* progress_counter = nullptr);

  // Positions are sectors from the partition's start. Buffers are aligned to the sector size.
  void ReadSectors(uint64_t position, uint64_t count, void* buffer);
  void WriteSectors(uint64_t position, uint64_t count, const void* buffer);
  // The i-th listed block lies at the i-th block of `buffer`. Neighbours go in one transfer.
  void ReadBlockList(std::span<const uint64_t> blocks, void* buffer);
  void WriteBlockList(std::span<const uint64_t> blocks, const void* buffer);

  // From here on nobody can interrupt the processor: for a move onto itself.
  void ResetCancelFlag() { info_.cancel = nullptr; }

  // The figures as they stand, for the analyses, walkers and copy passes that fill and use them.
  PartitionInfo& info() { return info_; }
  const PartitionInfo& info() const { return info_; }

  // Two partitions without a drive, whose figures alone are calculated, share none.
  bool SharesDriveWith(const FSProcessor& other) const;
  bool Overlaps(const FSProcessor& other) const;

  uint64_t written_sectors() const { return written_sectors_; }
  Progress& progress() { return progress_; }
  void UpdateProgress();  // to what has been written

 protected:
  // Tells a boot sector of FAT or NTFS the drive's geometry and how many sectors lie in front of
  // the partition, less `hidden_sector_base`.
  void SetPlaceInBootSector(uint8_t* sector, uint32_t hidden_sector_base = 0) const;
  // Ends a copy pass: it wrote exactly what it had counted, and its progress is complete.
  void FinishCopy();

  // Questions to the drive, which must be a snapshot volume.
  void QuerySnapshot(const Fdisk::BlockLayout& layout, bool prepare);
  uint64_t CheckSnapshot();  // the next sector that it delivers; kNotFound when none is left
  std::vector<uint64_t> QuerySnapshotHash();  // files that need no digest, sorted

  // Where the partition lies and what is known of it. `file_system_sectors` bounds every read and
  // write.
  PartitionInfo info_;

  uint32_t hash_chunk_size_ = 0;  // blocks; chunk starts are wanted from 2 upward

  std::atomic<uint64_t> written_sectors_ = 0;
  uint64_t counted_sectors_ = 0;  // that a copy pass expects to write
  uint64_t skipped_sectors_ = 0;  // of these, those that need not be written after all
  Progress progress_;

 private:
  void Transfer(Fdisk::IoOperation operation, uint64_t position, uint64_t count, void* buffer);
  void TransferBlocks(Fdisk::IoOperation operation, std::span<const uint64_t> blocks,
                      uint8_t* buffer);
  Fdisk::SnapshotVolume& snapshot() const;

  std::mutex progress_mutex_;
};

}  // namespace resizer
