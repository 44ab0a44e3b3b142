/*
 * Opens a stored image for reading and carries out the operations that concern the image as a
 * whole: checks, clones, closing the archive and announcing coming reads. The constructor relies
 * on the base to read the list into info_ and then notes where that list begins. Operations that
 * read the archive run inside CatchErrors, which turns exceptions into a returned Common::Error,
 * and take lock_ there. Partition streams handed out earlier share that lock and the same archive,
 * so a read outside it could disturb theirs.
 */
#include "image_engine/reader/backup_image_reader.h"

#include <utility>

#include "archive_media/archive_requests.h"
#include "image_engine/check/check_image.h"
#include "image_engine/consolidation/clone_points.h"
#include "image_engine/list/image_end.h"
#include "image_engine/reader/partition_data.h"
#include "image_engine/reader/safe_image_stream.h"

namespace resizer {

BackupImageReaderImp::BackupImageReaderImp(std::unique_ptr<ri_file> stream)
    : ImageBase(std::move(stream)) {
  // An exception is the way out here: CreateImage catches it and returns the error while the
  // caller's image pointer is still null.
  if (!list_.HasList()) throw CorruptImage(Here());
  ImageStreamInfo same_info;
  // The end is read into a separate ImageStreamInfo that is dropped, so info_ stays untouched. A
  // list at offset 5000 means 5000 bytes of data in front of it.
  data_size_ = ReadImageEnd(*stream_, same_info).list.offset;
}

Common::Error BackupImageReaderImp::SetEncryptionParameters(const EncryptionParameters&) {
  return CatchErrors([] {
    ThrowInternalError(Here(), "Internal error: ImageListReader::SetEncryptionParameters is dummy");
  });
}

Common::Error BackupImageReaderImp::OpenPartitionDisk(
    uint32_t item, std::unique_ptr<VirtualPartitionImage>& disk) {
  // Reset outside the lambda, so after a failure the caller holds null and not an earlier disk.
  disk.reset();
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    const PartitionItem partition = GetPartitionRecord(item);
    Bitmap kept_files = ReadKeptFiles(partition);
    // The disk goes on reading through this reader's stream, blocks and lock, so the reader must
    // outlive it.
    disk = CreateSafeImageStream(OpenPartition(partition), lock_, std::move(kept_files));
  });
}

std::unique_ptr<ImageStream> BackupImageReaderImp::OpenPartition(const PartitionItem& partition) {
  // The resolver is passed as it stands now. SetDeduplicationResolver has to come before the
  // opening, since streams that are already open keep the pointer they were given.
  return OpenImageStream(list_.stream(), blocks_, partition, resolver_);
}

Bitmap BackupImageReaderImp::ReadKeptFiles(const PartitionItem& partition) {
  return ReadItemBitmap(list_.stream(), partition.ranges[PartitionItem::kKeptFiles]);
}

Common::Error BackupImageReaderImp::CheckArchive(const WorkControl& control) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    CheckImage({list_.stream(), blocks_, resolver_}, info_.items, {}, control);
  });
}

Common::Error BackupImageReaderImp::CheckItems(std::span<const uint32_t> items,
                                               const WorkControl& control) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    Bitmap left_out(GetItemCount());
    // Starts with every item left out and then clears the bits of the wanted ones, so an item
    // named twice does no harm.
    left_out.SetRange(0, left_out.count(), true);
    for (uint32_t item : items) {
      if (item >= left_out.count()) {
        ThrowInternalError(Here(), "Internal error: index is out of range");
      }
      left_out.Clear(item);
      if (!info_.items.Get<PointInTime>(item)) continue;
      while (++item < left_out.count() && !info_.items.Get<PointInTime>(item)) left_out.Clear(item);
    }
    CheckImage({list_.stream(), blocks_, resolver_}, info_.items, left_out, control);
  });
}

Common::Error BackupImageReaderImp::ClonePits(const CloneTarget& target,
                                              std::span<const uint32_t> items,
                                              const CloneOptions& options) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    ClonePointsInTime({list_.stream(), blocks_, info_.items, resolver_}, items, target, options);
  });
}

// An archive without volumes has nothing to close.
Common::Error BackupImageReaderImp::Dismount() {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    DismountRequest request;
    SendOptionalRequest(Here(), *stream_, request, resizer_errors::kReadFailed);
  });
}

// Up to the volume in which the next point in time begins. Archives that cannot be asked have
// everything at hand.
bool BackupImageReaderImp::Preload(uint32_t item) {
  const Common::Error error = CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    const uint64_t start = Find<PointInTime>(item).start_offset;
    uint64_t end = stream_->size();
    // size() reports a failure through the stream, so this must come before `end` is used.
    ThrowIfReadFailed(Here(), *stream_);
    for (uint32_t next = item + 1; next < GetItemCount(); ++next) {
      const auto* point = info_.items.Get<PointInTime>(next);
      if (!point) continue;
      VolumeInfoRequest volume;
      volume.position = static_cast<int64_t>(point->start_offset);
      // Leaving here is no error, so Preload then returns true without having requested anything.
      if (!SendOptionalRequest(Here(), *stream_, volume, resizer_errors::kReadFailed)) return;
      end = volume.start;
      break;
    }
    PreloadRequest preload;
    preload.offset = static_cast<int64_t>(start);
    preload.length = static_cast<int64_t>(end - start);
    SendOptionalRequest(Here(), *stream_, preload, resizer_errors::kReadFailed);
  });
  return !error;
}

}  // namespace resizer

Common::Error CreateBackupImageReader(std::unique_ptr<ri_file> stream,
                                      std::unique_ptr<BackupImageReader>& image) {
  return resizer::CreateImage<resizer::BackupImageReaderImp>(std::move(stream), image);
}
