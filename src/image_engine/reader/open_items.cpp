// Streams over what an image holds, and what the archive is told about the reading that comes.
#include <utility>

#include "archive_media/archive_requests.h"
#include "fs_processors/partition_operation.h"
#include "image_engine/reader/backup_image_reader.h"
#include "image_engine/reader/partition_data.h"
#include "image_engine/reader/safe_image_stream.h"
#include "image_engine/reader/snapshot_emulation.h"
#include "image_engine/streams/disk_input_stream.h"
#include "image_engine/streams/extra_file_stream.h"

namespace resizer {

namespace {

// Chunks past the end and chunks that are not stored are passed over, so callers need not check
// the numbers they take from bitmaps or sectors.
void AddChunk(ImageStream& stream, uint64_t chunk, RangeSet& ranges) {
  if (chunk < stream.GetChunkCount() && stream.IsChunkStored(chunk)) {
    ranges.Insert(stream.GetChunkPosition(chunk), stream.GetChunkStoredSize(chunk));
  }
}

// The blocks of the file system that are read to find its files. Without a processor: none.
Bitmap CollectMetadataBlocks(ImageStream& stream, PartitionInfo& info, uint32_t item,
                             FileFilter* filter, const Bitmap& kept_files) {
  SnapshotEmulation volume(stream);
  BackupData data;
  // Copied and not moved, because OpenPartitionDisks still needs the bitmap for the disk it hands
  // out.
  data.kept_files = kept_files;
  CollectBackupData(volume, info, filter, {.entry_number = item}, data);
  return std::move(data.bitmaps.metadata);
}

// The chunks of these blocks, and of what lies in front of them.
void AddMetadataChunks(ImageStream& stream, const PartitionInfo& info, const Bitmap& blocks,
                       RangeSet& ranges) {
  const ChunkGeometry& geometry = stream.chunk_geometry();
  // The offset moves the chunk borders: with 128 sectors per chunk and an offset of 28, sector 100
  // already lies in chunk 1.
  const auto chunk_of = [&](uint64_t sector) {
    return (sector + geometry.sector_offset()) / geometry.sectors_per_chunk();
  };
  const uint64_t data_start = GetFatDataStart(info);
  uint64_t next = 0;  // chunk that was not looked at
  for (; next < chunk_of(data_start); ++next) AddChunk(stream, next, ranges);
  // Block numbers count from the start of the data, and `run.to` is exclusive. With 128 sectors
  // per chunk, no offset, data from sector 256 and 8 sectors per block, blocks 10 to 20 cover
  // sectors 336 to 415, which are chunks 2 and 3. The loop above has added chunks 0 and 1 by then.
  for (const BitRun run : blocks.Runs()) {
    // `next` does not go back, so a chunk shared by two runs is looked at once. This relies on the
    // runs coming in ascending order.
    next = std::max(next, chunk_of(data_start + run.from * info.block_size));
    const uint64_t last = chunk_of(data_start + run.to * info.block_size - 1);
    for (; next <= last && next < stream.GetChunkCount(); ++next) AddChunk(stream, next, ranges);
  }
}

void SendReadAhead(ri_file& stream, const RangeSet& set, uint32_t flag) {
  for (const auto& [start, end] : set.ranges()) {
    ReadAheadRequest request;
    request.offset = start;
    request.length = end - start;
    request.flag = flag;
    // An archive that does not take the first request is not asked about the remaining ranges.
    if (!SendOptionalRequest(Here(), stream, request, resizer_errors::kReadFailed)) return;
  }
}

}  // namespace

std::unique_ptr<Fdisk::SimpleDisk> BackupImageReaderImp::OpenDisk(uint32_t item) {
  std::unique_ptr<Fdisk::SimpleDisk> stream;
  // The error is dropped, so null is all the caller learns of a failure.
  CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    // The stream shares list_.stream() and lock_ with this reader and cannot be used after it.
    stream = std::make_unique<DiskInputStream>(list_.stream(), lock_, Find<DiskItem>(item));
  });
  return stream;
}

std::unique_ptr<ri_file> BackupImageReaderImp::OpenExtraFile(uint32_t item) {
  std::unique_ptr<ri_file> stream;
  CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    const auto& file = Find<ExtraFileItem>(item);
    stream = OpenExtraFileStream(list_.stream(), lock_, file.chunk_index, file.descriptor.size);
  });
  return stream;
}

Common::Error BackupImageReaderImp::OpenPartitionDisks(
    std::span<const uint32_t> items, FileFilter* filter,
    std::vector<std::unique_ptr<VirtualPartitionImage>>& disks) {
  disks.clear();
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    RangeSet ranges;
    for (const uint32_t item : items) {
      const PartitionItem partition = GetPartitionRecord(item);
      std::unique_ptr<ImageStream> stream = OpenPartition(partition);
      Bitmap kept_files = ReadKeptFiles(partition);
      // Partitions of the kOther family add nothing to the read-ahead but are opened like the
      // rest.
      if (TraitsOf(partition.info.kind).family != FileSystemFamily::kOther) {
        // Only a hint: a file system that cannot be looked at can still be read.
        CatchErrors([&] {
          // A working copy, since collecting the blocks takes the info by a reference that may be
          // written to.
          PartitionInfo info = partition.info;
          const Bitmap blocks = CollectMetadataBlocks(*stream, info, item, filter, kept_files);
          AddMetadataChunks(*stream, info, blocks, ranges);
        });
      }
      // The stream is given away last, because the collection above reads through it.
      disks.push_back(CreateSafeImageStream(std::move(stream), lock_, std::move(kept_files)));
    }
    // Sent once after the loop, so that the ranges of all partitions are gathered first.
    SendReadAhead(list_.stream(), ranges, 0);
  });
}

// Finds the metadata from the chunk bitmap stored with each partition, so no file system has to be
// examined as in OpenPartitionDisks.
Common::Error BackupImageReaderImp::PrefetchPartitionMetadata(std::span<const uint32_t> items) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    RangeSet ranges;
    for (const uint32_t item : items) {
      const auto& partition = Find<PartitionItem>(item);
      const ImageRange kept_files = partition.ranges[PartitionItem::kKeptFiles];
      // The bitmap of kept files is itself read when the partition is opened later, so its range
      // is announced too.
      ranges.Insert(kept_files.offset, kept_files.length);
      const Bitmap chunks =
          ReadItemBitmap(list_.stream(), partition.ranges[PartitionItem::kMetadataChunks]);
      // No stored bitmap means no known chunks; opening the partition's stream would be wasted.
      if (chunks.count() == 0) continue;
      const std::unique_ptr<ImageStream> stream = OpenPartition(partition);
      for (const uint64_t chunk : chunks.Positions()) AddChunk(*stream, chunk, ranges);
    }
    SendReadAhead(list_.stream(), ranges, 1);
  });
}

}  // namespace resizer
