// File systems of partitions that lie in an image.
#include <utility>

#include "fs_processors/partition_operation.h"
#include "image_engine/reader/backup_image_reader.h"

namespace resizer {

// Returns a copy in which only `info` can come from an analysis; ranges and descriptor are those
// of the list. Call it with lock_ held, as analyzed_ changes under that lock.
PartitionItem BackupImageReaderImp::GetPartitionRecord(uint32_t item) const {
  PartitionItem partition = Find<PartitionItem>(item);
  const auto analyzed = analyzed_.find(item);
  if (analyzed != analyzed_.end()) partition.info = analyzed->second;
  return partition;
}

Common::Error BackupImageReaderImp::GetPartition(uint32_t item, PartitionInfo& info,
                                                 PartitionDescriptor& descriptor) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    PartitionItem partition = GetPartitionRecord(item);
    info = std::move(partition.info);
    descriptor = std::move(partition.descriptor);
  });
}

Common::Error BackupImageReaderImp::AnalyzePartitionItem(uint32_t item, PartitionInfo& info) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    // Saved because the next assignment overwrites the whole of `info`, the caller's flag
    // included.
    CancelFlag* const cancel = info.cancel;
    const PartitionItem partition = GetPartitionRecord(item);
    info = partition.info;
    info.cancel = cancel;
    // An analysis that failed before is reported again without another attempt.
    if (info.error) throw info.error;
    if (info.valid) return;

    info.error = CatchErrors([&] { Analyze(partition, info); });
    // A canceled analysis leaves before it is recorded, so the next call starts afresh. The
    // exchange also clears the error in the caller's `info`.
    if (info.error.Is(resizer_errors::kCanceled)) throw std::exchange(info.error, {});
    PartitionInfo& kept = analyzed_[item] = info;
    // The flag belongs to this caller and may be gone by the time the record is used again.
    kept.cancel = nullptr;
    if (info.error) throw info.error;
  });
}

void BackupImageReaderImp::Analyze(const PartitionItem& partition, PartitionInfo& info) {
  const std::unique_ptr<ImageStream> stream = OpenPartition(partition);
  // Works on a separate object, so an exception leaves `info` as it was.
  PartitionInfo found;
  PartitionInfoFromSnapshotDrive(found, stream.get());
  found.cancel = info.cancel;
  found.kind = info.kind;
  AnalyzePartition(found, ReadKeptFiles(partition));

  // `found` was set up from the stream, so the partition's place on its disk is carried over from
  // the record.
  found.drive = info.drive;
  found.start_sector = info.start_sector;
  found.sector_count = info.sector_count;
  found.boot_record_positions = info.boot_record_positions;
  info = std::move(found);
}

Common::Error BackupImageReaderImp::FilterPartitionFiles(uint32_t item, FileFilter* filter,
                                                         uint32_t option) {
  return CatchErrors([&] {
    if (!filter) ThrowInternalError(Here(), "Internal error: filter is missing");
    CriticalSectionGuard guard(lock_);
    PartitionItem partition = GetPartitionRecord(item);
    const std::unique_ptr<ImageStream> stream = OpenPartition(partition);
    // Changes a private copy of the record; neither the list nor analyzed_ sees it.
    PartitionInfoFromSnapshotDrive(partition.info, stream.get());
    FilterFiles(partition.info, *filter, option, ReadKeptFiles(partition));
  });
}

}  // namespace resizer
